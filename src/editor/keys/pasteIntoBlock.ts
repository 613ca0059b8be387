/** Pastes into the edited block: text, files, a link, cells or whole blocks. */

import type { EditorState } from "prosemirror-state"
import type { EditorView } from "prosemirror-view"
import { flushSync } from "react-dom"
import { importFiles, mediaTarget } from "#data/assets/importFiles.ts"
import { paneNoteLayout } from "#data/objects/noteLayouts.ts"
import { hasPrintedBullets } from "#exchange/markdown/pastedMarkdown.ts"
import type { Block, BlockSpec } from "#model/blocks/block.ts"
import { kindHolds } from "#model/blocks/blockKinds.ts"
import { listNumber } from "#model/blocks/listNumbers.ts"
import { contentPlainText, isContentEmpty, joinWithBreaks } from "#model/content/contentText.ts"
import type { InlineContent } from "#model/content/inlineContent.ts"
import type { CellPlace, TableCells } from "#model/kinds/table.ts"
import { imageUrl, isHttpUrl } from "#model/links/httpUrl.ts"
import { currentPane, type ResolvedPane, resolvePane } from "#model/store/outlineState.ts"
import {
  breakHistoryGroup,
  dispatch,
  dispatchAndFocus,
  historyGroup,
  outlineStore,
  setEditing,
} from "#model/store/outlineStore.ts"
import { domAttributes } from "#shared/lib/domAttributes.ts"
import {
  blocksFlavor,
  pastedBlocks,
  pastedCells,
  readPastedBlocks,
} from "../content/blockClipboard.ts"
import { clipboardHasFiles } from "../content/clipboardFiles.ts"
import { editorSchema } from "../content/schema.ts"
import {
  detectPastedTables,
  htmlTableToCells,
  showTablePasteCut,
} from "../foreign/foreignTables.ts"
import { parseClipboardHtml } from "../foreign/pastedHtml.ts"
import { openLinkMenu } from "../menus/suggestState.ts"
import { readDomSelection } from "../surface/caret.ts"
import { contentBetween, holdsCode, textEnd } from "../surface/editorText.ts"
import { isInCode } from "../surface/markCommands.ts"
import {
  dispatchPaste,
  joiningKinds,
  pastedFragment,
  plainTextOf,
  replaceByText,
  replaceSelected,
} from "./pastedText.ts"
import { pasteInline, resolvePastedLinks } from "./pasteInline.ts"

// Cells from a spreadsheet or a page, which replace the cells of a table from the caret on

const cellsOfHtml = (html: string, text: string): TableCells | null => {
  const body = /<table/i.test(html) ? parseClipboardHtml(html, text) : null
  for (const style of body?.querySelectorAll("style") ?? []) style.remove()
  const table = body?.querySelector("table")
  // A table with other text around it is pasted as text.
  if (!body || table?.textContent.trim() !== body.textContent.trim()) return null
  const read = htmlTableToCells(table, editorSchema)
  if (read?.cut) showTablePasteCut(read.cells.length)
  return read?.cells ?? null
}

/** The cells in a plain text. Null if there is other text between the rows. */
const cellsOfText = (text: string): TableCells | null => {
  const [read, ...others] = detectPastedTables(text.replace(/\n$/, "")) ?? []
  return read && typeof read !== "string" && !others.length ? pastedCells(read) : null
}

/** Pastes cells into a table. False if the clipboard has none, or only one, which is pasted as text. */
export const pasteCells = (id: string, [row, column]: CellPlace, clipboard: DataTransfer) => {
  if (clipboard.getData(blocksFlavor)) return false
  const text = plainTextOf(clipboard)
  const read = cellsOfHtml(clipboard.getData("text/html"), text) ?? cellsOfText(text)
  if (!read || (read.length === 1 && read[0]!.length === 1)) return false
  const [table] = resolvePastedLinks([
    { kind: "table", content: joinWithBreaks(read.flat()), props: { cells: read } },
  ])
  const cells = table!.props!.cells as TableCells
  const last: CellPlace = [row + cells.length - 1, column + cells[0]!.length - 1]
  flushSync(() => {
    dispatch({ type: "fillTableCells", id, row, column, cells })
    setEditing({ id, cell: last, caret: "end" })
  })
  return true
}

// Blocks

/** Turns the pasted address of a picture into the picture. */
const pasteImage = (id: string, src: string): void =>
  flushSync(() => {
    const content: InlineContent = [
      { type: "text", text: src, marks: [{ type: "link", attrs: { href: src } }] },
    ]
    breakHistoryGroup()
    dispatch({ type: "setContent", id, content })
    dispatchAndFocus({ type: "imageFromLink", id, src })
  })

/**
 * The number that a list would show in the line with the caret. Null if the first pasted line joins a text
 * there. In a numbered line, a pasted list goes on with the one that is there.
 */
