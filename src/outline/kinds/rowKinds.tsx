/** The table of all kinds of blocks, which says how their rows are drawn. */
import { type ComponentType, type MouseEvent, useLayoutEffect, useRef } from "react"
import { lazyComponentKeepLoaded } from "#core/navigation/dialogs/lazyComponents.tsx"
import { expectCaret } from "#editor/nextWord/comingCaret.ts"
import { existingNote } from "#editor/nextWord/typedText.ts"
import { type Block, type ObjectPart, parseTreeKey } from "#model/blocks/block.ts"
import { type BlockKind, isKnownKind } from "#model/blocks/blockKinds.ts"
import { isInScope } from "#model/blocks/treeReading.ts"
import { translate } from "#model/i18n/translate.ts"
import { embedDisplayOf, frameHeightOf } from "#model/kinds/embedDisplay.ts"
import { tableCellsOf } from "#model/kinds/table.ts"
import { displayWidthOf, isPdfFile, isVideoFile, pdfHeightOf } from "#model/links/mediaFiles.ts"
import { dispatch, outlineStore, setSelection } from "#model/store/outlineStore.ts"
import { attributeSelector } from "#shared/lib/domAttributes.ts"
import { extendSelectionTo } from "../pane/startEditing.ts"
import { leaveField } from "../selection/rowElements.ts"
import { useOutlineContext } from "../state/outlineContext.ts"
import { controlLabel } from "./blockWords.ts"
import { callout } from "./callout/callout.tsx"
import { code } from "./code/code.tsx"
import "./embed/embed.css"
import { pictureHeight } from "./image/pictureSize.ts"
import {
  type DrawPart,
  plainLayout,
  type RowContext,
  type RowKind,
  type RowLayout,
  type TextRole,
} from "./rowKind.ts"
import { TextBox } from "./TextBox.tsx"
import "./textKinds.css"

/**
 * Takes the place of a part while its code loads. If the user has just made the block, keys that
 * are typed meanwhile are kept for its text.
 */
const LoadingPart = ({ id, height }: RowContext) => {
  const place = useRef<HTMLDivElement>(null)
  const { objectId, tree: key } = useOutlineContext()
  useLayoutEffect(() => {
    const { editing, trees } = outlineStore.getState()
    const tree = trees.get(key)
    if (!editing || !tree || !isInScope(tree, id, editing.id)) return
    const { activeElement, body } = document
    // The focus is free if nothing has it, or if it is still in an editor whose line has just
    // disappeared.
    const isBetweenLines = activeElement?.closest(attributeSelector("blockEditor"))
    if (!place.current || (activeElement !== body && !isBetweenLines)) return
    const { part } = parseTreeKey(key)
    expectCaret(existingNote(objectId, part))
  }, [id, key, objectId])
  return <div ref={place} style={{ height }} />
}

/**
 * A part whose code loads when a note first shows it. Until then the row is about as high as it
 * will be.
 */
const lazyPart = (load: () => Promise<ComponentType<RowContext>>): DrawPart => {
  const Part = lazyComponentKeepLoaded(load, row => <LoadingPart {...row} />)
  return row => <Part {...row} />
}

const headings = {
  h1: { row: "pt-3", marker: "h-10", text: "heading-1", height: 52, line: 36 },
  h2: { row: "pt-2.5", marker: "h-9", text: "heading-2", height: 46, line: 32 },
  h3: { row: "pt-1.5", marker: "h-8", text: "heading-3", height: 38, line: 28 },
  h4: { row: "pt-1", marker: "h-7", text: "row-h4", height: 32, line: 24 },
} satisfies Record<string, RowLayout>

const heading = (level: number): TextRole => ({ role: "heading", "aria-level": level })

const tableLineHeight = 35

/** The height of a drawing without a preview. */
const emptyDrawingHeight = 96

/** For blocks without a kind. */
const plainText: RowKind = { hasHandle: true }

/**
 * Kinds with an empty record show their text, unless a layer above the outline registers how to
 * draw them.
 */
