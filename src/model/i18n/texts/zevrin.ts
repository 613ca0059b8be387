/*
 * Wording for opening an article and for one that could not be loaded.
 */
import type { TextTable } from "../textRow.ts"

export const zevrinTexts = {
  "zevrin.openInZevrin": ["打开原文章", "開啟原文章", "Open the article"],
  "zevrin.previewFailed": [
    "无法读取这篇文章",
    "無法讀取這篇文章",
    "This article could not be loaded",
  ],
} as const satisfies TextTable
