/** The commands of the slash menu. */
import {
  type BlockKind,
  type InsertedKind,
  kindCaps,
  type TextStyle,
} from "#model/blocks/blockKinds.ts"
import { dayLabel } from "#model/dates/dayLabels.ts"
import { addDays } from "#model/dates/dayMath.ts"
import { todayString } from "#model/dates/timeZone.ts"
import { supportedLanguages } from "#model/i18n/languages.ts"
import type { MessageKey } from "#model/i18n/messages.ts"
import { currentLanguage, translatorFor } from "#model/i18n/translate.ts"
import { blockStyleHint, blockStyles } from "./blockStyles.ts"

type SlashAction =
  | { readonly type: "kind"; readonly kind: BlockKind | null; readonly lang?: string }
  /** Links to a daily note. `offset` counts the days from today. */
  | { readonly type: "day"; readonly offset: number }
  /** Commands whose names say everything. */
  | { readonly type: SlashCommand }

export type SlashCommand =
  | InsertedKind
  | "database"
  | "template"
  | "link"
  | "tag"
  | "blockRef"
  | "newPage"
  | "emoji"
  | "date"

export type SlashItemId =
  | "text"
  | TextStyle
  | "task"
  | "math"
  | "tikz"
  | Exclude<SlashCommand, "newPage">
  | "new-page"
  | "today"
  | "yesterday"
  | "tomorrow"

export interface SlashItem {
  readonly id: SlashItemId
  readonly labelKey: MessageKey
  /** Shown at the end of the row: how to do the same without the menu. */
  readonly hint: string
  /** Further words by which the command is found. The short ones are pinyin initials. */
  readonly keywords: readonly string[]
  readonly action: SlashAction
  /** Only shown if the beginning of its name was typed. */
  readonly hidden?: true
}

const item = (
  id: SlashItemId,
  labelKey: MessageKey,
  keywords: string,
  action: SlashAction,
  hint = "",
): SlashItem => ({ id, labelKey, hint, keywords: keywords.split(", "), action })

const styleItems = blockStyles.map(style => {
  const { kind, labelKey, words } = style
  const hint = blockStyleHint(style, "slash")
  return item(kind ?? "text", labelKey, words, { type: "kind", kind }, hint)
})

const day = (
  id: SlashItemId,
  labelKey: MessageKey,
  keywords: string,
  offset: number,
): SlashItem => ({ ...item(id, labelKey, keywords, { type: "day", offset }), hidden: true })

/** The other commands in the order of the menu, with the words by which they are found. */
const commands: Readonly<
  Record<SlashCommand, readonly [labelKey: MessageKey, words: string, hint?: string]>
> = {
  table: ["objectTable.table", "table, bg"],
  tabs: ["tabsBlock.tabs", "tabs, tab, xxk, 选项卡, 選項卡, 页签, 标签页"],
  image: ["mediaBlock.image", "image, photo, picture, tp, 图片, 照片"],
  diagram: [
    "diagram.slash",
    "diagram, excalidraw, draw, drawing, whiteboard, sketch, ts, tushi, 图示, 圖示, 画, 白板, 示意图, 手绘",
  ],
  file: ["mediaBlock.file", "file, pdf, attachment, wj, 附件, 文件"],
  audio: ["mediaBlock.audio", "audio, mp3, podcast, yp, 音频, 播客"],
  video: ["mediaBlock.video", "video, youtube, bilibili, sp, 视频"],
  webembed: [
    "linkMenu.webembed",
    "embed, iframe, figma, google docs, excalidraw, loom, map, qr, 嵌入, 地图",
  ],
  bookmark: ["mediaBlock.bookmark", "bookmark, link, sq, 书签, 网页"],
  database: ["database.name", "database, db, table, notion, sjk, 数据库, 表格, 清单"],
  query: ["query.slash", "query, filter, cx, 查询, 筛选, logseq"],
  embed: ["mediaDialogs.embedObject", "embed, qrdx, 卡片"],
  template: ["templateInsert.slash", "template, muban, mb, 模板, 2w2h"],
  divider: ["slash.divider", "divider, hr, line, fgx", kindCaps("divider").sign],
  link: ["formatToolbar.linkToConcept2", "link, concept, lj, gn, 双链, 对象", "[["],
  tag: ["slash.tag", "tag, hashtag, bq, biaoqian, 标签, 打标签", "#"],
  blockRef: ["graphView.blockReferences", "ref, block, kyy, 引用块", "(("],
  newPage: [
    "slash.newPage",
    "page, subpage, new page, ym, zym, xjym, 页面, 子页面, 新建页面, 頁面",
  ],
  emoji: ["slash.emoji", "emoji, smile, face, bq, bqfh, 表情, 表情符号, 笑脸", ":"],
  date: ["slash.insertDate", "date, calendar, rq, rl, 日历, 日记"],
}

