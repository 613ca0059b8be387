import type { TextTable } from "../textRow.ts"

export const formatToolbarTexts = {} as const satisfies TextTable
