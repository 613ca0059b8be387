/*
 * Labels for a search dialog that finds notes and blocks and also runs commands, among them
 * opening the shortcuts page and hiding the sidebar.
 */
import type { TextTable } from "../textRow.ts"

/**
 * The dialog's prompt names notes, blocks and commands, so it has to change along with what the
 * dialog can find.
 */
export const searchDialogTexts = {
  "searchDialog.openKeyboardShortcuts": [
    "打开快捷键页面",
    "開啟快速鍵頁面",
    "Open keyboard shortcuts",
  ],
  "searchDialog.searchObjectsBlocksAndCommands": [
    "搜索笔记、块和命令",
    "搜尋筆記、區塊和指令",
    "Search notes, blocks and commands",
  ],
  "searchDialog.collapseSidebar": ["收起侧边栏", "收合側邊欄", "Hide the sidebar"],
  "searchDialog.noResults": ["没有找到结果", "找不到結果", "No results"],
  "searchDialog.open": ["打开", "開啟", "Open"],
} as const satisfies TextTable
