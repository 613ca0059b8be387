/*
 * Wording for deleting and restoring, in three groups marked by their key prefixes: the trash
 * page, the banner on a note that is in the trash, and moving many items there at once. The
 * questions, link warnings and results follow the steps of such an action: check which notes link
 * to the items, ask, then report what was moved and what was left out. The prefixes differ from
 * the file name, so look a text up by its key.
 */
import type { TextTable } from "../languages.ts"

/**
 * Many rows use count in Chinese and formattedCount in English, so both must be supplied or a
 * placeholder has no value in one language. skippedTail starts with a comma because it continues
 * another message: 5 moved and 2 skipped give "5 items moved to the trash, 2 skipped". restored
 * drops the number for a single item: 1 reads "Restored", 4 reads "4 restored". Don't exchange the
 * two confirmations: manyDescription warns that nothing can be brought back, confirmBody promises
 * that it can. databaseNote tells users that moving a database leaves its notes in place.
 */
export const trashTexts = {
  "trashPage.emptyTrash": ["清空回收站", "清空垃圾桶", "Empty trash"],
  "trashPage.deletedObjectsAreKeptHereAndCan": [
    "删除的内容保留在这里，可以随时恢复。",
    "刪除的內容保留在這裡，可以隨時復原。",
    "What you delete stays here until you bring it back or delete it for good.",
  ],
  "trashPage.trashIsEmpty": ["回收站是空的", "垃圾桶是空的", "The trash is empty"],
  "trashPage.search": ["搜索回收站", "搜尋垃圾桶", "Search the trash"],
  "trashPage.allTypes": ["全部类型", "全部類型", "All types"],
  "trashPage.selectAll": ["全选", "全選", "Select all"],
  "trashPage.selected": ["已选 {{count}} 项", "已選 {{count}} 項", "{{formattedCount}} selected"],
  "trashPage.restoreSelected": ["恢复", "復原", "Restore"],
  "trashPage.restored": [
    "已恢复 {{formattedCount}} 项",
    "已復原 {{formattedCount}} 項",
    { one: "Restored", other: "{{formattedCount}} restored" },
  ],
  "trashPage.deleteSelected": [
    "永久删除 {{count}} 项",
    "永久刪除 {{count}} 項",
    "Delete {{formattedCount}} for good",
  ],
  "trashPage.noMatches": ["没有匹配的内容", "沒有符合的內容", "Nothing matches"],
  "trashPage.batch": [
    "{{time}} 删除了 {{count}} 项",
    "{{time}} 刪除了 {{count}} 項",
    "{{formattedCount}} deleted on {{time}}",
  ],
  "trashPage.restoreBatch": ["全部恢复", "全部復原", "Restore all"],
  "trashPage.select": ["选择“{{title}}”", "選取「{{title}}」", "Select “{{title}}”"],
  "trashPage.restore": ["恢复", "復原", "Restore"],
  "trashPage.deleteForever": ["永久删除", "永久刪除", "Delete for good"],
  "trashPage.confirmMany": [
    "永久删除 {{count}} 项？",
    "永久刪除 {{count}} 項？",
    "Delete {{formattedCount}} for good?",
  ],
  "trashPage.manyDescription": [
    "它们的内容和历史会从所有设备上消失，无法恢复。",
    "它們的內容和歷史會從所有裝置上消失，無法復原。",
    "They disappear from all devices, and nothing brings them back.",
  ],
  "trashPage.oneDescription": [
    "它会从所有设备上消失，无法恢复。",
    "它會從所有裝置上消失，無法復原。",
    "It disappears from all devices, and nothing brings it back.",
  ],
  "trashPage.checkingLinks": [
    "正在检查有哪些笔记链接到这里…",
    "正在檢查有哪些筆記連結到這裡…",
    "Looking for notes that link here…",
  ],
  "trashPage.linkedMany": [
    "仍有 {{count}} 篇笔记链接到它们",
    "仍有 {{count}} 篇筆記連結到它們",
    {
      one: "{{formattedCount}} note still links to them",
      other: "{{formattedCount}} notes still link to them",
    },
  ],
  "trashPage.linkedOne": [
    "仍有 {{count}} 篇笔记链接到它",
    "仍有 {{count}} 篇筆記連結到它",
    {
      one: "{{formattedCount}} note still links to it",
      other: "{{formattedCount}} notes still link to it",
    },
  ],
  "trashBanner.thisObjectIsInTheTrash": [
    "这篇笔记在回收站中",
    "這篇筆記在垃圾桶中",
    "This note is in the trash",
  ],
  "trashBanner.restore": ["恢复", "復原", "Restore"],
  "trashBanner.deletePermanently": ["永久删除", "永久刪除", "Delete for good"],
  "batchTrash.done": [
    "已将 {{count}} 项移到回收站",
    "已將 {{count}} 項移到垃圾桶",
    {
      one: "{{formattedCount}} item moved to the trash",
      other: "{{formattedCount}} items moved to the trash",
    },
  ],
  "batchTrash.skippedTail": [
    "，跳过了 {{count}} 个",
    "，略過了 {{count}} 個",
    ", {{count}} skipped",
  ],
  "batchTrash.selectAll": ["全选", "全選", "Select all"],
  "batchTrash.selectGroup": [
    "选择“{{group}}”中的全部",
    "選取「{{group}}」中的全部",
    "Select all in “{{group}}”",
  ],
  "batchTrash.select": ["选择“{{title}}”", "選取「{{title}}」", "Select “{{title}}”"],
  "batchTrash.allBlocked": [
    "这些内容不能移到回收站",
    "這些內容不能移到垃圾桶",
    "None of these can go to the trash",
  ],
  "batchTrash.confirmTitle": [
    "将 {{count}} 篇笔记移到回收站？",
    "將 {{count}} 篇筆記移到垃圾桶？",
    {
      one: "Move {{formattedCount}} note to the trash?",
      other: "Move {{formattedCount}} notes to the trash?",
    },
  ],
  "batchTrash.confirmBody": [
    "之后可以从回收站恢复。",
    "之後可以從垃圾桶復原。",
    "You can bring them back from the trash.",
  ],
  "batchTrash.databaseNote": [
    "其中有数据库。移走它不会移走里面的笔记。",
    "其中有資料庫。移走它不會移走裡面的筆記。",
    "A database is among them. The notes that it shows stay.",
  ],
  "batchTrash.skippedNote": [
    "另有 {{count}} 项不能移走，会保留",
    "另有 {{count}} 項不能移走，會保留",
    "{{formattedCount}} more can’t be trashed and stay",
  ],
  "batchTrash.checkingLinks": [
    "正在检查有哪些笔记链接到这里…",
    "正在檢查有哪些筆記連結到這裡…",
    "Looking for notes that link here…",
  ],
  "batchTrash.linked": [
    "有 {{count}} 篇笔记链接到它们",
    "有 {{count}} 篇筆記連結到它們",
    {
      one: "{{formattedCount}} note links to them",
      other: "{{formattedCount}} notes link to them",
    },
  ],
  "batchTrash.keepDailies": [
    "保留其中的 {{count}} 篇日记",
    "保留其中的 {{count}} 篇日記",
    {
      one: "Keep the {{formattedCount}} daily note",
      other: "Keep the {{formattedCount}} daily notes",
    },
  ],
  "batchTrash.nothingLeft": ["没有可移走的内容", "沒有可移走的內容", "Nothing was left to move"],
  "batchTrash.moveToTrash": ["移到回收站", "移到垃圾桶", "Move to trash"],
  "batchTrash.moveSelected": [
    "将 {{count}} 项移到回收站",
    "將 {{count}} 項移到垃圾桶",
    "Move {{formattedCount}} to trash",
  ],
  "batchTrash.selected": ["已选 {{count}} 项", "已選 {{count}} 項", "{{formattedCount}} selected"],
  "batchTrash.clear": ["取消选择", "取消選取", "Clear the selection"],
  "batchTrash.rowActions": ["“{{title}}”的操作", "「{{title}}」的操作", "Actions for “{{title}}”"],
  "batchTrash.open": ["打开", "開啟", "Open"],
  "batchTrash.openNewTab": ["在新标签页打开", "在新分頁開啟", "Open in a new tab"],
  "batchTrash.openRight": ["在右栏打开", "在右欄開啟", "Open on the right"],
  "batchTrash.copyLink": ["复制链接", "複製連結", "Copy link"],
} as const satisfies TextTable
