/*
 * Supplies the wording for printing a note: the menu entry, the dialog with its option and
 * buttons, the page footer, and the short labels for audio, PDF and other files. Three further
 * messages tell the reader why nothing was printed: another print is still being prepared, the
 * layout failed, or drawing took too long.
 */
import type { TextTable } from "../textRow.ts"

/**
 * The footer needs title, page and pages in all three languages; with "Plan", 2 and 5 the English
 * one reads "Plan · Page 2 of 5". Placeholder names must stay the same across a row, since a
 * caller passes the values without knowing the language. The English total, "{{count}} in all",
 * reads well for 1 and for 12, so it needs no plural forms.
 */
export const printTexts = {
  "print.menu": ["打印", "列印", "Print"],
  "print.context": ["当前笔记", "目前的筆記", "The note in view"],
  "print.hint": [
    "在浏览器的打印窗口里也可以存为 PDF。",
    "在瀏覽器的列印視窗中也可以存成 PDF。",
    "Your browser can also save it as a PDF.",
  ],
  "print.withProperties": ["包含属性", "包含屬性", "Include properties"],
  "print.cancel": ["取消", "取消", "Cancel"],
  "print.action": ["打印", "列印", "Print"],
  "print.footer": [
    "{{title}} · 第 {{page}} 页，共 {{pages}} 页",
    "{{title}} · 第 {{page}} 頁，共 {{pages}} 頁",
    "{{title}} · Page {{page}} of {{pages}}",
  ],
  "print.busy": [
    "正在准备打印，请稍候",
    "正在準備列印，請稍候",
    "Another print is still being prepared",
  ],
  "print.renderFailed": [
    "无法生成打印内容，请重试",
    "無法產生列印內容，請重試",
    "The note couldn’t be laid out for printing. Try again.",
  ],
  "print.renderTimeout": [
    "公式或图示迟迟没有画完，打印已取消",
    "公式或圖示遲遲沒有畫完，列印已取消",
    "Formulas or diagrams took too long to draw, so nothing was printed",
  ],
  "print.audio": ["音频", "音訊", "Audio"],
  "print.pdf": ["PDF", "PDF", "PDF"],
  "print.file": ["文件", "檔案", "File"],
  "print.total": ["共 {{count}} 项", "共 {{count}} 項", "{{count}} in all"],
} as const satisfies TextTable
