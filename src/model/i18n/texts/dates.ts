import type { TextTable } from "../textRow.ts"

export const datesTexts = {
  "dates.today": ["今天", "今天", "Today"],
} as const satisfies TextTable
