/*
 * Wording for the view that shows a note as an outline or a mind map: how far to expand it, which
 * form to show, and what to copy or download, along with the messages for loading, failure and a
 * note without headings or links.
 */
import type { TextTable } from "../textRow.ts"

/**
 * `expandToLevel` takes the level as `v0`: 2 gives “Show headings down to level 2”.
 * `noteStructureTree` and `fileName` agree in both Chinese columns but differ in English, so one
 * can't replace the other.
 */
export const treeViewTexts = {
  "treeView.noteStructureTree": ["笔记结构", "筆記結構", "Structure of the note"],
  "treeView.noteStructure": ["笔记的思维导图", "筆記的心智圖", "Mind map of the note"],
  "treeView.loadingNote": ["正在打开笔记…", "正在開啟筆記…", "Opening the note…"],
  "treeView.expandTo": ["展开到", "展開到", "Show down to"],
  "treeView.expandToLevel": [
    "展开到 {{v0}} 级标题",
    "展開到 {{v0}} 級標題",
    "Show headings down to level {{v0}}",
  ],
  "treeView.all": ["全部", "全部", "All"],
  "treeView.expandAll": ["全部展开", "全部展開", "Show everything"],
  "treeView.form": ["形式", "形式", "Form"],
  "treeView.formOutline": ["大纲", "大綱", "Outline"],
  "treeView.formMindmap": ["导图", "心智圖", "Mind map"],
  "treeView.download": ["下载", "下載", "Download"],
  "treeView.downloadImage": ["下载图片", "下載圖片", "Download image"],
  "treeView.copyImage": ["复制图片", "複製圖片", "Copy image"],
  "treeView.downloadMarkdown": ["下载 Markdown", "下載 Markdown", "Download Markdown"],
  "treeView.copied": ["图片已复制", "圖片已複製", "Image copied"],
  "treeView.imageFailed": ["没能生成图片", "沒能產生圖片", "The image couldn't be made"],
  "treeView.fileName": ["笔记结构", "筆記結構", "Note structure"],
  "treeView.objectDeleted": ["笔记已删除", "筆記已刪除", "The note was deleted"],
  "treeView.thisNoteHasNoHeadingsOrWikilinks": [
    "这篇笔记还没有标题和链接。",
    "這篇筆記還沒有標題和連結。",
    "This note has no headings or links yet.",
  ],
} as const satisfies TextTable
