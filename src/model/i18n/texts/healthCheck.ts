/*
 * Holds the title of the health check in three languages.
 */
import type { TextTable } from "../textRow.ts"

/**
 * The strings stand in the order Simplified Chinese, Traditional Chinese, English.
 */
export const healthCheckTexts = {
  "healthCheck.title": ["知识体检", "知識體檢", "Health check"],
} as const satisfies TextTable
