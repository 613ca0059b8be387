/*
 * Holds the single label for undoing an action.
 */
import type { TextTable } from "../textRow.ts"

/**
 * The Traditional Chinese wording is a different word and not a conversion of the Simplified
 * characters, so the columns are edited separately.
 */
export const registryTexts = {
  "registry.undo": ["撤销", "復原", "Undo"],
} as const satisfies TextTable
