import type { TextTable } from "../textRow.ts"

export const printTexts = {
  "print.menu": ["打印", "列印", "Print"],
  "print.context": ["当前笔记", "目前的筆記", "The note in view"],
} as const satisfies TextTable
