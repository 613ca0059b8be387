import type { TextTable } from "../textRow.ts"

export const queryTexts = {
  "query.slash": ["查询", "查詢", "Query"],
} as const satisfies TextTable
