import type { TextTable } from "../textRow.ts"

export const diagramTexts = {
  "diagram.name": ["图示", "圖示", "Diagram"],
  "diagram.slash": ["图示", "圖示", "Diagram"],
} as const satisfies TextTable
