import type { TextTable } from "../textRow.ts"

export const blockMenuTexts = {
  "blockMenu.copied": ["已复制", "已複製", "Copied"],
} as const satisfies TextTable
