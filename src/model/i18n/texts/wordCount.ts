import type { TextTable } from "../textRow.ts"

export const wordCountTexts = {} as const satisfies TextTable
