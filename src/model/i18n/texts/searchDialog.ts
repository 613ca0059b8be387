import type { TextTable } from "../textRow.ts"

export const searchDialogTexts = {} as const satisfies TextTable
