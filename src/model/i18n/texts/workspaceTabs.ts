/*
 * Wording for the tabs of the workspace: finding, pinning and closing them, and moving them within
 * their row or between the left and right sides.
 */
import type { TextTable } from "../textRow.ts"

/**
 * `doubleClickToValueTabRightClick` sets `value` into the middle of a sentence, which the
 * lower-case `pin` and `unpin` suit: “Double-click to pin, right-click for more”. `allTabs` is the
 * bare number in each language, but still goes through translation and so gets its digits grouped.
 * `allTabsLabel` drops “All” for a single tab: 1 gives “1 tab”, 5 gives “All 5 tabs”.
 */
export const workspaceTabsTexts = {
  "workspaceTabs.mainTabs": ["标签页", "分頁", "Tabs"],
  "workspaceTabs.allTabs": ["{{count}}", "{{count}}", "{{count}}"],
  "workspaceTabs.allTabsLabel": [
    "全部 {{count}} 个标签页",
    "全部 {{count}} 個分頁",
    { one: "{{count}} tab", other: "All {{count}} tabs" },
  ],
  "workspaceTabs.searchTabs": ["查找标签页", "尋找分頁", "Find a tab"],
  "workspaceTabs.noMatchingTabs": ["没有匹配的标签页", "沒有符合的分頁", "No matching tabs"],
  "workspaceTabs.pin": ["固定", "固定", "pin"],
  "workspaceTabs.unpin": ["取消固定", "取消固定", "unpin"],
  "workspaceTabs.pinned": ["已固定", "已固定", "Pinned"],
  "workspaceTabs.pinTab": ["固定标签页", "固定分頁", "Pin tab"],
  "workspaceTabs.unpinTab": ["取消固定标签页", "取消固定分頁", "Unpin tab"],
  "workspaceTabs.closeTab": ["关闭标签页", "關閉分頁", "Close tab"],
  "workspaceTabs.unpinToClose": ["取消固定后才能关闭", "取消固定後才能關閉", "Unpin to close"],
  "workspaceTabs.closeValue": ["关闭“{{value}}”", "關閉「{{value}}」", "Close {{value}}"],
  "workspaceTabs.doubleClickToValueTabRightClick": [
    "双击{{value}}，右键打开菜单",
    "按兩下{{value}}，按右鍵開啟選單",
    "Double-click to {{value}}, right-click for more",
  ],
  "workspaceTabs.moveToPanel": ["移到右侧面板", "移到右側面板", "Move to the right panel"],
  "workspaceTabs.moveToMain": ["移到左侧", "移到左側", "Move to the left"],
  "workspaceTabs.dropToPanel": [
    "在右侧打开《{{title}}》",
    "在右側開啟《{{title}}》",
    "Open {{title}} on the right",
  ],
  "workspaceTabs.dropToMain": [
    "在左侧打开《{{title}}》",
    "在左側開啟《{{title}}》",
    "Open {{title}} on the left",
  ],
  "workspaceTabs.moved": [
    "已移到第 {{position}} 个",
    "已移到第 {{position}} 個",
    "Moved to position {{position}}",
  ],
} as const satisfies TextTable
