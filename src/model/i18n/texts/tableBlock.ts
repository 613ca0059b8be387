import type { TextTable } from "../textRow.ts"

export const tableBlockTexts = {
  "tableBlock.pasteCut": [
    "表格太大，只粘贴了前 {{rows}} 行",
    "表格太大，只貼上了前 {{rows}} 列",
    "The table was too large. The first {{rows}} rows were pasted.",
  ],
} as const satisfies TextTable
