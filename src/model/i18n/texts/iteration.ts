/*
 * Labels for the days on which a note was worked on; where a row has {{date}}, all three columns
 * must keep it.
 */
import type { TextTable } from "../textRow.ts"

export const iterationTexts = {
  "iteration.pickerHint": [
    "选出写过或改过这条笔记的日子",
    "選出寫過或改過這則筆記的日子",
    "Pick the days you worked on this note",
  ],
  "iteration.add": ["添加日期", "新增日期", "Add a day"],
  "iteration.remove": ["移除 {{date}}", "移除 {{date}}", "Remove {{date}}"],
  "iteration.showInCalendar": [
    "在日历中查看 {{date}}",
    "在日曆中查看 {{date}}",
    "Show {{date}} in the calendar",
  ],
} as const satisfies TextTable
