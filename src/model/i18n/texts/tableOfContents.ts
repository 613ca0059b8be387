import type { TextTable } from "../textRow.ts"

export const tableOfContentsTexts = {
  "tableOfContents.openValue": ["打开“{{v0}}”", "開啟「{{v0}}」", "Open “{{v0}}”"],
} as const satisfies TextTable
