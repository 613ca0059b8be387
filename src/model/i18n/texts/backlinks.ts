import type { TextTable } from "../textRow.ts"

export const backlinksTexts = {} as const satisfies TextTable
