/*
 * The word for none, in the three interface languages.
 */
import type { TextTable } from "../textRow.ts"

export const labelsTexts = {
  "labels.none": ["无", "無", "None"],
} as const satisfies TextTable
