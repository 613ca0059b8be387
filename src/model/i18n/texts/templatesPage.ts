/*
 * Wording for a page that presents templates, explains both ways of using them and lets one be
 * moved to the trash.
 */
import type { TextTable } from "../textRow.ts"

/**
 * blockHint tells the user to type / and choose "Template", the same word as templateInsert.slash
 * in each language; if that label changes, this hint must change with it. The delete key is worded
 * as a move to the trash, and trashed confirms just that, not a permanent removal.
 */
export const templatesPageTexts = {
  "templatesPage.title": ["模板", "範本", "Templates"],
  "templatesPage.intro": [
    "常写的结构存成模板，下次直接用。",
    "常寫的結構存成範本，下次直接用。",
    "Keep what you write again and again, and start from it.",
  ],
  "templatesPage.blockHint": [
    "输入 / 并选“模板”，插入到任何笔记。",
    "輸入 / 並選「範本」，插入到任何筆記。",
    "Insert them into any note: type / and choose Template.",
  ],
  "templatesPage.pageHint": [
    "每种笔记用什么开始。",
    "每種筆記用什麼開始。",
    "What each type of note begins with.",
  ],
  "templatesPage.newBlock": ["新插入模板", "新插入範本", "New block template"],
  "templatesPage.more": ["“{{name}}”的更多操作", "「{{name}}」的更多操作", "More for {{name}}"],
  "templatesPage.delete": ["移到回收站", "移到垃圾桶", "Move to trash"],
  "templatesPage.trashed": [
    "“{{name}}”已移到回收站",
    "「{{name}}」已移到垃圾桶",
    "{{name}} is in the trash",
  ],
} as const satisfies TextTable
