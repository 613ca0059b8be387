/*
 * A few labels for a wall of tags that can be shown in full or shortened.
 */
import type { TextTable } from "../textRow.ts"

/**
 * The # is part of inlineUses, so a name has to come without it: work gives "#work in texts".
 * showAll reads count in Chinese but formattedCount in English, so both values are needed.
 */
export const tagWallTexts = {
  "tagWall.sameNameHint": ["有多个同名标签", "有多個同名標籤", "Several tags have this name"],
  "tagWall.showAll": ["显示全部 {{count}}", "顯示全部 {{count}}", "Show all {{formattedCount}}"],
  "tagWall.showLess": ["收起", "收合", "Show less"],
  "tagWall.inlineUses": ["正文中的 #{{name}}", "內文中的 #{{name}}", "#{{name}} in texts"],
} as const satisfies TextTable
