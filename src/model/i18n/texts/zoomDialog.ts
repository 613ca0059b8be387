/*
 * Wording for zooming: a hint on the mouse gestures and the names of the zoom commands.
 */
import type { TextTable } from "../textRow.ts"

export const zoomDialogTexts = {
  "zoomDialog.hint": [
    "滚轮缩放，拖动平移，双击切换大小",
    "滾輪縮放，拖曳平移，按兩下切換大小",
    "Scroll to zoom, drag to move, double-click to switch the size",
  ],
  "zoomDialog.zoomIn": ["放大", "放大", "Zoom in"],
  "zoomDialog.zoomOut": ["缩小", "縮小", "Zoom out"],
  "zoomDialog.fitWindow": ["适应窗口", "符合視窗", "Fit"],
  "zoomDialog.actualSize": ["实际大小", "實際大小", "Actual size"],
} as const satisfies TextTable
