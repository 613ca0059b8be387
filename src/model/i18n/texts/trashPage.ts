/*
 * Wording for the trash: searching and selecting, restoring, deleting for good, and the warnings
 * before that. Each row is read by position, Simplified Chinese, Traditional Chinese, then
 * English, so swapping two strings shows the wrong language.
 */
import type { TextTable } from "../textRow.ts"

/**
 * English rows use {{formattedCount}}, which translation derives from `count` only when `count` is
 * a number: 1234 gives “Delete 1,234 for good?”, while the string "1234" leaves the placeholder on
 * screen. In `linkedMany` and `linkedOne`, many and one stand for the things being deleted
 * (“them”, “it”); {{count}} is the number of notes that link there. Placeholders go by name, so
 * `batch` can put the time first in Chinese and last in English.
 */
export const trashPageTexts = {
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
    "{{formattedCount}} notes still link to them",
  ],
  "trashPage.linkedOne": [
    "仍有 {{count}} 篇笔记链接到它",
    "仍有 {{count}} 篇筆記連結到它",
    "{{formattedCount}} notes still link to it",
  ],
} as const satisfies TextTable
