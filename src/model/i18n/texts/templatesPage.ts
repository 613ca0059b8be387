import type { TextTable } from "../textRow.ts"

export const templatesPageTexts = {
  "templatesPage.title": ["模板", "範本", "Templates"],
} as const satisfies TextTable
