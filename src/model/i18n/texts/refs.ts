import type { TextTable } from "../textRow.ts"

export const refsTexts = {
  "refs.referencedBlockDeleted": [
    "引用的块已被删除",
    "引用的區塊已被刪除",
    "The referenced block was deleted",
  ],
} as const satisfies TextTable
