/*
 * Contributes no texts, though the empty table is still checked as a TextTable.
 */
import type { TextTable } from "../textRow.ts"

/**
 * A row added here is checked at once against the shape the other tables follow.
 */
export const singleKeysTexts = {} as const satisfies TextTable
