/*
 * Wording for a picker that links a note, found by search, among recent ones or in the full list,
 * or created from the name in {{name}}.
 */
import type { TextTable } from "../textRow.ts"

export const objectLinkTexts = {
  "objectLink.add": ["添加{{name}}", "新增{{name}}", "Add {{name}}"],
  "objectLink.choose": ["选择笔记", "選擇筆記", "Choose a note"],
  "objectLink.searchOrCreate": ["搜索或新建笔记", "搜尋或新增筆記", "Search or create a note"],
  "objectLink.recent": ["最近修改", "最近修改", "Recently edited"],
  "objectLink.all": ["全部", "全部", "All"],
  "objectLink.create": ["新建“{{name}}”", "新增「{{name}}」", "Create “{{name}}”"],
  "objectLink.remove": ["移除“{{v0}}”", "移除「{{v0}}」", "Remove “{{v0}}”"],
} as const satisfies TextTable
