/*
 * Wording to start, expand and collapse a part, whose name goes into {{v0}}, and hints on what
 * belongs in two of the parts.
 */
import type { TextTable } from "../textRow.ts"

export const partsTexts = {
  "parts.start": ["开始写 {{v0}}", "開始寫 {{v0}}", "Start writing {{v0}}"],
  "parts.expand": ["展开 {{v0}}", "展開 {{v0}}", "Expand {{v0}}"],
  "parts.collapse": ["收起 {{v0}}", "收合 {{v0}}", "Collapse {{v0}}"],
  "parts.agencyHint": [
    "你的理解、能交出去的事、你的判断",
    "你的理解、能交出去的事、你的判斷",
    "Understand, hand over, decide",
  ],
  "parts.referenceHint": [
    "手边要用的资料和出处",
    "手邊要用的資料和出處",
    "Sources and material to keep at hand",
  ],
} as const satisfies TextTable
