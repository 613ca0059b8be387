/*
 * Wording for the field that creates a page and links to it. If the title is taken, newPage.exists
 * offers a link instead.
 */
import type { TextTable } from "../textRow.ts"

export const newPageTexts = {
  "newPage.placeholder": ["页面标题", "頁面標題", "Page title"],
  "newPage.hint": [
    "按 Enter 新建页面并插入链接",
    "按 Enter 新增頁面並插入連結",
    "Enter creates the page and links to it",
  ],
  "newPage.exists": [
    "链接到已有的“{{title}}”",
    "連結到既有的「{{title}}」",
    "Link to “{{title}}”, which exists",
  ],
  "newPage.create": ["新建页面“{{title}}”", "新增頁面「{{title}}」", "Create the page “{{title}}”"],
} as const satisfies TextTable
