/*
 * Labels for building a query over notes: the conditions on day and links, the ready-made day
 * choices, and the number of rows to show. "This day" and "This note" are relative to the place
 * where the query stands, not to today.
 */
import type { TextTable } from "../textRow.ts"

/**
 * The hint for "This day" spells out that the date comes from the surrounding daily note. A row
 * option of 20 reads "20 条" in Simplified Chinese, while English shows the bare "20", because the
 * label "Rows shown" already says what is counted.
 */
export const queryTexts = {
  "query.slash": ["查询", "查詢", "Query"],
  "query.journalDate": ["日记日期", "日記日期", "Day"],
  "query.links": ["链接到", "連結到", "Links to"],
  "query.last3": ["最近 3 天", "最近 3 天", "Last 3 days"],
  "query.yesterday": ["昨天", "昨天", "Yesterday"],
  "query.thisDay": ["这一天", "這一天", "This day"],
  "query.thisDayHint": [
    "所在日记的日期",
    "所在日記的日期",
    "The day of the daily note it stands in",
  ],
  "query.thisNote": ["本篇笔记", "本篇筆記", "This note"],
  "query.rows": ["显示条数", "顯示筆數", "Rows shown"],
  "query.rowsDefault": ["默认", "預設", "As usual"],
  "query.rowsOption": ["{{count}} 条", "{{count}} 筆", "{{count}}"],
} as const satisfies TextTable