const ownKinds: Readonly<Record<BlockKind, RowKind>> = {
  h1: { layout: headings.h1, role: heading(1), hasHandle: true },
  h2: { layout: headings.h2, partLayout: headings.h3, role: heading(2), hasHandle: true },
  h3: { layout: headings.h3, partLayout: headings.h4, role: heading(3), hasHandle: true },
  h4: { layout: headings.h4, role: heading(4), hasHandle: true },
  quote: {
    layout: { row: "row-boxed", marker: "h-6", text: "row-box row-quote", height: 44, line: 24 },
    role: { role: "blockquote" },
    hasHandle: true,
  },
  callout,
  todo: { marker: row => <TodoCheckbox {...row} />, hasHandle: true },
  done: {
    layout: { ...plainLayout, text: "row-done" },
    marker: row => <TodoCheckbox {...row} />,
    hasHandle: true,
  },
  divider: {
    marker: ({ markerClass }) => <span className={markerClass} />,
    body: row => <Divider {...row} />,
  },
  // The row itself counts and shows the number in place of the dot.
  numbered: { hasHandle: true },
  bullet: { bullet: "dot", hasHandle: true },
  code,
  image: {
    inside: lazyPart(async () => (await import("./image/ImageBlock.tsx")).ImageBlock),
    height: ({ props }, column) => pictureHeight(props, column),
  },
  file: {
    layout: { ...plainLayout, marker: "h-13 touch:h-16" },
    inside: lazyPart(async () => (await import("./file/FileBlock.tsx")).FileBlockBody),
    height: ({ props }, column) => {
      if (isVideoFile(props)) return ((displayWidthOf(props) ?? column) * 9) / 16
      return 48 + (isPdfFile(props) && props?.pdfOpen === true ? pdfHeightOf(props) + 10 : 0)
    },
  },
  audio: {
    inside: lazyPart(async () => (await import("./audio/AudioBlock.tsx")).AudioBlock),
    height: () => 98,
  },
  video: {
    inside: lazyPart(async () => (await import("./video/VideoBlock.tsx")).VideoBlock),
    height: ({ props }, column) => (Math.min(displayWidthOf(props) ?? column, column) * 9) / 16,
  },
  bookmark: {
    layout: { ...plainLayout, marker: "h-14" },
    body: lazyPart(async () => (await import("./bookmark/BookmarkCard.tsx")).BookmarkCard),
    height: () => 62,
  },
  tweet: {
    inside: lazyPart(async () => (await import("./tweet/TweetBox.tsx")).TweetBox),
    height: () => 244,
  },
  webembed: {
    inside: lazyPart(async () => (await import("./webembed/WebEmbedBlock.tsx")).WebEmbedBlock),
    height: ({ props }) => 54 + frameHeightOf(props?.frameHeight),
  },
  embed: {
    layout: { ...plainLayout, marker: "h-12" },
    body: row => <EmbedBox {...row} />,
    height: ({ props }) => (embedDisplayOf(props) === "expanded" ? 260 : 80),
  },
  query: {},
  table: {
    layout: { ...plainLayout, marker: "h-10.75" },
    body: lazyPart(async () => (await import("./table/TableBlock.tsx")).TableBlock),
    height: block => (tableCellsOf(block)?.length ?? 1) * tableLineHeight + 9,
  },
  tabs: {
    layout: { ...plainLayout, marker: "h-9.5" },
    body: lazyPart(async () => (await import("./tabs/TabsBlock.tsx")).TabsBlock),
    // The height of the tabs with a few lines below.
    height: () => 130,
    bullet: "grip",
    showsChildren: true,
  },
  tab: {},
  // A new task is written as text before it becomes a task.
  task: { hasHandle: true },
  diagram: {
    inside: lazyPart(async () => (await import("./diagram/DiagramBlock.tsx")).DiagramBlock),
    height: ({ props }, column) =>
      props?.previewId ? pictureHeight(props, column) : emptyDrawingHeight,
  },
  guideStep: {},
}

let kinds = ownKinds

/** For kinds that only a newer version of the application knows. */
const unknownKind: RowKind = {}

export const rowKind = (kind: string | undefined): RowKind => {
  if (kind === undefined) return plainText
  return isKnownKind(kind) ? kinds[kind] : unknownKind
}

export const rowLayout = (kind: string | undefined, part: ObjectPart): RowLayout => {
  const { layout = plainLayout, partLayout = layout } = rowKind(kind)
  return part === "notes" ? layout : partLayout
}

/** How a kind is drawn by a layer above the outline. */
interface KindWidget extends Omit<RowKind, "body"> {
  /** Replaces the text box of the blocks for which `owns` is true. */
  readonly widget?: { readonly owns: (block: Block) => boolean; readonly body: DrawPart }
}

type WidgetTable = Readonly<Partial<Record<"task" | "guideStep" | "query", KindWidget>>>

/** Called by start-up before anything is drawn. Without it these kinds show their text. */
export const registerKindWidgets = (table: WidgetTable): void => {
  const added = Object.entries(table).map(([name, { widget, ...kind }]) => {
    const body: DrawPart = row => (widget?.owns(row.block) ? widget.body(row) : null)
    return [name, { ...ownKinds[name as BlockKind], ...kind, body }] as const
  })
  kinds = { ...kinds, ...Object.fromEntries(added) }
}

// Parts of rows

const TodoCheckbox = ({ id, block, pane, words, markerClass, ...row }: RowContext) => {
  const isDone = block.kind === "done"
  return (
    <button
      type="button"
      role="checkbox"
      tabIndex={-1}
      aria-checked={isDone}
      aria-label={controlLabel(
        translate(isDone ? "blockRow.markAsIncomplete" : "blockRow.markAsComplete"),
        words,
      )}
      className={`${markerClass} row-check`}
      onClick={() =>
        dispatch({ type: "setKind", ids: [id], kind: isDone ? "todo" : "done" }, undefined, pane)
      }
      onContextMenu={row.openMenu}
      {...row.checkboxDrag}
    />
  )
}

const Divider = ({ id, pane, openMenu }: RowContext) => {
  const select = (event: MouseEvent) => {
    event.preventDefault()
    leaveField()
    const isExtended = event.shiftKey && event.button === 0 && extendSelectionTo(pane, id)
    if (!isExtended) setSelection({ anchor: id, head: id, word: "inPlace" }, pane)
  }
  return (
    <div role="separator" className="row-divider" onMouseDown={select} onContextMenu={openMenu} />
  )
}

const embeddedNote = lazyPart(async () => (await import("./embed/EmbedBlock.tsx")).EmbedBlock)

const EmbedBox = (row: RowContext) => (
  <TextBox row={row} lang={null} className="embed-box">
    {embeddedNote(row)}
  </TextBox>
)
