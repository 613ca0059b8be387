/*
 * Holds the title of the settings.
 */
import type { TextTable } from "../textRow.ts"

/**
 * One row is enough here, and the key keeps the table's own prefix so that it cannot clash with a
 * "title" elsewhere.
 */
export const settingsTexts = {
  "settings.title": ["设置", "設定", "Settings"],
} as const satisfies TextTable
