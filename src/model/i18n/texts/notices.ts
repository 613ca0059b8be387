/*
 * Reports how changes from several devices were settled: clashing edits kept in both versions,
 * trashed notes brought back and deletions that didn't take effect.
 */
import type { TextTable } from "../textRow.ts"

/**
 * English repeats the whole sentence per plural form because more than the noun changes:
 * notices.restored ends in “Your edit brought it back” for 1 and “Your edits brought them back”
 * for 2.
 */
export const noticesTexts = {
  "notices.conflict": [
    "{{count}} 处修改和其他设备上的修改撞在了一起，两边的内容都保留着",
    "{{count}} 處修改和其他裝置上的修改撞在一起，兩邊的內容都保留著",
    {
      one: "{{count}} edit clashed with one from another device. Both versions are kept.",
      other: "{{count}} edits clashed with ones from another device. Both versions are kept.",
    },
  ],
  "notices.restored": [
    "{{count}} 篇笔记已在别处删除，因为这里还在编辑，已从回收站恢复",
    "{{count}} 篇筆記已在別處刪除，因為這裡還在編輯，已從垃圾桶復原",
    {
      one: "{{count}} note had been moved to the trash elsewhere. Your edit brought it back.",
      other: "{{count}} notes had been moved to the trash elsewhere. Your edits brought them back.",
    },
  ],
  "notices.editedElsewhere": [
    "{{count}} 处删除没有生效：这些内容刚在其他设备上改过",
    "{{count}} 處刪除沒有生效：這些內容剛在其他裝置上改過",
    {
      one: "{{count}} item was not deleted because another device had just changed it.",
      other: "{{count}} items were not deleted because another device had just changed them.",
    },
  ],
  "notices.title": ["通知", "通知", "Notifications"],
  "notices.empty": ["没有新的通知。", "沒有新的通知。", "You’re all caught up."],
} as const satisfies TextTable
