/*
 * Words a list of recent notes that can be ordered by viewing, by editing or by both. It covers
 * the names of these orders, the messages for an empty list, the action that clears the viewing
 * history, and the control that lengthens or shortens the list.
 */
import type { TextTable } from "../textRow.ts"

/**
 * The keys ending in Short are compact names for the same orders, such as "Both" for "Recently
 * viewed or edited". The empty message depends on the order: emptyModified speaks of edited notes,
 * because merely opening a note would not fill that list.
 */
export const recentTexts = {
  "recent.title": ["最近", "最近", "Recent"],
  "recent.mode": ["最近笔记的排序", "最近筆記的排序", "Order of recent notes"],
  "recent.viewed": ["最近浏览", "最近瀏覽", "Recently viewed"],
  "recent.viewedShort": ["浏览", "瀏覽", "Viewed"],
  "recent.modifiedShort": ["修改", "修改", "Edited"],
  "recent.combined": ["最近浏览或修改", "最近瀏覽或修改", "Recently viewed or edited"],
  "recent.combinedShort": ["全部", "全部", "Both"],
  "recent.clear": ["清除浏览记录", "清除瀏覽記錄", "Clear viewing history"],
  "recent.empty": [
    "打开过的笔记会出现在这里。",
    "開啟過的筆記會出現在這裡。",
    "Notes you open appear here.",
  ],
  "recent.emptyModified": [
    "修改过的笔记会出现在这里。",
    "修改過的筆記會出現在這裡。",
    "Notes you edit appear here.",
  ],
  "recent.more": ["显示更多", "顯示更多", "Show more"],
  "recent.less": ["收起", "收合", "Show less"],
} as const satisfies TextTable
