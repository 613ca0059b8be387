/*
 * Holds the one message saying that there is no link at the chosen place, in three languages.
 */
import type { TextTable } from "../textRow.ts"

/**
 * The position in the row decides the language: Simplified Chinese, Traditional Chinese, then
 * English.
 */
export const followLinkTexts = {
  "followLink.none": ["这里没有链接", "這裡沒有連結", "There is no link here"],
} as const satisfies TextTable
