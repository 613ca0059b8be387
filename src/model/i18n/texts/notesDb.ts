/*
 * Label for opening something on the right.
 */
import type { TextTable } from "../textRow.ts"

export const notesDbTexts = {
  "notesDb.openRight": ["在右侧打开", "在右側開啟", "Open on the right"],
} as const satisfies TextTable
