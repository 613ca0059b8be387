/*
 * Wording for creating a note: the button and the title field, where Enter confirms.
 */
import type { TextTable } from "../textRow.ts"

export const objectsPageTexts = {
  "objectsPage.create": ["新建", "新增", "New"],
  "objectsPage.newObjectTitle": ["新笔记的标题", "新筆記的標題", "Title of the new note"],
  "objectsPage.newValueTitlePressEnterToCreate": [
    "{{v0}}的标题，按回车创建",
    "{{v0}}的標題，按 Enter 建立",
    "Title of the {{v0}}, then Enter",
  ],
} as const satisfies TextTable
