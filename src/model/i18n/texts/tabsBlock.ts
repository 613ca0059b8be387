import type { TextTable } from "../textRow.ts"

export const tabsBlockTexts = {
  "tabsBlock.tabs": ["选项卡", "頁籤", "Tabs"],
  "tabsBlock.newTab": ["选项卡 {{v0}}", "頁籤 {{v0}}", "Tab {{v0}}"],
} as const satisfies TextTable
