import type { TextTable } from "../textRow.ts"

export const mergeTexts = {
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
} as const satisfies TextTable
