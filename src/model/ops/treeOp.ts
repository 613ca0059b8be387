import type { BlockProps, BlockRange, BlockSpec, CaretFocus } from "../blocks/block.ts"
import type { BlockKind } from "../blocks/blockKinds.ts"
import type { TreeDraft } from "../blocks/treeDraft.ts"
import type { InlineContent } from "../content/inlineContent.ts"
import type { DiagramSave } from "../kinds/diagramScene.ts"
import type { TableCells } from "../kinds/table.ts"

/** The arguments of every edit that an outline knows, by the name of the operation. */
export interface TreeOpArguments {
  fold: {
    ids?: readonly string[]
    mode: "targets" | "all" | "level"
    collapsed: boolean | "toggle"
  }
  repairHierarchy: { entries: readonly { id: string; parentId: string | null }[] }
  normalizeHeadings: Record<never, never>
  /** Adds blocks at the end of the outline, or of the parent's children. */
  importBlocks: { blocks: readonly BlockSpec[]; parentId?: string }
  setTableCell: { id: string; row: number; column: number; content: InlineContent }
  /** Fills a range of cells. The table grows if it is too small. */
  fillTableCells: { id: string; row: number; column: number; cells: TableCells }
  tableAxis: { id: string; axis: "row" | "column"; index: number; remove: boolean }
  setTableWidths: { id: string; widths: readonly number[] | null }
  setTableHeader: { id: string; which: "row" | "column"; on: boolean }
  setTableCellColor: { id: string; row: number; column: number; color: string | null }
  /** Inserts blocks that hold something else than text: pictures and files, also tables, tabs and queries. */
  insertMedia: {
    id: string
    blocks: readonly BlockSpec[]
    place?: "replaceEmpty" | "before" | "after"
    scope?: string | null
    /**
     * Puts the caret where the user writes on: at the end of the last block, or in an empty line
     * below it.
     */
    writeOn?: boolean
  }
  insertTemplate: { id: string; blocks: readonly BlockSpec[] }
  imageFromLink: { id: string; src: string }
  linkDisplay: {
    id: string
    as: string
    titles?: Readonly<Record<string, string>>
    /** Puts the caret into an empty line below. */
    writeOn?: boolean
  }
  /** Adds what a site has answered about the page behind a link. */
  describeLink: { id: string; src: string; meta: Readonly<Record<string, unknown>> }
  linkToEmbed: { id: string; objectId: string }
  setEmbedView: { id: string; viewId: string | null }
  setPreviewRows: { id: string; rows?: number | null }
  setEmbedDisplay: { id: string; display: "card" | "expanded" }
  setQuery: { id: string; query: unknown }
  queryToEmbed: { id: string; databaseId: string }
  setFrameHeight: { id: string; height: number | null }
  setPdfPreview: { id: string; open?: boolean; height?: number | null }
  setDiagram: { id: string; save: DiagramSave }
  setImageWidth: { id: string; width: number | null }
  /** Adds a line below a block that isn't text, such as a picture or a table, and puts the caret there. */
  leaveMedia: { id: string }
  appendBlock: Record<never, never>
  commitTask: { id: string; objectId: string }
  split: { id: string; before: InlineContent; after: InlineContent; bulletAsPlain?: boolean }
  mergeIntoPrevious: { id: string }
  indent: { ids: readonly string[] }
  outdent: { ids: readonly string[] }
  moveUp: { ids: readonly string[] }
  moveDown: { ids: readonly string[] }
  toggleCollapse: { id: string }
  delete: { ids: readonly string[] }
  setContent: { id: string; content: InlineContent }
  /** Moves a part of a text into another one, or copies it there. */
  moveText: {
    id: string
    from: number
    to: number
    targetId: string
    at: number
    copies: boolean
  }
  /** Replaces whole blocks with a text. */
  writeOver: { ids: readonly string[]; content: InlineContent }
  paste: {
    id: string
    before: InlineContent
    after: InlineContent
    /** Blocks have ids only when they were cut: then the paste moves them. */
    blocks: readonly BlockSpec[]
    /** Whether whole lines were copied or cut in a note. */
    areLines?: boolean
  }
  insertAfter: { afterId: string; blocks: readonly BlockSpec[] }
  applyTemplate: { blocks: readonly BlockSpec[] }
  swapTemplate: { blocks: readonly BlockSpec[]; known: readonly (readonly BlockSpec[])[] }
  setKind: {
    ids: readonly string[]
    kind: BlockKind | null
    titles?: Readonly<Record<string, string>>
    lang?: string
  }
  applyMarkdownKind: { id: string; kind: BlockKind; content: InlineContent; props?: BlockProps }
  addTab: { tabsId: string; name: string; after?: string | null }
  renameTab: { id: string; name: string }
  removeTab: { id: string }
  moveTab: { id: string; delta: number }
  moveTabTo: { id: string; to: number }
  setTabIcon: { id: string; icon: string | null }
  fillTab: { id: string }
  setCallout: { id: string; callout: string }
  setCalloutIcon: { id: string; icon: string | null }
  setCodeLang: { id: string; lang: string }
  setCodeView: { id: string; view: "code" | "both" | "diagram" }
  exitCode: { id: string }
  makeDivider: { id: string }
  toggleTodo: { ids: readonly string[] }
  toggleHighlight: { ids: readonly string[]; color?: string }
  moveBlocks: { ids: readonly string[]; targetId: string; place: "before" | "after" | "child" }
  linkMention: { id: string; text: string; targetId: string; longerNames?: readonly string[] }
  linkMentions: {
    items: readonly { id: string; text: string }[]
    targetId: string
    /** The names of other notes that contain the text. Where one stands, nothing is linked. */
    longerNames?: readonly string[]
  }
  replaceMatch: {
    id: string
    cell?: readonly [row: number, column: number] | null
    from: number
    to: number
    expected: string
    replacement: string
  }
  replaceAllMatches: { query: string; replacement: string; matchCase: boolean }
}

export type TreeOpType = keyof TreeOpArguments

export type TreeOpOf<Type extends TreeOpType> = { readonly type: Type } & Readonly<
  TreeOpArguments[Type]
>

export type TreeOp = { [Type in TreeOpType]: TreeOpOf<Type> }[TreeOpType]

export interface OpContext {
  /** The block that the pane is zoomed into. */
  readonly scope: string | null
  /** The time of the edit, stamped on every block that it changes. */
  readonly now: number
  /** The titles of linked objects, for operations that write links as text. */
  readonly titleOf: (objectId: string) => string | undefined
}

/**
 * Where the caret or the selection goes after the operation. The answer doesn't say whether anything
 * changed: the draft knows that.
 */
export type OpHint = boolean | null | CaretFocus | Selecting | (CaretFocus & Selecting)

interface Selecting {
  readonly select: BlockRange
}

export type OpHandler<Type extends TreeOpType> = (
  tree: TreeDraft,
  op: TreeOpOf<Type>,
  context: OpContext,
) => OpHint

/** Each file of operations exports its handlers as such a table. */
export type OpHandlers<Type extends TreeOpType> = { readonly [Name in Type]: OpHandler<Name> }
