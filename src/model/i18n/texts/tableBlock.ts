import type { TextTable } from "../textRow.ts"

export const tableBlockTexts = {} as const satisfies TextTable
