/*
 * Wording for editing a link's text and for links whose note is in the trash or gone.
 */
import type { TextTable } from "../textRow.ts"

/**
 * `followHint` needs `title`, which it puts in quotation marks itself.
 */
export const wikiEditTexts = {
  "wikiEdit.edit": ["编辑链接文字", "編輯連結文字", "Edit the link’s text"],
  "wikiEdit.targetInTrash": ["笔记在回收站里", "筆記在垃圾桶裡", "This note is in the trash"],
  "wikiEdit.targetMissing": ["找不到这篇笔记", "找不到這篇筆記", "This note no longer exists"],
  "wikiEdit.followHint": [
    "链接会显示笔记的标题“{{title}}”",
    "連結會顯示筆記的標題「{{title}}」",
    "The link shows the note’s title, “{{title}}”",
  ],
  "wikiEdit.linksTo": ["链接到", "連結到", "Links to"],
  "wikiEdit.followTitle": ["使用标题", "使用標題", "Use the title"],
} as const satisfies TextTable
