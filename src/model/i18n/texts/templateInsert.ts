import type { TextTable } from "../textRow.ts"

export const templateInsertTexts = {} as const satisfies TextTable
