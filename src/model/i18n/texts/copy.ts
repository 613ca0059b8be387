/*
 * Exports a text table with no rows, so it adds no keys.
 */
import type { TextTable } from "../textRow.ts"

export const copyTexts = {} as const satisfies TextTable