const isCode = ({ id }: SlashItem): boolean => id === "code"

/** All commands in the order of the menu. */
export const slashItems: readonly SlashItem[] = [
  ...styleItems.filter(style => !isCode(style)),
  item(
    "task",
    "objects.task",
    "task, rw, gtd, 任务, 任務",
    { type: "kind", kind: "task" },
    kindCaps("task").sign,
  ),
  ...styleItems.filter(isCode),
  item(
    "math",
    "slash.formula",
    "math, latex, formula, equation, katex, gs, 数学",
    { type: "kind", kind: "code", lang: "math" },
    "$$",
  ),
  item(
    "tikz",
    "slash.tikz",
    "tikz, tikzjax, latex, pgf, chemistry, huaxue, hx, yz, 化学, 原子, 离子, 原子结构, 结构示意图, 矢量图",
    { type: "kind", kind: "code", lang: "tikz" },
  ),
  ...(Object.keys(commands) as SlashCommand[]).map(type => {
    const [labelKey, words, hint] = commands[type]
    return item(type === "newPage" ? "new-page" : type, labelKey, words, { type }, hint)
  }),
  day("today", "dates.today", "today, jt", 0),
  day("yesterday", "dates.yesterday", "yesterday, zt", -1),
  day("tomorrow", "dates.tomorrow", "tomorrow, mt", 1),
]

/** The headings of the menu, by the command below each. */
export const slashGroups: Readonly<Partial<Record<string, MessageKey>>> = {
  text: "slash.groupText",
  code: "slash.groupStructure",
  image: "slash.groupMedia",
  database: "slash.groupNotes",
  link: "slash.groupInline",
}

/** The hint of a command. For links to daily notes it is the date. */
export const slashHint = ({ action, hint }: SlashItem): string => {
  if (action.type !== "day") return hint
  const today = todayString()
  const { label, weekday } = dayLabel(addDays(today, action.offset), today, currentLanguage())
  return `${label} ${weekday}`
}

/** The words by which a command is found: its names in all languages, and its keywords. */
export const searchWords = ({ labelKey, keywords }: SlashItem): string[] => {
  const labels = supportedLanguages.map(({ code }) => translatorFor(code)(labelKey))
  return [...labels, ...keywords].map(term => term.toLowerCase())
}

/** The commands that match what was typed, in the order of the menu. */
export const filterSlashItems = (
  typed: string,
  { blockEmpty }: { readonly blockEmpty: boolean },
): readonly SlashItem[] => {
  const query = typed.trim().toLowerCase()
  return slashItems.filter(item => {
    const { id, hidden } = item
    if (id === "divider" && !blockEmpty) return false
    if (!query) return !hidden
    // A blank ends the text for the menu, so "heading3" must find "Heading 3".
    return searchWords(item).some(
      term => term.replaceAll(" ", "").startsWith(query) || (!hidden && term.includes(query)),
    )
  })
}
