/*
 * Suggests that a note duplicates {{title}} and offers to merge the two, or to dismiss the
 * suggestion and not be asked again.
 */
import type { TextTable } from "../textRow.ts"

export const mergeCandidateTexts = {
  "mergeCandidate.badge": ["可能重复", "可能重複", "Maybe a copy"],
  "mergeCandidate.explain": [
    "看起来和“{{title}}”是同一篇。",
    "看起來和「{{title}}」是同一篇。",
    "This looks like the same note as {{title}}.",
  ],
  "mergeCandidate.merge": ["合并", "合併", "Merge"],
  "mergeCandidate.dismiss": ["不是重复", "不是重複", "Not a copy"],
  "mergeCandidate.dismissTip": ["不再提示", "不再提示", "Don't ask again"],
} as const satisfies TextTable
