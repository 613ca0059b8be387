/*
 * Holds the notice for selected blocks that cannot be moved together because they lie on different
 * levels.
 */
import type { TextTable } from "../textRow.ts"

export const blockSelectionTexts = {
  "blockSelection.mixedLevels": [
    "选中的块不在同一层，无法一起移动",
    "選取的區塊不在同一層，無法一起移動",
    "The selected blocks are not on one level, so they can't be moved together",
  ],
} as const satisfies TextTable
