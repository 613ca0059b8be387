import type { TextTable } from "../textRow.ts"

export const mediaDialogsTexts = {
  "mediaDialogs.embedObject": ["嵌入笔记", "嵌入筆記", "Embed a note"],
  "mediaDialogs.noObjectsFound": ["没有找到", "沒有找到", "Nothing found"],
  "mediaDialogs.enterATitleOrAlias": [
    "输入标题或别名",
    "輸入標題或別名",
    "Type a title or an alias",
  ],
} as const satisfies TextTable
