/*
 * Words a full search page: the input, its running and retry states, a summary of the matches, a
 * filter and two sort orders. Long lists of matches get a control to show the rest, or a note that
 * only the first part is on show.
 */
import type { TextTable } from "../textRow.ts"

/**
 * Numbered placeholders are bound by number and not by position, which lets each language order
 * them freely. In the summary v0 counts notes matched by name, v1 the matches in text and v2 the
 * notes that contain those: 2, 7 and 3 give "2 by name, 7 in the text (notes: 3)", while Chinese
 * names v2 before v1. In the capped row v0 is the number shown and v1 the total, so 50 and 120
 * give "The first 50 of 120".
 */
export const searchPageTexts = {
  "searchPage.input": ["搜索内容", "搜尋內容", "Search for"],
  "searchPage.placeholder": ["搜索所有笔记", "搜尋所有筆記", "Search all notes"],
  "searchPage.clear": ["清除", "清除", "Clear"],
  "searchPage.searching": ["正在搜索…", "正在搜尋…", "Searching…"],
  "searchPage.retry": ["重试", "重試", "Try again"],
  "searchPage.summary": [
    "{{v0}} 篇笔记的名称匹配；{{v2}} 篇笔记中有 {{v1}} 处内容匹配",
    "{{v0}} 篇筆記的名稱符合；{{v2}} 篇筆記中有 {{v1}} 處內容符合",
    "{{v0}} by name, {{v1}} in the text (notes: {{v2}})",
  ],
  "searchPage.show": ["显示", "顯示", "Show"],
  "searchPage.all": ["全部", "全部", "All"],
  "searchPage.sort": ["排序", "排序", "Order"],
  "searchPage.sortRecent": ["最近修改", "最近修改", "Newest"],
  "searchPage.sortMost": ["匹配最多", "符合最多", "Most matches"],
  "searchPage.hits": ["{{v0}} 处", "{{v0}} 處", "{{v0}} ×"],
  "searchPage.showAll": ["显示全部 {{v0}} 处", "顯示全部 {{v0}} 處", "Show all {{v0}}"],
  "searchPage.capped": [
    "共 {{v1}} 处，这里显示前 {{v0}} 处",
    "共 {{v1}} 處，這裡顯示前 {{v0}} 處",
    "The first {{v0}} of {{v1}}",
  ],
} as const satisfies TextTable
