/*
 * Words the options of a note embedded in another one, shown either as a card or with its whole
 * text.
 */
import type { TextTable } from "../textRow.ts"

/**
 * Where only a card fits, nestedHint gives the reason. The pair showAll and showLess concerns how
 * much of the text is visible, not the switch between card and whole note.
 */
export const embedTexts = {
  "embed.options": ["嵌入选项", "嵌入選項", "Embed options"],
  "embed.card": ["卡片", "卡片", "Card"],
  "embed.expanded": ["展开正文", "展開內文", "Whole note"],
  "embed.nestedHint": ["在这里只能显示为卡片", "在這裡只能顯示為卡片", "Only a card fits here"],
  "embed.toCard": ["收成卡片", "收成卡片", "Show as a card"],
  "embed.emptyBody": ["还没有正文", "還沒有內文", "Nothing is written here yet"],
  "embed.showAll": ["显示全部", "顯示全部", "Show all"],
  "embed.showLess": ["收起", "收合", "Show less"],
} as const satisfies TextTable
