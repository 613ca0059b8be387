/*
 * Labels the text formatting controls, including those for aliases and links to notes, in three
 * languages.
 */
import type { TextTable } from "../textRow.ts"

/**
 * Two keys share the same wording, "Link to a note". They are separate rows, so changing one
 * leaves the other as it was.
 */
export const formatToolbarTexts = {
  "formatToolbar.textFormatting": ["文字格式", "文字格式", "Text formatting"],
  "formatToolbar.superLinking": ["链接到笔记", "連結到筆記", "Link to a note"],
  "formatToolbar.alias": ["别名", "別名", "Alias"],
  "formatToolbar.linkToConcept2": ["链接到笔记", "連結到筆記", "Link to a note"],
} as const satisfies TextTable
