import type { TextTable } from "../textRow.ts"

export const iterationTexts = {
  "iteration.pickerHint": [
    "选出写过或改过这条笔记的日子",
    "選出寫過或改過這則筆記的日子",
    "Pick the days you worked on this note",
  ],
} as const satisfies TextTable
