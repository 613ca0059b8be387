import type { TextTable } from "../textRow.ts"

export const templateInsertTexts = {
  "templateInsert.slash": ["模板", "範本", "Template"],
} as const satisfies TextTable
