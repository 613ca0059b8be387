import type { TextTable } from "../textRow.ts"

export const readingFontTexts = {} as const satisfies TextTable
