import type { TextTable } from "../textRow.ts"

export const appSidebarTexts = {
  "appSidebar.trash": ["回收站", "垃圾桶", "Trash"],
  "appSidebar.tasks": ["任务", "任務", "Tasks"],
  "appSidebar.globalGraph": ["全局图谱", "全域圖譜", "Graph"],
  "appSidebar.keyboardShortcuts": ["键盘快捷键", "鍵盤快速鍵", "Keyboard shortcuts"],
  "appSidebar.allObjects": ["全部笔记", "全部筆記", "All notes"],
  "appSidebar.search": ["搜索", "搜尋", "Search"],
} as const satisfies TextTable
