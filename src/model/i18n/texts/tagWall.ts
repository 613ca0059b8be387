import type { TextTable } from "../textRow.ts"

export const tagWallTexts = {
  "tagWall.sameNameHint": ["有多个同名标签", "有多個同名標籤", "Several tags have this name"],
} as const satisfies TextTable
