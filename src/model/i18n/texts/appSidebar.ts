/*
 * Holds the wording of the sidebar: its pages, its sections and the hints on its controls.
 */
import type { TextTable } from "../textRow.ts"

/**
 * A parameter keeps its name in all three texts of a row, while the brackets around it follow the
 * language: with `key` "⌘K", `searchK` gives "搜索（⌘K）" in Chinese and "Search (⌘K)" in English.
 * `moreTypes` needs no plural forms, as "1 more" and "5 more" both read well.
 */
export const appSidebarTexts = {
  "appSidebar.trash": ["回收站", "垃圾桶", "Trash"],
  "appSidebar.tasks": ["任务", "任務", "Tasks"],
  "appSidebar.globalGraph": ["全局图谱", "全域圖譜", "Graph"],
  "appSidebar.keyboardShortcuts": ["键盘快捷键", "鍵盤快速鍵", "Keyboard shortcuts"],
  "appSidebar.allObjects": ["全部笔记", "全部筆記", "All notes"],
  "appSidebar.search": ["搜索", "搜尋", "Search"],
  "appSidebar.journal": ["日志", "日誌", "Journal"],
  "appSidebar.type": ["类型", "類型", "Type"],
  "appSidebar.favorites": ["收藏", "收藏", "Favorites"],
  "appSidebar.moreTypes": ["还有 {{n}} 种", "還有 {{n}} 種", "{{n}} more"],
  "appSidebar.newNote": ["新建笔记", "新增筆記", "New note"],
  "appSidebar.searchK": ["搜索（{{key}}）", "搜尋（{{key}}）", "Search ({{key}})"],
  "appSidebar.sectionLabel": ["{{name}}栏", "{{name}}欄", "{{name}} section"],
  "appSidebar.recentlyUpdated": ["最近修改", "最近修改", "Recently edited"],
  "appSidebar.places": ["主要页面", "主要頁面", "Main pages"],
  "appSidebar.sidebar": ["侧边栏", "側邊欄", "Sidebar"],
} as const satisfies TextTable
