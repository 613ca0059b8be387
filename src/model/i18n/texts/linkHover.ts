import type { TextTable } from "../textRow.ts"

export const linkHoverTexts = {
  "linkHover.copy": ["复制网址", "複製網址", "Copy address"],
  "linkHover.copied": ["已复制网址", "已複製網址", "Address copied"],
  "linkHover.open": ["在新标签页打开", "在新分頁開啟", "Open in a new tab"],
} as const satisfies TextTable
