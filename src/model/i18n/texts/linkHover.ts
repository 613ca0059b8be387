/*
 * Wording for copying, opening, editing and removing a link, and for the form that edits its text
 * and address. linkHover.emptyText asks for the display text when there is none.
 */
import type { TextTable } from "../textRow.ts"

export const linkHoverTexts = {
  "linkHover.copy": ["复制网址", "複製網址", "Copy address"],
  "linkHover.copied": ["已复制网址", "已複製網址", "Address copied"],
  "linkHover.open": ["在新标签页打开", "在新分頁開啟", "Open in a new tab"],
  "linkHover.edit": ["编辑链接", "編輯連結", "Edit link"],
  "linkHover.remove": ["移除链接", "移除連結", "Remove link"],
  "linkHover.text": ["显示文字", "顯示文字", "Text"],
  "linkHover.url": ["地址", "網址", "Address"],
  "linkHover.cancel": ["取消", "取消", "Cancel"],
  "linkHover.save": ["保存", "儲存", "Save"],
  "linkHover.emptyText": ["请输入要显示的文字", "請輸入要顯示的文字", "Enter the text to show"],
} as const satisfies TextTable
