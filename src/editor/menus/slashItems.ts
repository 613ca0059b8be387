/** What the slash menu offers. */
import { type BlockKind, kindCaps } from "#model/blocks/blockKinds.ts"
import { dayLabel } from "#model/dates/dayLabels.ts"
import { addDays } from "#model/dates/dayMath.ts"
import { todayString } from "#model/dates/timeZone.ts"
import { supportedLanguages } from "#model/i18n/languages.ts"
import type { MessageKey } from "#model/i18n/messages.ts"
import { currentLanguage, translatorFor } from "#model/i18n/translate.ts"
import { blockStyleHint, blockStyles } from "./blockStyles.ts"

type SlashAction =
  | { readonly type: "kind"; readonly kind: BlockKind | null; readonly lang?: string }
  /** Links the note of a day, counted from today. */
  | { readonly type: "day"; readonly offset: number }
  /** The further ones say all by their names. */
  | { readonly type: SlashCommand }

export type SlashCommand =
  | "table"
  | "tabs"
  | "image"
  | "diagram"
  | "file"
  | "audio"
  | "video"
  | "webembed"
  | "bookmark"
  | "database"
  | "query"
  | "embed"
  | "template"
  | "divider"
  | "link"
  | "tag"
  | "blockRef"
  | "newPage"
  | "emoji"
  | "date"

export interface SlashItem {
  readonly id: string
  readonly labelKey: MessageKey
  /** At the end of the row: how to do it without the menu. */
  readonly hint: string
  /** What finds the item besides its names in all languages; the short ones are pinyin initials. */
  readonly keywords: readonly string[]
  readonly action: SlashAction
  /** Shown only to those who type the beginning of its name. */
  readonly hidden?: true
}

const item = (
  id: string,
  labelKey: MessageKey,
  keywords: string,
  action: SlashAction | SlashCommand,
  hint = "",
): SlashItem => ({
  id,
  labelKey,
  hint,
  keywords: keywords.split(", "),
  action: typeof action === "string" ? { type: action } : action,
})

const style = (id: BlockKind | "text", keywords: string): SlashItem => {
  const kind = id === "text" ? null : id
  const found = blockStyles.find(each => each.kind === kind)!
  const hint = blockStyleHint(found, "slash")
  return item(id, found.labelKey, keywords, { type: "kind", kind }, hint)
}

const day = (id: string, labelKey: MessageKey, keywords: string, offset: number): SlashItem => ({
  ...item(id, labelKey, keywords, { type: "day", offset }),
  hidden: true,
})

/** In the order of the menu. */
export const slashItems: readonly SlashItem[] = [
  style("text", "text, zw, p"),
  style("h2", "h2, h1, heading, title, bt, ejbt"),
  style("h3", "h3, heading, title, bt, sjbt"),
  style("h4", "h4, heading, title, bt, sijbt"),
  style("bullet", "bullet, list, unordered, ul, xm, xmfh, lb, 列表, 无序, 圆点"),
  style("numbered", "numbered, ordered, list, number, bh, bhlb, 数字, 有序"),
  style("quote", "quote, yy"),
  style("callout", "callout, note, tip, admonition, tsk, ts, 提示, 注意"),
  style("todo", "todo, db, check"),
  item(
    "task",
    "objects.task",
    "task, rw, gtd, 任务, 任務",
    { type: "kind", kind: "task" },
    kindCaps("task").sign,
  ),
  style("code", "code, dmk, dm, mermaid, 流程图"),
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
  item("table", "objectTable.table", "table, bg", "table"),
  item("tabs", "tabsBlock.tabs", "tabs, tab, xxk, 选项卡, 選項卡, 页签, 标签页", "tabs"),
  item("image", "mediaBlock.image", "image, tp, 图片", "image"),
  item(
    "diagram",
    "diagram.slash",
    "diagram, excalidraw, draw, whiteboard, sketch, ts, tushi, 图示, 圖示, 画, 白板, 示意图, 手绘",
    "diagram",
  ),
  item("file", "mediaBlock.file", "file, pdf, attachment, wj, 附件, 文件", "file"),
  item("audio", "mediaBlock.audio", "audio, mp3, podcast, yp, 音频, 播客", "audio"),
  item("video", "mediaBlock.video", "video, youtube, bilibili, sp, 视频", "video"),
  item(
    "webembed",
    "linkMenu.webembed",
    "embed, iframe, figma, google docs, excalidraw, loom, map, qr, 嵌入, 地图",
    "webembed",
  ),
  item("bookmark", "mediaBlock.bookmark", "bookmark, link, sq, 书签, 网页", "bookmark"),
  item(
    "database",
    "database.name",
    "database, db, table, notion, sjk, 数据库, 表格, 清单",
    "database",
  ),
  item("query", "query.slash", "query, filter, cx, 查询, 筛选, logseq", "query"),
  item("embed", "mediaDialogs.embedObject", "embed, qrdx, 卡片", "embed"),
  item("template", "templateInsert.slash", "template, muban, mb, 模板, 2w2h", "template"),
  item("divider", "slash.divider", "divider, hr, line, fgx", "divider", kindCaps("divider").sign),
  item("link", "formatToolbar.linkToConcept2", "link, concept, lj, gn, 双链, 对象", "link", "[["),
  item("tag", "slash.tag", "tag, hashtag, bq, biaoqian, 标签, 打标签", "tag", "#"),
  item("blockRef", "graphView.blockReferences", "ref, block, kyy, 引用块", "blockRef", "(("),
  item(
    "new-page",
    "slash.newPage",
    "page, subpage, new page, ym, zym, xjym, 页面, 子页面, 新建页面, 頁面",
    "newPage",
  ),
  item("emoji", "slash.emoji", "emoji, smile, face, bq, bqfh, 表情, 表情符号, 笑脸", "emoji", ":"),
  item("date", "slash.insertDate", "date, calendar, rq, rl, 日历, 日记", "date"),
  day("today", "dates.today", "today, jt", 0),
  day("yesterday", "dates.yesterday", "yesterday, zt", -1),
  day("tomorrow", "dates.tomorrow", "tomorrow, mt", 1),
]

/** The captions of the menu, each by the item that it stands above. */
export const slashGroups: Readonly<Partial<Record<string, MessageKey>>> = {
  text: "slash.groupText",
  code: "slash.groupStructure",
  image: "slash.groupMedia",
  database: "slash.groupNotes",
  link: "slash.groupInline",
}

/** Of the days it says which they are. */
export const slashHint = ({ action, hint }: SlashItem): string => {
  if (action.type !== "day") return hint
  const today = todayString()
  const { label, weekday } = dayLabel(addDays(today, action.offset), today, currentLanguage())
  return `${label} ${weekday}`
}

const searchTerms = ({ labelKey, keywords }: SlashItem): string[] => {
  const labels = supportedLanguages.map(({ code }) => translatorFor(code)(labelKey))
  return [...labels, ...keywords].map(term => term.toLowerCase())
}

/** In the order of the menu, whatever matches best. */
export const filterSlashItems = (
  typed: string,
  { blockEmpty }: { readonly blockEmpty: boolean },
): readonly SlashItem[] => {
  const query = typed.trim().toLowerCase()
  return slashItems.filter(({ id, hidden, ...rest }) => {
    if (id === "divider" && !blockEmpty) return false
    if (!query) return !hidden
    const terms = searchTerms({ id, ...rest })
    return terms.some(term => (hidden ? term.startsWith(query) : term.includes(query)))
  })
}
