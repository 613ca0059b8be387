/*
 * Provides a text table that has no rows.
 */
import type { TextTable } from "../textRow.ts"

/**
 * An empty object satisfies TextTable, and with as const its type has no keys, so it adds no text
 * names.
 */
export const templatesTexts = {} as const satisfies TextTable
