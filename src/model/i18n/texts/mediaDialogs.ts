import type { TextTable } from "../textRow.ts"

export const mediaDialogsTexts = {
  "mediaDialogs.embedObject": ["嵌入笔记", "嵌入筆記", "Embed a note"],
} as const satisfies TextTable
