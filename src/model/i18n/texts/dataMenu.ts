/*
 * Holds two short menu labels, one for today and one for cancelling.
 */
import type { TextTable } from "../textRow.ts"

export const dataMenuTexts = {
  "dataMenu.today": ["今天", "今天", "Today"],
  "dataMenu.cancel": ["取消", "取消", "Cancel"],
} as const satisfies TextTable
