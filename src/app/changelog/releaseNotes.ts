/** The release notes, newest first. */
import type { Language } from "#model/i18n/languages.ts"

/** A missing language shows the Simplified Chinese text. */
type LocalText = Readonly<Partial<Record<Language, string>>> & { readonly "zh-CN": string }

/**
 * Platforms are shown in this order, and the length tells `itemPlatforms` when an item covers them
 * all. With a sixth entry, an item that lists the present five would show five badges instead of
 * `all`.
 */
const changelogPlatforms = ["web", "mac", "windows", "ios", "android"] as const

type ChangelogPlatform = (typeof changelogPlatforms)[number]

export interface ChangelogItem {
  readonly type: "add" | "improve" | "fix"
  readonly title: LocalText
  /** The text becomes a list with a point for each line. */
  readonly summary?: LocalText
  /** The platforms that have got the release; all of them if missing. */
  readonly platforms?: readonly ChangelogPlatform[]
}

interface ChangelogRelease {
  readonly version: string
  /**
   * A plain day such as 2026-12-24, without a time, because the page appends `T12:00` to it.
   */
  readonly date: string
  readonly items: readonly ChangelogItem[]
}

/**
 * Trimming only tests whether there is any text; what is returned keeps its spaces. An absent
 * `text`, as for an item without a summary, gives an empty string.
 */
export const localizedText = (text: LocalText | undefined, language: Language): string =>
  (text?.[language]?.trim() ? text[language] : text?.["zh-CN"]) ?? ""

/**
 * Blank lines are dropped after trimming, so an empty text gives an empty array and not one empty
 * line.
 */
export const summaryLines = (text: string): string[] =>
  text
    .split("\n")
    .map(line => line.trim())
    .filter(Boolean)

export const itemPlatforms = ({
  platforms = [],
}: Pick<ChangelogItem, "platforms">): readonly (ChangelogPlatform | "all")[] => {
  // Filtering the full list rather than the item's own fixes the order and drops duplicates: ios,
  // web, ios becomes web, ios.
  const listed = changelogPlatforms.filter(platform => platforms.includes(platform))
  // No platform and all five both become `all`; one to four stay as they are.
  return listed.length && listed.length < changelogPlatforms.length ? listed : ["all"]
}

/**
 * Nothing sorts the releases by date, so a new one has to be put at the top.
 */
export const releaseNotes: readonly ChangelogRelease[] = [
  {
    version: "1.7.0",
    date: "2026-12-24",
    items: [
      {
        type: "add",
        title: {
          "zh-CN": "数据库、查询和标签墙",
          "zh-TW": "資料庫、查詢和標籤牆",
          en: "Databases, queries and a wall of tags",
        },
        summary: {
          "zh-CN":
            "用表格、列表、看板或画廊查看笔记\n在笔记里插入随时更新的查询\n标签可以合并、移动和整理",
          "zh-TW":
            "用表格、列表、看板或畫廊檢視筆記\n在筆記裡插入隨時更新的查詢\n標籤可以合併、移動和整理",
          en: "See notes as a table, list, board or gallery\nPut a live query into any note\nMerge, move and tidy tags",
        },
      },
      {
        type: "add",
        title: {
          "zh-CN": "图谱、思维导图和知识体检",
          "zh-TW": "圖譜、心智圖和知識體檢",
          en: "A graph, mind maps and a health check",
        },
      },
      {
        type: "add",
        title: {
          "zh-CN": "笔记类型、模板和自己的主题",
          "zh-TW": "筆記類型、範本和自己的主題",
          en: "Your own note types, templates and themes",
        },
      },
      {
        type: "improve",
        title: {
          "zh-CN": "每篇笔记保留一年的历史版本",
          "zh-TW": "每篇筆記保留一年的歷史版本",
          en: "Every note keeps a year of its history",
        },
      },
    ],
  },
]
