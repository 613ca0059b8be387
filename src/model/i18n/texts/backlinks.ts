import type { TextTable } from "../textRow.ts"

export const backlinksTexts = {
  "backlinks.link": ["链接", "連結", "Links"],
} as const satisfies TextTable
