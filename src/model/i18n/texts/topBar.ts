import type { TextTable } from "../textRow.ts"

export const topBarTexts = {
  "topBar.journal": ["日志", "日誌", "Journal"],
} as const satisfies TextTable
