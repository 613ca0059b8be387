/*
 * Texts for a list of a note's headings and links, including the message for a note that has
 * neither.
 */
import type { TextTable } from "../textRow.ts"

/**
 * In valueValue the Chinese texts quote only the second value and English quotes neither: A and B
 * give A“B”, A「B」 and "A B". The values should therefore come without quotes of their own.
 */
export const tableOfContentsTexts = {
  "tableOfContents.openValue": ["打开“{{v0}}”", "開啟「{{v0}}」", "Open “{{v0}}”"],
  "tableOfContents.thisNoteHasNoHeadingsOrObject": [
    "这篇笔记还没有标题和链接。",
    "這篇筆記還沒有標題和連結。",
    "This note has no headings or links yet.",
  ],
  "tableOfContents.valueValue": ["{{v0}}“{{v1}}”", "{{v0}}「{{v1}}」", "{{v0}} {{v1}}"],
  "tableOfContents.collapse": ["折叠", "摺疊", "Fold"],
} as const satisfies TextTable
