import type { TextTable } from "../textRow.ts"

export const tableBlockTexts = {
  "tableBlock.pasteCut": [
    "表格太大，只粘贴了前 {{rows}} 行（最多 50 列）",
    "表格太大，只貼上了前 {{rows}} 列（最多 50 欄）",
    "The table was too large. The first {{rows}} rows were pasted, with at most 50 columns.",
  ],
} as const satisfies TextTable
