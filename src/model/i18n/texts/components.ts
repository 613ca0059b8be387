/*
 * Holds the label of the control that shows or hides the sidebar.
 */
import type { TextTable } from "../textRow.ts"

/**
 * One text covers both directions, so it needs no knowledge of the sidebar's current state.
 */
export const componentsTexts = {
  "components.toggleSidebar": ["展开或收起侧边栏", "展開或收合側邊欄", "Show or hide the sidebar"],
} as const satisfies TextTable
