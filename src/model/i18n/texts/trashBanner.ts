/*
 * Wording for a note that lies in the trash, in Simplified Chinese, Traditional Chinese and
 * English.
 */
import type { TextTable } from "../textRow.ts"

export const trashBannerTexts = {
  "trashBanner.thisObjectIsInTheTrash": [
    "这篇笔记在回收站中",
    "這篇筆記在垃圾桶中",
    "This note is in the trash",
  ],
  "trashBanner.restore": ["恢复", "復原", "Restore"],
  "trashBanner.deletePermanently": ["永久删除", "永久刪除", "Delete for good"],
} as const satisfies TextTable
