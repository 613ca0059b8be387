/*
 * Holds the label that marks the application as a beta.
 */
import type { TextTable } from "../textRow.ts"

export const brandTexts = {
  "brand.beta": ["测试版", "測試版", "Beta"],
} as const satisfies TextTable
