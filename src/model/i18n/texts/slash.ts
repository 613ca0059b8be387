/*
 * Words the menu of insert commands: five group headings, and the names of entries such as
 * divider, emoji, formula, date, new page, tag and drawing.
 */
import type { TextTable } from "../textRow.ts"

/**
 * The keys starting with group are headings and the others are entries. Emoji has two rows, a
 * short name for the entry and a full phrase that says what it does. TikZ is a proper name and
 * stays the same in every language.
 */
export const slashTexts = {
  "slash.groupText": ["文字", "文字", "Text"],
  "slash.groupStructure": ["代码与表格", "程式碼與表格", "Code and tables"],
  "slash.groupMedia": ["媒体", "媒體", "Media"],
  "slash.groupNotes": ["笔记与模板", "筆記與範本", "Notes and templates"],
  "slash.groupInline": ["行内插入", "行內插入", "In the line"],
  "slash.divider": ["分隔线", "分隔線", "Divider"],
  "slash.emoji": ["表情符号", "表情符號", "Emoji"],
  "slash.emojiTitle": ["插入表情符号", "插入表情符號", "Insert an emoji"],
  "slash.formula": ["公式", "公式", "Formula"],
  "slash.insertDate": ["日期", "日期", "Date"],
  "slash.newPage": ["新建页面", "新增頁面", "New page"],
  "slash.tag": ["标签", "標籤", "Tag"],
  "slash.tikz": ["TikZ 矢量图", "TikZ 向量圖", "TikZ drawing"],
} as const satisfies TextTable
