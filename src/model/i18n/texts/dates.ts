/*
 * Words dates relative to today, from some days ago up to tomorrow.
 */
import type { TextTable } from "../textRow.ts"

/**
 * The Chinese texts of daysAgo read count and the English one reads formattedCount, so a caller
 * has to pass both. English has no singular here: 1 would give "1 days ago", the case that
 * yesterday words properly.
 */
export const datesTexts = {
  "dates.today": ["今天", "今天", "Today"],
  "dates.yesterday": ["昨天", "昨天", "Yesterday"],
  "dates.tomorrow": ["明天", "明天", "Tomorrow"],
  "dates.daysAgo": ["{{count}} 天前", "{{count}} 天前", "{{formattedCount}} days ago"],
} as const satisfies TextTable
