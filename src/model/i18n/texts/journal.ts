/*
 * Supplies the wording for the journal's calendar, its day navigation, the creation of notes and a
 * day's activity. The columns are Simplified Chinese, Traditional Chinese and English; position
 * alone carries the language, so swapping two strings puts them under the wrong one.
 */
import type { TextTable } from "../textRow.ts"

/**
 * journal.updatedExplanation promises that the last change fell on this day and that the note
 * wasn't created on it. A note edited on Monday and again on Tuesday thus belongs to Tuesday
 * alone.
 */
export const journalTexts = {
  "journal.timeNavigation": ["日志日历", "日誌日曆", "Journal calendar"],
  "journal.showMonth": ["展开整月", "展開整月", "Show the whole month"],
  "journal.showWeek": ["只看这一周", "只看這一週", "Show just the week"],
  "journal.previousYear": ["上一年", "上一年", "Previous year"],
  "journal.previousMonth": ["上个月", "上個月", "Previous month"],
  "journal.nextMonth": ["下个月", "下個月", "Next month"],
  "journal.nextYear": ["下一年", "下一年", "Next year"],
  "journal.previousDay": ["前一天", "前一天", "Previous day"],
  "journal.nextDay": ["后一天", "後一天", "Next day"],
  "journal.backToToday": ["回到今天", "回到今天", "Go to today"],
  "journal.openPeriodNote": ["打开 {{name}}", "開啟 {{name}}", "Open {{name}}"],
  "journal.createPeriodNote": ["新建 {{name}}", "新增 {{name}}", "Create {{name}}"],
  "journal.hasContent": ["有内容", "有內容", "has content"],
  "journal.couldNotLoadIndicators": [
    "暂时无法标出哪些日子有内容。",
    "暫時無法標示哪些日子有內容。",
    "Days with content can’t be marked right now.",
  ],
  "journal.startWriting": ["开始书写", "開始書寫", "Start writing"],
  "journal.creating": ["正在创建…", "正在建立…", "Creating…"],
  "journal.couldNotCreate": [
    "这一天的笔记没有创建成功，请重试。",
    "這一天的筆記沒有建立成功，請重試。",
    "This day’s note couldn’t be created. Try again.",
  ],
  "journal.dayTab": ["当天动态", "當天動態", "Activity"],
  "journal.updated": ["更新的笔记", "更新的筆記", "Updated notes"],
  "journal.updatedExplanation": [
    "这一天最后修改过的笔记，不含当天新建的。",
    "這一天最後修改過的筆記，不含當天新增的。",
    "Notes last changed on this day, without those created on it.",
  ],
  "journal.showMore": ["显示更多", "顯示更多", "Show more"],
} as const satisfies TextTable
