/*
 * Holds the one message for a picker that has nothing to offer, in Simplified Chinese, Traditional
 * Chinese and English.
 */
import type { TextTable } from "../textRow.ts"

/**
 * The position in a row decides the language, so the order Simplified, Traditional, English must
 * hold. With `as const` the keys and strings stay literal types, and `satisfies` checks the shape
 * without widening the table to TextTable.
 */
export const pickerTexts = {
  "picker.empty": ["没有可选的内容", "沒有可選的內容", "Nothing to choose from"],
} as const satisfies TextTable
