/*
 * Names the table and list views of notes and the ways to group them; {{v0}} takes the name of
 * what to group by.
 */
import type { TextTable } from "../textRow.ts"

export const objectTableTexts = {
  "objectTable.table": ["表格", "表格", "Table"],
  "objectTable.list": ["列表", "清單", "List"],
  "objectTable.noGrouping": ["不分组", "不分組", "No groups"],
  "objectTable.byType": ["按类型", "依類型", "By type"],
  "objectTable.byTag": ["按标签", "依標籤", "By tag"],
  "objectTable.byDate": ["按日期", "依日期", "By day"],
  "objectTable.byValue": ["按{{v0}}", "依{{v0}}", "By {{v0}}"],
  "objectTable.objects": ["笔记", "筆記", "Notes"],
} as const satisfies TextTable
