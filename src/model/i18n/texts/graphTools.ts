/*
 * Holds the loading message shown for a graph view, in three languages.
 */
import type { TextTable } from "../textRow.ts"

/**
 * `satisfies` makes the compiler reject a row that doesn't fit TextTable, while the key stays a
 * literal type.
 */
export const graphToolsTexts = {
  "graphTools.loadingView": ["正在载入…", "正在載入…", "Loading…"],
} as const satisfies TextTable
