/*
 * Holds the wording for callout blocks: their kinds and the emoji picker, with each row in
 * Simplified Chinese, Traditional Chinese and English.
 */
import type { TextTable } from "../textRow.ts"

/**
 * The position in a row decides the language, so swapping two entries still compiles but shows the
 * wrong one. The satisfies check tests the rows against TextTable while as const keeps the exact
 * keys and strings in the type.
 */
export const calloutTexts = {
  "callout.changeType": ["更改提示类型", "變更提示類型", "Change the kind of callout"],
  "callout.note": ["注释", "註解", "Note"],
  "callout.tip": ["技巧", "技巧", "Tip"],
  "callout.important": ["重要", "重要", "Important"],
  "callout.warning": ["警告", "警告", "Warning"],
  "callout.example": ["示例", "範例", "Example"],
  "callout.chooseEmoji": ["选择表情", "選擇表情符號", "Choose an emoji"],
  "callout.defaultIcon": ["恢复默认图标", "恢復預設圖示", "Default icon"],
} as const satisfies TextTable
