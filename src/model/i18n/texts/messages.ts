/*
 * Sentences and counts that are completed with values: numbers of blocks, notes and links, help
 * for mouse clicks, and lines about deleted notes. Chinese needs one string per count, while
 * English has separate forms for one and other.
 */
import type { TextTable } from "../textRow.ts"

/**
 * A formatted text such as “1,234” can't choose between one and other, so rows with plural forms
 * need the plain number besides {{formattedCount}}: 1 gives “1 block”, 1234 gives “1,234 blocks”.
 * messages.iterationCount and messages.moreSources read the same for any number, as in “3 more”,
 * and do without forms. English adds “-click” to {{modifier}}, so it takes the bare name of the
 * key.
 */
export const messagesTexts = {
  "messages.blocks": [
    "{{formattedCount}} 个块",
    "{{formattedCount}} 個區塊",
    { one: "{{formattedCount}} block", other: "{{formattedCount}} blocks" },
  ],
  "messages.graphPrompt": [
    "打开一篇笔记，这里会显示它的{{view}}。",
    "開啟一篇筆記，這裡會顯示它的{{view}}。",
    "Open a note to see its {{view}} here.",
  ],
  "messages.shortcuts": [
    "{{formattedCount}} 个快捷键",
    "{{formattedCount}} 個快速鍵",
    { one: "{{formattedCount}} shortcut", other: "{{formattedCount}} shortcuts" },
  ],
  "messages.mouseHelp": [
    "按住 {{modifier}} 点击链接会在新标签页打开，按住 Shift 点击会在右侧面板打开。",
    "按住 {{modifier}} 點擊連結會在新分頁開啟，按住 Shift 點擊會在右側面板開啟。",
    "{{modifier}}-click a link to open it in a new tab, Shift-click to open it in the right panel.",
  ],
  "messages.brainWalkHelp": [
    "在图谱里点击一篇笔记，相邻的笔记会聚到它周围，它也会在右侧面板打开；按住 {{modifier}} 点击会在新标签页打开。",
    "在圖譜裡點擊一篇筆記，相鄰的筆記會聚到它周圍，它也會在右側面板開啟；按住 {{modifier}} 點擊會在新分頁開啟。",
    "Click a note in the graph to gather its neighbours and open it in the right panel, {{modifier}}-click to open it in a new tab.",
  ],
  "messages.references": [
    "{{formattedCount}} 处引用",
    "{{formattedCount}} 處參照",
    { one: "{{formattedCount}} reference", other: "{{formattedCount}} references" },
  ],
  "messages.objects": [
    "{{formattedCount}} 篇笔记",
    "{{formattedCount}} 篇筆記",
    { one: "{{formattedCount}} note", other: "{{formattedCount}} notes" },
  ],
  "messages.edges": [
    "{{formattedCount}} 条链接",
    "{{formattedCount}} 條連結",
    { one: "{{formattedCount}} link", other: "{{formattedCount}} links" },
  ],
  "messages.iterationCount": [
    "{{date}} · {{count}} 次",
    "{{date}} · {{count}} 次",
    "{{date}} · {{count}}×",
  ],
  "messages.permanentDelete": [
    "永久删除“{{title}}”？",
    "永久刪除「{{title}}」？",
    "Delete “{{title}}” for good?",
  ],
  "messages.deletedAt": [
    "{{type}} · {{date}} 删除",
    "{{type}} · {{date}} 刪除",
    "{{type}}, deleted {{date}}",
  ],
  "messages.moreSources": ["再显示 {{count}} 篇", "再顯示 {{count}} 篇", "{{count}} more"],
} as const satisfies TextTable
