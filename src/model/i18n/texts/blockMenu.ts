import type { TextTable } from "../textRow.ts"

export const blockMenuTexts = {
  "blockMenu.copied": ["已复制", "已複製", "Copied"],
  "blockMenu.copyBlockReference": ["复制块引用", "複製區塊參照", "Copy block reference"],
  "blockMenu.delete": ["删除", "刪除", "Delete"],
} as const satisfies TextTable
