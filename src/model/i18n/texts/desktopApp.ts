/*
 * Describes the commands of the desktop app, mostly as a label and a second text that says where
 * the command works. Several commands can share one such context.
 */
import type { TextTable } from "../textRow.ts"

/**
 * The contexts describe behaviour, so they have to change along with the key handling. For
 * example, historyContext limits going back and forward to times when no text is being edited,
 * whereas closeTabContext says that its command works during editing too. The row settingsContext
 * tells of an order: while zoomed into a block, the command zooms out first.
 */
export const desktopAppTexts = {
  "desktopApp.group": ["桌面应用", "桌面應用程式", "Desktop app"],
  "desktopApp.closeTabContext": [
    "任何位置，编辑时也可用",
    "任何位置，編輯時也可用",
    "Anywhere, also while editing",
  ],
  "desktopApp.openSettings": ["打开设置", "開啟設定", "Open settings"],
  "desktopApp.settingsContext": [
    "任何位置；聚焦到块时先退出一层",
    "任何位置；聚焦到區塊時先退出一層",
    "Anywhere; zooms out first while zoomed into a block",
  ],
  "desktopApp.back": ["后退", "上一頁", "Back"],
  "desktopApp.forward": ["前进", "下一頁", "Forward"],
  "desktopApp.historyContext": [
    "没有在输入文字时",
    "沒有在輸入文字時",
    "While no text is being edited",
  ],
  "desktopApp.find": ["查找", "尋找", "Find"],
  "desktopApp.findNext": ["查找下一个或上一个", "尋找下一個或上一個", "Find next or previous"],
  "desktopApp.findContext": ["当前页面", "目前的頁面", "The page in view"],
  "desktopApp.newWindow": ["新建窗口", "新增視窗", "New window"],
  "desktopApp.closeWindow": ["关闭窗口", "關閉視窗", "Close window"],
  "desktopApp.windowContext": ["任何位置", "任何位置", "Anywhere"],
} as const satisfies TextTable
