/*
 * Word counts for a note's body, for all its parts and for one block.
 */
import type { TextTable } from "../textRow.ts"

/**
 * Without a `count`, the first numeric parameter picks the English form, so `wordCount.all` needs
 * `body` passed before `all`: 1 and 20 give “1 word, 20 with all parts”.
 */
export const wordCountTexts = {
  "wordCount.body": [
    "{{body}} 字",
    "{{body}} 字",
    { one: "{{body}} word", other: "{{body}} words" },
  ],
  "wordCount.all": [
    "正文 {{body}} 字，全部 {{all}} 字",
    "內文 {{body}} 字，全部 {{all}} 字",
    {
      one: "{{body}} word, {{all}} with all parts",
      other: "{{body}} words, {{all}} with all parts",
    },
  ],
  "wordCount.block": [
    "这一块 {{words}} 字",
    "這個區塊 {{words}} 字",
    { one: "{{words}} word in this block", other: "{{words}} words in this block" },
  ],
} as const satisfies TextTable
