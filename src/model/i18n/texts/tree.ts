import type { TextTable } from "../textRow.ts"

export const treeTexts = {
  "tree.blockReference": ["引用的内容", "引用的內容", "Referenced text"],
  "tree.emptyHeading": ["空标题", "空標題", "Empty heading"],
} as const satisfies TextTable
