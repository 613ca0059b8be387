import type { TextTable } from "../textRow.ts"

export const zoomDialogTexts = {} as const satisfies TextTable
