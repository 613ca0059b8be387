/*
 * Words a rating control that is worked from the keyboard, with its hint, the mark on the current
 * choice, and the labels for its keys.
 */
import type { TextTable } from "../textRow.ts"

/**
 * The description promises arrow keys, numbers and Enter. It has to change in all three languages
 * whenever the key handling does.
 */
export const ratingTexts = {
  "rating.description": [
    "用方向键或数字选择，回车保存",
    "用方向鍵或數字選擇，按 Enter 儲存",
    "Choose by arrow keys or numbers, and save with Enter",
  ],
  "rating.current": ["当前", "目前", "Current"],
  "rating.switchColumn": ["换一列", "換一欄", "Other column"],
  "rating.direct": ["直接选", "直接選", "Choose directly"],
  "rating.save": ["保存", "儲存", "Save"],
} as const satisfies TextTable
