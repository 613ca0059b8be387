/*
 * The label “Notes” in the three interface languages.
 */
import type { TextTable } from "../textRow.ts"

export const partTabsTexts = {
  "partTabs.notes": ["笔记", "筆記", "Notes"],
} as const satisfies TextTable
