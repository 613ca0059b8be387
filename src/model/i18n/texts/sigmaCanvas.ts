/*
 * Names the graph drawing area and words its two failures: graphics that are not available at all,
 * and drawing that broke off while in use.
 */
import type { TextTable } from "../textRow.ts"

/**
 * In the first failure {{v0}} stands directly before the full stop with no space, so an inserted
 * addition must bring its own leading space or bracket; an empty one leaves a complete sentence.
 * The second failure asks only for the graph to be opened again, since drawing had worked before.
 */
export const sigmaCanvasTexts = {
  "sigmaCanvas.graphCanvas": ["图谱画布", "圖譜畫布", "Graph"],
  "sigmaCanvas.cannotDisplayTheGraphEnableBrowserGraphics": [
    "无法显示图谱。请在浏览器设置中启用硬件加速{{v0}}。",
    "無法顯示圖譜。請在瀏覽器設定中啟用硬體加速{{v0}}。",
    "The graph can’t be shown. Turn on hardware acceleration in the browser’s settings{{v0}}.",
  ],
  "sigmaCanvas.graphicsAccelerationIsUnavailableReopenThisView": [
    "图形加速中断了。请重新打开图谱。",
    "圖形加速中斷了。請重新開啟圖譜。",
    "The browser stopped drawing the graph. Open it again.",
  ],
} as const satisfies TextTable
