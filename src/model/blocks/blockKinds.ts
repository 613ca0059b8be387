import type { MessageKey } from "../i18n/messages.ts"

/** Text that every menu offers as a style of its block. */
export type TextStyle =
  "h2" | "h3" | "h4" | "bullet" | "numbered" | "quote" | "callout" | "todo" | "code"

/** Kinds that the slash menu inserts. */
export type InsertedKind =
  | "table"
  | "tabs"
  | "image"
  | "diagram"
  | "file"
  | "audio"
  | "video"
  | "webembed"
  | "bookmark"
  | "query"
  | "embed"
  | "divider"

/** The `kind` of a stored block. A block of plain text has none. */
export type BlockKind =
  | TextStyle
  | InsertedKind
  // Not offered in menus: these come about otherwise, as `done` does by ticking a to-do.
  | "h1"
  | "done"
  | "task"
  | "tab"
  | "tweet"
  | "guideStep"

/** What a block of the kind holds. How it is edited, pasted and read follows from this. */
type Held =
  /** A text with marks and links. Other lines can join it, and blocks can move under it. */
  | "text"
  /** Plain text, which no other line joins. */
  | "code"
  /** A picture, a file or a link, with a text that describes it. */
  | "caption"
  /** The texts of a table. */
  | "cells"
  /** Other blocks, as parts of it: it never folds, and nothing is indented or dropped into it. */
  | "blocks"
  /** Rows from other notes, and how many of them are shown. */
  | "preview"
  | "nothing"

type BlockFlag =
  /** Shows a link in another form. */
  | "linkDisplay"
  /** A heading in Markdown documents. */
  | "sectionHeading"
  /** A list item rather than a paragraph in Markdown documents. */
  | "documentList"
  | "toObject"
  | "toTask"
  /** Find and replace skip the block. */
  | "findSkip"
  | "toggleTodo"
  /** Has a width chosen by the user. */
  | "displayWidth"

interface BlockKindValues {
  /** Written before the text in Markdown; `lineKindOf` in `pastedMarkdown.ts` reads it back. */
  readonly markdownPrefix?: string
  /** What people type at the start of a line to get the kind, as menus show it. */
  readonly sign?: string
  /** The texts at the start of a line that a space turns into the kind. */
  readonly typed?: RegExp
  /** Whether tidying the headings gives the block the heading kind of its level. */
  readonly normalizeHeading?: "heading" | "ifParent"
  /** Whether the block counts as written content; "text" when its content isn't blank. */
  readonly bodyContent: "text" | "always" | "never"
  /** The text of a link to such a block while the block itself has none. */
  readonly emptyText: MessageKey
  /** The member of `props` by which a search also finds the block, such as the name of a file. */
  readonly nameProp: "name" | "title" | null
  /** The kind of the block that Enter makes after it. Enter on an empty block clears such a kind. */
  readonly enterNext?: BlockKind
}

type BlockKindCaps = Readonly<Record<BlockFlag, boolean>> &
  BlockKindValues & { readonly holds: Held }

const noFlags: Record<BlockFlag, boolean> = {
  linkDisplay: false,
  sectionHeading: false,
  documentList: false,
  toObject: false,
  toTask: false,
  findSkip: false,
  toggleTodo: false,
  displayWidth: false,
}

const bodyContent: Readonly<Record<Held, BlockKindValues["bodyContent"]>> = {
  text: "text",
  code: "text",
  caption: "always",
  cells: "always",
  blocks: "never",
  preview: "always",
  nothing: "never",
}

const caps = (
  holds: Held,
  flags: readonly BlockFlag[] = [],
  values: Partial<BlockKindValues> = {},
): BlockKindCaps => ({
  ...noFlags,
  ...Object.fromEntries(flags.map(flag => [flag, true])),
  holds,
  bodyContent: bodyContent[holds],
  emptyText: "zoomBar.emptyBlock",
  nameProp: null,
  ...values,
})

const convertible = ["toObject", "toTask", "toggleTodo"] as const
const listItem = ["documentList", ...convertible] as const

const never = { bodyContent: "never" } as const
const tidied = { normalizeHeading: "heading", ...never } as const

const plain = caps("text", convertible, { normalizeHeading: "ifParent" })

const captioned = (
  emptyText: MessageKey,
  nameProp: BlockKindValues["nameProp"],
  flags?: readonly BlockFlag[],
): BlockKindCaps => caps("caption", flags, { emptyText, nameProp })

const preview = caps("preview", ["documentList", "findSkip"])

/**
 * What blocks of each kind can do. How they stand in an outline is in the table of `rowKinds.tsx`; the
 * compiler asks for a new kind there, too, and wherever blocks are written in another form.
 */