const numberAtCaret = (
  { tree }: ResolvedPane,
  { id, kind }: Block,
  before: InlineContent,
  text: string,
): number | null => {
  if (!isContentEmpty(before) || (kind && kind !== "numbered")) return null
  const number = listNumber(tree, id)
  return kind && !text.startsWith(`${number}.`) ? 1 : number
}

/** Whether the blocks are lines that fit into one quote. */
const areLines = (specs: readonly BlockSpec[]): boolean =>
  specs.every(
    ({ kind, children }) =>
      !children?.length && (!kind || kind === "bullet" || joiningKinds.includes(kind)),
  )

const pasteLines = (view: EditorView, state: EditorState, specs: readonly BlockSpec[]): void => {
  const content = joinWithBreaks(specs.map(spec => spec.content))
  dispatchPaste(view, replaceSelected(state, pastedFragment(state, content)))
}

/**
 * Whether the blocks are a single line of text, as the clipboard has it. Links to notes are only read in blocks,
 * and so are the lines of a formula.
 */
const isOneLine = (text: string, [spec, ...others]: readonly BlockSpec[]): boolean =>
  spec !== undefined &&
  !/^\$\$.*\n/.test(text) &&
  !others.length &&
  !spec.children?.length &&
  kindHolds(spec.kind, "text", "nothing") &&
  spec.content.every(node => node.type === "text")

/** Whether a text for an empty numbered line begins with a number or date of its own, as when one is typed there. */
const hasOwnNumber = (block: Block, { kind, content }: BlockSpec): boolean =>
  block.kind === "numbered" &&
  isContentEmpty(block.content) &&
  !kind &&
  /^\d+[.)]\s/.test(contentPlainText(content))

/** Pastes into a block. False if the editor has to do it. */
export const pasteIntoBlock = (
  id: string,
  view: EditorView,
  clipboard: DataTransfer | null,
): boolean => {
  const state = readDomSelection(view)
  const outline = outlineStore.getState()
  const pane = resolvePane(outline, currentPane(outline))
  const block = pane?.tree.blocks.get(id)

  if (holdsCode(state)) {
    const code = plainTextOf(clipboard)
    if (code) dispatchPaste(view, replaceByText(state, code))
    return true
  }
  if (!clipboard) return false
  const cell = outline.editing?.cell
  if (cell && !isInCode(state) && pasteCells(id, cell, clipboard)) return true
  // Cells and code in a line hold no files, so these go below.
  if (clipboardHasFiles(clipboard)) {
    const target = mediaTarget(id)
    if (target) void importFiles(clipboard.files, target)
    return true
  }
  if (isInCode(state) || cell) return pasteInline(view, state, clipboard)

  const text = clipboard.getData("text/plain").trim()
  const isBlank = block && !block.kind && isContentEmpty(block.content)
  const image = isBlank ? imageUrl(text) : null
  if (image) {
    pasteImage(id, image)
    return true
  }
  if (isBlank && textEnd(state.doc) === 1 && isHttpUrl(text) && !clipboard.getData(blocksFlavor)) {
    if (!pasteInline(view, state, clipboard)) return false
    openLinkMenu(view, id, text)
    return true
  }

  const isCopiedText = clipboard.getData("text/html").includes(domAttributes.copiedText)
  // An address links the selected text, even if it is that of a picture.
  const linksSelection = !state.selection.empty && isHttpUrl(text)
  if (isCopiedText || linksSelection) return pasteInline(view, state, clipboard)
  const { from, to } = state.selection
  const before = contentBetween(state, 1, from)
  const firstNumber = pane && block && numberAtCaret(pane, block, before, text)
  const bullets = paneNoteLayout(currentPane(outline)) === "document"
  const read = readPastedBlocks(clipboard, { bullets, firstNumber })
  if (!read) return pasteInline(view, state, clipboard)
  const blocks = resolvePastedLinks(pastedBlocks(read, outline.trees))
  if (joiningKinds.includes(block?.kind) && blocks.length > 1 && areLines(blocks)) {
    if (!read.native && hasPrintedBullets(text)) return pasteInline(view, state, clipboard)
    pasteLines(view, state, blocks)
    return true
  }
  // In a numbered line, the pasted number is the one that is already there.
  const isListed = block?.kind === "numbered" && blocks[0]!.kind === "numbered"
  const pasteBlocks = (): boolean => {
    if (!read.native && !isListed && isOneLine(text, blocks))
      return pasteInline(view, state, clipboard)
    const after = contentBetween(state, to, textEnd(state.doc))
    const op = { type: "paste", id, before, after, blocks, areLines: read.native } as const
    flushSync(() => dispatchAndFocus(op))
    return true
  }
  if (!block || !hasOwnNumber(block, blocks[0]!)) return pasteBlocks()
  let isPasted = false
  historyGroup(() => {
    flushSync(() => dispatch({ type: "setKind", ids: [id], kind: null }))
    isPasted = pasteBlocks()
  })
  return isPasted
}
