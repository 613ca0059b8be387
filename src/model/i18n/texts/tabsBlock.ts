/*
 * Wording for a block of tabs: adding, naming, icons, the tab menu, and what to show when a tab or
 * the whole block is empty.
 */
import type { TextTable } from "../textRow.ts"

/**
 * noTabs is for a block without tabs, while emptyTab is for a tab that exists but has no content
 * and invites a click. In newTab the word and the space belong to the text, so v0 is just the part
 * that tells tabs apart: 3 gives "Tab 3".
 */
export const tabsBlockTexts = {
  "tabsBlock.tabs": ["选项卡", "頁籤", "Tabs"],
  "tabsBlock.add": ["添加选项卡", "新增頁籤", "Add a tab"],
  "tabsBlock.untitled": ["无标题", "未命名", "Untitled"],
  "tabsBlock.renameHint": ["双击重命名", "按兩下重新命名", "Double-click to rename"],
  "tabsBlock.tabMenu": ["选项卡菜单", "頁籤選單", "Tab menu"],
  "tabsBlock.rename": ["重命名", "重新命名", "Rename"],
  "tabsBlock.editIcon": ["更换图标", "更換圖示", "Change icon"],
  "tabsBlock.removeIcon": ["移除图标", "移除圖示", "Remove icon"],
  "tabsBlock.copyLink": ["复制链接", "複製連結", "Copy link"],
  "tabsBlock.remove": ["删除选项卡", "刪除頁籤", "Delete tab"],
  "tabsBlock.noTabs": ["这里还没有选项卡", "這裡還沒有頁籤", "There are no tabs here"],
  "tabsBlock.emptyTab": [
    "空白选项卡，点击开始书写",
    "空白頁籤，點一下開始書寫",
    "Empty tab. Click to write",
  ],
  "tabsBlock.newTab": ["选项卡 {{v0}}", "頁籤 {{v0}}", "Tab {{v0}}"],
} as const satisfies TextTable
