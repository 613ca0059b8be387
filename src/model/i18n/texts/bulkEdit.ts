import type { TextTable } from "../textRow.ts"

export const bulkEditTexts = {} as const satisfies TextTable
