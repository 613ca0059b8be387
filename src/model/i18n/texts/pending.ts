import type { TextTable } from "../textRow.ts"

export const pendingTexts = {
  "pending.title": ["待处理的更改", "待處理的變更", "Pending changes"],
} as const satisfies TextTable
