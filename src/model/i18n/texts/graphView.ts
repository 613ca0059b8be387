/*
 * Provides wording for the graph view: the panel for walking from note to note, leaving full
 * screen, and block references.
 */
import type { TextTable } from "../textRow.ts"

/**
 * None of these rows has a slot to fill. The panel prompt stands in for the surroundings of a note
 * until one has been clicked in the graph.
 */
export const graphViewTexts = {
  "graphView.brainWalkTitle": [
    "从一篇笔记走向另一篇",
    "從一篇筆記走向另一篇",
    "Walk from note to note",
  ],
  "graphView.brainWalkPanelPrompt": [
    "在图谱里点一篇笔记，它的周围会显示在这里。",
    "在圖譜裡點一篇筆記，它的周圍會顯示在這裡。",
    "Click a note in the graph to see its surroundings here.",
  ],
  "graphView.exitFullscreen": ["退出全屏", "結束全螢幕", "Leave full screen"],
  "graphView.blockReferences": ["块引用", "區塊參照", "Block reference"],
} as const satisfies TextTable
