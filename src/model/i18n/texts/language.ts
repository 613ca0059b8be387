/*
 * Label for the choice of interface language, in three languages.
 */
import type { TextTable } from "../textRow.ts"

export const languageTexts = {
  "language.label": ["界面语言", "介面語言", "Language"],
} as const satisfies TextTable
