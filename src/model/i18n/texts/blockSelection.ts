import type { TextTable } from "../textRow.ts"

export const blockSelectionTexts = {} as const satisfies TextTable
