type BlockFlag =
  /** Holds other blocks as structure: never folds, takes in nothing by indenting or dropping. */
  | "container"
  /** The content is a caption under the media. */
  | "caption"
  /** Not a text paragraph: splitting, merging, pasting and kind changes treat it as a unit. */
  | "media"
  /** Shows a link in another form. */
  | "linkDisplay"
  /** An uploaded file that is written to Markdown as a link. */
  | "fileLink"
  /** A heading in Markdown documents. */
  | "sectionHeading"
  /** A list item rather than a paragraph in Markdown documents. */
  | "documentList"
  | "toObject"
  | "toTask"
  /** Find and replace pass the block over. */
  | "findSkip"
  /** Takes in blocks that are moved past the edge of their parent. */
  | "holdsChildren"
  | "highlight"
  | "toggleTodo"
  /** A paste never joins text with the block. */
  | "pasteApart"
  /** The content may be replaced. */
  | "setContent"
  /** Has a width chosen by the user. */
  | "displayWidth"
  /** Shows a chosen number of preview rows. */
  | "previewRows"

interface BlockKindValues {
  /** Written before the text in Markdown. */
  readonly markdownPrefix?: string
  /** Whether tidying the headings gives the block the heading kind of its level. */
  readonly normalizeHeading?: "heading" | "ifParent"
  /** Whether the block counts as written content; "text" when its content isn't blank. */
  readonly bodyContent: "text" | "always" | "never"
  /** The kind of the block that Enter makes after it. Enter on an empty block clears such a kind. */
  readonly enterNext?: string
}

type BlockKindCaps = Readonly<Record<BlockFlag, boolean>> & BlockKindValues

const noFlags: Record<BlockFlag, boolean> = {
  container: false,
  caption: false,
  media: false,
  linkDisplay: false,
  fileLink: false,
  sectionHeading: false,
  documentList: false,
  toObject: false,
  toTask: false,
  findSkip: false,
  holdsChildren: false,
  highlight: false,
  toggleTodo: false,
  pasteApart: false,
  setContent: false,
  displayWidth: false,
  previewRows: false,
}

const caps = (
  flags: readonly BlockFlag[],
  values: Partial<BlockKindValues> = {},
): BlockKindCaps => ({
  ...noFlags,
  ...Object.fromEntries(flags.map(flag => [flag, true])),
  bodyContent: "text",
  ...values,
})

const text = ["holdsChildren", "highlight", "toggleTodo", "setContent"] as const
const convertible = ["toObject", "toTask", ...text] as const
const listItem = ["documentList", ...convertible] as const
const figure = ["caption", "media", "pasteApart", "setContent"] as const
const linked = ["linkDisplay", ...figure] as const
const preview = ["media", "documentList", "findSkip", "pasteApart", "previewRows"] as const
const structure = ["container", "media", "findSkip", "pasteApart", "setContent"] as const

const always = { bodyContent: "always" } as const
const never = { bodyContent: "never" } as const
const heading = (markdownPrefix: string) =>
  ({ markdownPrefix, normalizeHeading: "heading", bodyContent: "never" }) as const

const plain = caps(convertible, { normalizeHeading: "ifParent" })

const kinds = new Map<string, BlockKindCaps>([
  ["h1", caps(["sectionHeading", "toObject", ...text], heading("# "))],
  ["h2", caps(["sectionHeading", ...convertible], heading("## "))],
  ["h3", caps(["sectionHeading", ...convertible], heading("### "))],
  ["h4", caps(["sectionHeading", ...convertible], { markdownPrefix: "#### ", ...never })],
  ["quote", caps(convertible, { markdownPrefix: "> " })],
  ["callout", caps(["toObject", ...text])],
  ["todo", caps(listItem, { markdownPrefix: "[ ] ", enterNext: "todo" })],
  ["done", caps(listItem, { markdownPrefix: "[x] ", enterNext: "todo" })],
  ["divider", caps(["findSkip", "setContent"], { markdownPrefix: "---", ...never })],
  ["numbered", caps(listItem, { enterNext: "numbered" })],
  ["bullet", caps(listItem, { enterNext: "bullet" })],
  ["code", caps(["pasteApart", "setContent"])],
  ["image", caps(["displayWidth", ...figure], always)],
  ["file", caps(["fileLink", ...figure], always)],
  ["audio", caps(["fileLink", ...figure], always)],
  ["video", caps(["displayWidth", ...linked], always)],
  ["bookmark", caps(linked, always)],
  ["tweet", caps(linked, always)],
  ["webembed", caps(linked, always)],
  ["embed", caps(preview, always)],
  ["query", caps(preview, always)],
  ["table", caps(["media", "pasteApart"], always)],
  ["tabs", caps(["documentList", ...structure], never)],
  ["tab", caps(structure, never)],
  ["task", caps(["documentList", "findSkip", ...text], { enterNext: "task" })],
  ["diagram", caps(["displayWidth", ...figure], always)],
  [
    "guideStep",
    caps(["documentList", "holdsChildren", "highlight", "setContent"], { markdownPrefix: "[ ] " }),
  ],
])

/** Kinds that a newer version may have written are treated as text. */
const unknownKind = caps(text)

/** What blocks of a kind can do; the one table that all edits and writers ask. */
export const kindCaps = (kind: string | null | undefined): BlockKindCaps =>
  kind ? (kinds.get(kind) ?? unknownKind) : plain

export const isKnownKind = (kind: unknown): kind is string =>
  typeof kind === "string" && kinds.has(kind)

export const isMediaKind = (kind: string | null | undefined): boolean => kindCaps(kind).media

export const isContainerKind = (kind: string | null | undefined): boolean =>
  kindCaps(kind).container

export const hasCaption = (kind: string | null | undefined): boolean => kindCaps(kind).caption

export const isLinkDisplayKind = (kind: string | null | undefined): boolean =>
  kindCaps(kind).linkDisplay
