/*
 * Exports a text table with no rows, so it adds no keys.
 */
import type { TextTable } from "../textRow.ts"

export const clientVersionTexts = {} as const satisfies TextTable
