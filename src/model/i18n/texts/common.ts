import type { TextTable } from "../textRow.ts"

export const commonTexts = {
  "common.copyFailed": ["复制失败", "複製失敗", "Couldn’t copy"],
} as const satisfies TextTable
