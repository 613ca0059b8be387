/*
 * Names for the two kinds of template, one inserted into notes and one used to start them.
 */
import type { TextTable } from "../textRow.ts"

/**
 * The same two terms appear in other template texts, so a new wording here should be matched
 * there.
 */
export const templateKindsTexts = {
  "templateKinds.block": ["插入模板", "插入範本", "Block template"],
  "templateKinds.page": ["新笔记模板", "新筆記範本", "Note template"],
  "templateKinds.newBlock": ["新模板", "新範本", "New template"],
} as const satisfies TextTable
