import type { TextTable } from "../textRow.ts"

export const zoomBarTexts = {
  "zoomBar.emptyBlock": ["空白块", "空白區塊", "Empty block"],
} as const satisfies TextTable
