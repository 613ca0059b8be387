import type { TextTable } from "../textRow.ts"

export const linkMenuTexts = {
  "linkMenu.webembed": ["嵌入网页", "嵌入網頁", "Web embed"],
} as const satisfies TextTable
