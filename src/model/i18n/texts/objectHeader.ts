import type { TextTable } from "../textRow.ts"

export const objectHeaderTexts = {
  "objectHeader.description": ["描述", "描述", "Description"],
  "objectHeader.aliases": ["别名", "別名", "Aliases"],
  "objectHeader.tags": ["标签", "標籤", "Tags"],
  "objectHeader.objectTitle": ["标题", "標題", "Title"],
  "objectHeader.alsoKnownAs": ["又名 {{names}}", "又名 {{names}}", "Also {{names}}"],
} as const satisfies TextTable
