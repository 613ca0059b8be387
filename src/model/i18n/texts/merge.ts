/*
 * Labels that start a merge of two notes and the reasons why it can't go ahead.
 */
import type { TextTable } from "../textRow.ts"

/**
 * merge.busy and merge.saveFirst pass with waiting. merge.changed needs a refresh first, and
 * merge.resolve needs the user's decision on each conflict.
 */
export const mergeTexts = {
  "merge.busy": [
    "正在合并，请稍候再试",
    "正在合併，請稍候再試",
    "A merge is under way. Try again in a moment.",
  ],
  "merge.changed": [
    "内容在此期间有改动，请刷新后再合并",
    "內容在此期間有變動，請重新整理後再合併",
    "The notes have changed in the meantime. Refresh and merge again.",
  ],
  "merge.invalid": ["这两项不能合并", "這兩項不能合併", "These two can't be merged"],
  "merge.resolve": [
    "请先对每处冲突做出选择",
    "請先對每處衝突做出選擇",
    "Decide every conflict first",
  ],
  "merge.menu": ["合并到其他笔记", "合併到其他筆記", "Merge with another note"],
  "merge.saveFirst": [
    "还有内容没有保存，请等保存完成后再合并",
    "還有內容沒有儲存，請等儲存完成後再合併",
    "Not everything is saved yet. Merge once it is.",
  ],
  "merge.open": ["合并", "合併", "Merge"],
  "merge.sameType": [
    "类型不同，不能合并",
    "類型不同，不能合併",
    "They are of different types and can’t be merged",
  ],
} as const satisfies TextTable