const kinds: Readonly<Record<BlockKind, BlockKindCaps>> = {
  h1: caps("text", ["sectionHeading", "toObject", "toggleTodo"], {
    markdownPrefix: "# ",
    ...tidied,
  }),
  h2: caps("text", ["sectionHeading", ...convertible], {
    markdownPrefix: "## ",
    sign: "##",
    typed: /^##?$/,
    ...tidied,
  }),
  h3: caps("text", ["sectionHeading", ...convertible], {
    markdownPrefix: "### ",
    sign: "###",
    typed: /^###$/,
    ...tidied,
  }),
  h4: caps("text", ["sectionHeading", ...convertible], {
    markdownPrefix: "#### ",
    sign: "####",
    typed: /^####$/,
    ...never,
  }),
  quote: caps("text", convertible, { markdownPrefix: "> ", sign: ">", typed: /^[>》]$/ }),
  /** Its colours stand in `calloutsAndTabs.ts`. */
  callout: caps("text", ["toObject", "toggleTodo"]),
  todo: caps("text", listItem, {
    markdownPrefix: "[ ] ",
    sign: "[]",
    typed: /^(?:\[\s?\]|【 ?】)$/,
    enterNext: "todo",
  }),
  done: caps("text", listItem, {
    markdownPrefix: "[x] ",
    typed: /^(?:\[[xX]\]|【x】)$/,
    enterNext: "todo",
  }),
  divider: caps("nothing", ["findSkip"], { markdownPrefix: "---", sign: "---" }),
  numbered: caps("text", listItem, { sign: "1.", typed: /^\d+\.$/, enterNext: "numbered" }),
  bullet: caps("text", listItem, { sign: "-", typed: /^[-*]$/, enterNext: "bullet" }),
  code: caps("code", [], { sign: "```" }),
  image: captioned("schema.image", null, ["displayWidth"]),
  file: captioned("mediaBlock.file", "name"),
  audio: captioned("mediaBlock.audio", "name"),
  video: captioned("mediaBlock.video", "title", ["displayWidth", "linkDisplay"]),
  bookmark: captioned("mediaBlock.bookmark", null, ["linkDisplay"]),
  tweet: captioned("mediaBlock.tweet", null, ["linkDisplay"]),
  webembed: captioned("mediaBlock.webembed", null, ["linkDisplay"]),
  embed: preview,
  query: preview,
  table: caps("cells"),
  tabs: caps("blocks", ["documentList", "findSkip"], { emptyText: "tabsBlock.tabs" }),
  tab: caps("blocks", ["findSkip"], { emptyText: "tabsBlock.untitled" }),
  task: caps("text", ["documentList", "findSkip", "toggleTodo"], {
    sign: "()",
    typed: /^(?:\(\)|（）)$/,
    enterNext: "task",
  }),
  diagram: captioned("diagram.name", null, ["displayWidth"]),
  guideStep: caps("text", ["documentList"], { markdownPrefix: "[ ] " }),
}

/** For kinds that only a newer version knows: their blocks are treated as text. */
const unknownKind = caps("text", ["toggleTodo"])

export const blockKinds = Object.keys(kinds) as readonly BlockKind[]

/** What blocks of a kind can do. All edits and writers ask this one table. */
export const kindCaps = (kind: string | null | undefined): BlockKindCaps =>
  kind ? (isKnownKind(kind) ? kinds[kind] : unknownKind) : plain

export const isKnownKind = (kind: unknown): kind is BlockKind =>
  typeof kind === "string" && Object.hasOwn(kinds, kind)

/** Undefined for a kind that only a newer version knows: its blocks are written as text. */
export const knownKind = (kind: string | null | undefined): BlockKind | undefined =>
  isKnownKind(kind) ? kind : undefined

/** The kind that a text at the start of a block stands for, once a space follows. */
export const typedKind = (text: string): BlockKind | null =>
  blockKinds.find(kind => kinds[kind].typed?.test(text)) ?? null

/** Whether blocks of the kind hold one of these. */
export const kindHolds = (kind: string | null | undefined, ...held: readonly Held[]): boolean =>
  held.includes(kindCaps(kind).holds)

/** Whether splitting, merging, pasting and changing the kind treat the block as a unit, unlike text. */
export const isUnitKind = (kind: string | null | undefined): boolean =>
  !kindHolds(kind, "text", "code", "nothing")

export const isLinkDisplayKind = (kind: string | null | undefined): boolean =>
  kindCaps(kind).linkDisplay

/** The kinds for the headings of HTML, which has two more levels. */
export const headingKinds: Readonly<Record<string, BlockKind>> = {
  h1: "h1",
  h2: "h2",
  h3: "h3",
  h4: "h4",
  h5: "h4",
  h6: "h4",
}
