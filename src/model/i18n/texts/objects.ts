/*
 * An empty table that adds no texts.
 */
import type { TextTable } from "../textRow.ts"

export const objectsTexts = {} as const satisfies TextTable
