/*
 * Wording for a command that tidies heading levels in a note, including the reasons why it may
 * have nothing to do.
 */
import type { TextTable } from "../textRow.ts"

/**
 * notHere means there are no headings at all, already means there are some but they need no
 * change. The outline restriction comes in a full sentence and a short label with the same
 * meaning.
 */
export const tidyHeadingsTexts = {
  "tidyHeadings.menu": ["整理标题层级", "整理標題層級", "Tidy headings"],
  "tidyHeadings.notHere": [
    "这里没有可以整理的标题",
    "這裡沒有可以整理的標題",
    "There are no headings to tidy here",
  ],
  "tidyHeadings.outlineOnly": [
    "只有大纲布局的笔记才能整理标题",
    "只有大綱版面的筆記才能整理標題",
    "Headings can be tidied in outline notes only",
  ],
  "tidyHeadings.outlineOnlyShort": ["仅限大纲", "僅限大綱", "Outlines only"],
  "tidyHeadings.already": ["标题已经很整齐了", "標題已經很整齊了", "The headings are tidy already"],
  "tidyHeadings.done": [
    "整理了 {{count}} 处标题",
    "整理了 {{count}} 處標題",
    { one: "Tidied {{count}} heading", other: "Tidied {{count}} headings" },
  ],
} as const satisfies TextTable
