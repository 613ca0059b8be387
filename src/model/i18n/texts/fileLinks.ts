import type { TextTable } from "../textRow.ts"

export const fileLinksTexts = {} as const satisfies TextTable
