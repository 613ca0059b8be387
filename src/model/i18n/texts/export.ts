/*
 * Supplies the words written into a note exported as Markdown, together with the menu entry and
 * the notice that no note is open.
 */
import type { TextTable } from "../textRow.ts"

/**
 * Even the colon and brackets belong to the translation: property with Status and Done gives
 * "Status: Done" in English, but a full-width colon without a space in Chinese. The last three
 * English labels are in lower case, unlike the menu entry, so they suit the middle of a line.
 */
export const exportTexts = {
  "export.noteMenu": ["导出为 Markdown", "匯出為 Markdown", "Export as Markdown"],
  "export.noNote": ["请先打开一篇笔记", "請先開啟一篇筆記", "Open a note first"],
  "export.type": ["类型：{{value}}", "類型：{{value}}", "Type: {{value}}"],
  "export.property": ["{{name}}：{{value}}", "{{name}}：{{value}}", "{{name}}: {{value}}"],
  "export.tags": ["标签：{{value}}", "標籤：{{value}}", "Tags: {{value}}"],
  "export.description": ["描述：{{value}}", "描述：{{value}}", "Description: {{value}}"],
  "export.aliases": ["别名：{{value}}", "別名：{{value}}", "Aliases: {{value}}"],
  "export.blockRef": ["（引用：{{text}}）", "（引用：{{text}}）", "(reference: {{text}})"],
  "export.brokenBlockRef": [
    "（引用的内容已不在）",
    "（引用的內容已不在）",
    "(reference to a missing block)",
  ],
  "export.localImage": ["本地图片", "本機圖片", "local image"],
  "export.localFile": ["本地文件", "本機檔案", "local file"],
  "export.diagram": ["图示", "圖示", "diagram"],
} as const satisfies TextTable
