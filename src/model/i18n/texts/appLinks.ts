import type { TextTable } from "../textRow.ts"

export const appLinksTexts = {} as const satisfies TextTable
