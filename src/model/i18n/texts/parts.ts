import type { TextTable } from "../textRow.ts"

export const partsTexts = {
  "parts.start": ["开始写 {{v0}}", "開始寫 {{v0}}", "Start writing {{v0}}"],
  "parts.expand": ["展开 {{v0}}", "展開 {{v0}}", "Expand {{v0}}"],
  "parts.collapse": ["收起 {{v0}}", "收合 {{v0}}", "Collapse {{v0}}"],
} as const satisfies TextTable
