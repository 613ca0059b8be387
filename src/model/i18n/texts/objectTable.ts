import type { TextTable } from "../textRow.ts"

export const objectTableTexts = {
  "objectTable.table": ["表格", "表格", "Table"],
} as const satisfies TextTable
