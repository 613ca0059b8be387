import type { TextTable } from "../textRow.ts"

export const noteLayoutTexts = {
  "noteLayout.outline": ["大纲", "大綱", "Outline"],
  "noteLayout.document": ["文档", "文件", "Document"],
} as const satisfies TextTable
