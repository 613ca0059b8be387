import type { TextTable } from "../textRow.ts"

export const rightPanelTexts = {} as const satisfies TextTable
