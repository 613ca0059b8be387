import type { TextTable } from "../textRow.ts"

export const dataMenuTexts = {
  "dataMenu.today": ["今天", "今天", "Today"],
} as const satisfies TextTable
