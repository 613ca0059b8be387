/*
 * Labels for the current location and for a block without text.
 */
import type { TextTable } from "../textRow.ts"

export const zoomBarTexts = {
  "zoomBar.zoomedLocation": ["当前位置", "目前位置", "Where you are"],
  "zoomBar.emptyBlock": ["空白块", "空白區塊", "Empty block"],
} as const satisfies TextTable
