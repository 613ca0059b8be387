import type { TextTable } from "../textRow.ts"

export const wordCountTexts = {
  "wordCount.body": ["{{body}} 字", "{{body}} 字", "{{body}} words"],
  "wordCount.all": [
    "正文 {{body}} 字，全部 {{all}} 字",
    "內文 {{body}} 字，全部 {{all}} 字",
    "{{body}} words, {{all}} with all parts",
  ],
  "wordCount.block": [
    "这一块 {{words}} 字",
    "這個區塊 {{words}} 字",
    "{{words}} words in this block",
  ],
} as const satisfies TextTable
