import type { TextTable } from "../textRow.ts"

export const refsTexts = {
  "refs.inTrash": ["已在回收站中", "已在回收桶中", "In the trash"],
  "refs.referencedBlockDeleted": [
    "引用的块已被删除",
    "引用的區塊已被刪除",
    "The referenced block was deleted",
  ],
  "refs.blockRefsOpen": ["显示引用", "顯示參照", "Show references"],
  "refs.blockRefsClose": ["收起引用", "收合參照", "Hide references"],
} as const satisfies TextTable
