import type { TextTable } from "../textRow.ts"

export const objectHeaderTexts = {
  "objectHeader.description": ["描述", "描述", "Description"],
  "objectHeader.aliases": ["别名", "別名", "Aliases"],
  "objectHeader.tags": ["标签", "標籤", "Tags"],
} as const satisfies TextTable
