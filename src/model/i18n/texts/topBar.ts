/*
 * Labels for the controls of a top bar: the journal, side panels, page width and further tools.
 */
import type { TextTable } from "../textRow.ts"

/**
 * The panel labels name what a click will do, not the present state, so the open text belongs to a
 * closed panel and the collapse text to an open one.
 */
export const topBarTexts = {
  "topBar.journal": ["日志", "日誌", "Journal"],
  "topBar.expandSidebar": ["展开侧边栏", "展開側邊欄", "Show the sidebar"],
  "topBar.openRightPanel": ["打开右侧面板", "開啟右側面板", "Open the right panel"],
  "topBar.collapseRightPanel": ["收起右侧面板", "收合右側面板", "Close the right panel"],
  "topBar.fullWidth": ["全宽", "全寬", "Full width"],
  "topBar.zenMode": ["专注模式", "專注模式", "Zen mode"],
  "topBar.more": ["更多操作", "更多操作", "More"],
  "topBar.removeFromFavorites": ["取消收藏", "取消收藏", "Remove from favorites"],
  "topBar.pageTools": ["页面工具", "頁面工具", "Page tools"],
} as const satisfies TextTable
