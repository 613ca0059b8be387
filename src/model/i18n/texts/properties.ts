/*
 * Contributes no texts: the table is empty but is still checked as a TextTable.
 */
import type { TextTable } from "../textRow.ts"

/**
 * With no rows, `keyof typeof propertiesTexts` is `never`, so merging this table into a larger one
 * adds no keys.
 */
export const propertiesTexts = {} as const satisfies TextTable
