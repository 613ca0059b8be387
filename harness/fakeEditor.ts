/**
 * For tests: a small outline in the store and an editor without a page in the block that has the
 * caret. Drawings show a block on each line, its kind before a colon, what is under it indented:
 *
 *     quote: some te|xt
 *       todo: a line⏎and another
 *
 * "|" is the caret, "«" and "»" hold selected text, "■" stands before selected blocks, "⏎" is a line
 * break, [[id]] a link to an object and [text](address) one to a page.
 */

import { EditorState, TextSelection, type Transaction } from "prosemirror-state"
import type { EditorView } from "prosemirror-view"
import { contentToEditorDoc, editorDocToContent, editorSchema } from "#editor/content/schema.ts"
import { placeCaret } from "#editor/surface/caret.ts"
import { linkHref } from "#exchange/markdown/linkRuns.ts"
import type { BlockSpec } from "#model/blocks/block.ts"
import type { BlockKind } from "#model/blocks/blockKinds.ts"
import { treeFromSpecs } from "#model/blocks/blockSpecs.ts"
import { ancestorsOf, visibleBlockIds } from "#model/blocks/treeReading.ts"
import {
  contentLength,
  contentToText,
  joinContent,
  sliceContent,
} from "#model/content/contentText.ts"
import type { InlineContent, InlineNode } from "#model/content/inlineContent.ts"
import type { TreeOp } from "#model/ops/treeOp.ts"
import { currentPane, initialOutlineState, resolvePane } from "#model/store/outlineState.ts"
import { dispatch, outlineStore, setEditing, setPane, setTree } from "#model/store/outlineStore.ts"
import { moveOffsets } from "#model/store/places.ts"

const noteId = "note"
/**
 * The flag `g` is there for `replace`, which has to strip both marks of a selection.
 */
const marker = /[|«»]/g

// Drawings

const drawnNodes = (text: string, kind: string | undefined): InlineContent =>
  joinContent(
    text.split(/(⏎|\[\[.*?\]\])/).map((part): InlineNode => {
      // In code a line break is part of the text, so there "⏎" falls through and becomes "\n"
      // below.
      if (part === "⏎" && kind !== "code") return { type: "hardBreak" }
      const link = /^\[\[(.*)\]\]$/.exec(part)
      if (link) return { type: "wikiLink", attrs: { id: link[1]! } }
      return { type: "text", text: part.replaceAll("⏎", "\n") }
    }),
  )

const drawnText = (content: InlineContent): string =>
  content
    .map(node => {
      const href = linkHref(node)
      const text = contentToText([node], ({ id }) => `[[${id}]]`).replaceAll("\n", "⏎")
      return href === null ? text : `[${text}](${href})`
    })
    .join("")

interface DrawnOutline {
  readonly specs: BlockSpec[]
  /** The place of the caret, or the selected text. */
  readonly selected?: { readonly id: string; readonly from: number; readonly to: number }
}

const readDrawing = (drawing: string): DrawnOutline => {
  const top: BlockSpec[] = []
  // The blocks that can still get children, the innermost last. The depth of -1 keeps the root on
  // the stack, since a line has at least 0 blanks.
  const open: { depth: number; children: BlockSpec[] }[] = [{ depth: -1, children: top }]
  let selected: DrawnOutline["selected"]
  drawing.split("\n").forEach((line, index) => {
    const [, blank, kind, text] = /^( *)(?:(\w+): ?)?(.*)$/.exec(line)!
    // Closes the blocks that the line isn't under. After lines with 0 and 2 blanks, another with 2
    // closes only the second and becomes its sibling.
    while (open.at(-1)!.depth >= blank!.length) open.pop()
    // Ids count the lines from 0, whatever their depth, so the third line is always "b2".
    const id = `b${index}`
    // The piece after the last marker is dropped, which leaves one piece for each marker.
    const offsets = text!.split(marker).slice(0, -1)
    if (offsets.length) {
      // Measures the content up to each marker rather than the drawing, as a link is drawn with
      // more characters than its text. "a«bc»d" gives 1 and 3, and a lone caret gives the same
      // place twice.
      const ends = offsets.map((_, at) =>
        contentLength(drawnNodes(offsets.slice(0, at + 1).join(""), kind)),
      )
      selected = { id, from: ends[0]!, to: ends.at(-1)! }
    }
    const children: BlockSpec[] = []
    const content = drawnNodes(text!.replace(marker, ""), kind)
    // The spec and the stack share one `children` array, so later lines still get into a block
    // that has already been added.
    open.at(-1)!.children.push({ id, content, children, ...(kind && { kind: kind as BlockKind }) })
    open.push({ depth: blank!.length, children })
  })
  return { specs: top, selected }
}

// The editor

const lineHeight = 20
const characterWidth = 10

/** The parts of an editor view that the keys use. All characters have the same width. */
class FakeView {
  state = EditorState.create({ schema: editorSchema })
  composing = false
  readonly domObserver = { forceFlush: () => {}, flush: () => {} }
  readonly dom = {
    contains: () => false,
    ownerDocument: { getSelection: () => null },
    getBoundingClientRect: () => ({ left: 0, top: 0, right: Infinity, bottom: Infinity }),
  }

  /**
   * Starts at 1, the first position inside the text block. Any other leaf, such as a link, becomes
   * one "x", so that each position is one column wide.
   */
  #linesBefore(pos: number): string[] {
    return this.state.doc
      .textBetween(1, pos, null, node => (node.type.name === "hardBreak" ? "\n" : "x"))
      .split("\n")
  }

  /**
   * In "ab⏎c" position 4 is right after the break, which gives left 0 and top 20.
   */
  coordsAtPos(pos: number) {
    const lines = this.#linesBefore(pos)
    const left = lines.at(-1)!.length * characterWidth
    const top = (lines.length - 1) * lineHeight
    return { left, right: left, top, bottom: top + lineHeight }
  }

  posAtCoords({ left, top }: { left: number; top: number }) {
    const lines = this.#linesBefore(this.state.doc.content.size - 1)
    const line = Math.min(lines.length - 1, Math.max(0, Math.floor(top / lineHeight)))
    const start = lines.slice(0, line).reduce((sum, { length }) => sum + length + 1, 0)
    const column = Math.min(lines[line]!.length, Math.round(left / characterWidth))
    return { pos: 1 + start + column, inside: -1 }
  }

  dispatch(change: Transaction) {
    this.state = this.state.apply(change)
    const { editing } = outlineStore.getState()
    // A change of the selection alone stays in the view and doesn't reach the store.
    if (!change.docChanged || !editing) return
    const { id, cell } = editing
    const content = editorDocToContent(this.state.doc.toJSON())
    const op: TreeOp = cell
      ? { type: "setTableCell", id, row: cell[0], column: cell[1], content }
      : { type: "setContent", id, content }
    dispatch(op, undefined, undefined, { source: "editor" })
    // Offsets count from 0 and positions from 1, hence the + 1 and - 1. The -1 for `map` keeps an
    // offset in front of text inserted right there: after typing at offset 3, 3 stays and 4 moves
    // on.
    moveOffsets(editing, offset => change.mapping.map(offset + 1, -1) - 1)
  }
}

/** Follows the caret of the store into its block, as the real editor does. */
export class FakeEditor {
  readonly #view = new FakeView()
  /**
   * The same object under two types: functions that expect a real view get this one, while `mount`
   * sets the state through `#view`.
   */
  readonly view = this.#view as unknown as EditorView
  #mounted: unknown = null

  constructor(drawing: string) {
    // The store is shared, so a new editor replaces the outline of an earlier one.
    outlineStore.setState(initialOutlineState)
    const { specs, selected } = readDrawing(drawing)
    setTree(noteId, treeFromSpecs(specs, 0))
    setPane("main", { objectId: noteId, scope: null })
    if (!selected) return
    setEditing({ id: selected.id, caret: selected.from })
    this.mount()
    const { state } = this.view
    // The store was given only the start of the selection, so its range is set in the view. That
    // needs the document which `mount` has just put there.
    const range = TextSelection.create(state.doc, selected.from + 1, selected.to + 1)
    this.view.dispatch(state.tr.setSelection(range))
  }

  get id(): string {
    return outlineStore.getState().editing?.id ?? ""
  }

  /**
   * Brings the view in line with the store. The document is replaced only if it differs. The caret
   * keeps its offset as long as `editing` is the same object as last time. A new object, even for
   * the same block, puts it where the store says.
   */
  mount(): void {
    const state = outlineStore.getState()
    const { editing } = state
    const block = editing && resolvePane(state, editing.pane)?.tree.blocks.get(editing.id)
    if (!block) return
    const { cell, caret } = editing
    const cells = block.props?.cells as InlineContent[][]
    const content = cell ? cells[cell[0]]![cell[1]]! : block.content
    const doc = editorSchema.nodeFromJSON(contentToEditorDoc(content, block.kind, block.props))
    // Read before the state is replaced, because a new state starts with a selection of its own.
    const offset = this.view.state.selection.from - 1
    if (!doc.eq(this.view.state.doc)) {
      this.#view.state = EditorState.create({ doc })
      if (this.#mounted === editing) placeCaret(this.view, offset)
    }
    if (this.#mounted !== editing) placeCaret(this.view, caret)
    this.#mounted = editing
  }

  draw(): string {
    this.mount()
    const state = outlineStore.getState()
    const { tree } = resolvePane(state, currentPane(state)) ?? resolvePane(state, "main")!
    return visibleBlockIds(tree, null)
      .map(id => {
        const block = tree.blocks.get(id)!
        const blank = "  ".repeat(ancestorsOf(tree, id).length)
        const mark = state.selected.has(id) ? "■" : ""
        return `${blank}${mark}${block.kind ? `${block.kind}: ` : ""}${this.#drawText(id)}`.trimEnd()
      })
      .join("\n")
  }

  #drawText(id: string): string {
    const state = outlineStore.getState()
    const { content } = resolvePane(state, currentPane(state))!.tree.blocks.get(id)!
    // The caret in a table cell isn't a place in the block's own content, so such a block is drawn
    // without it.
    if (state.editing?.id !== id || state.editing.cell) return drawnText(content)
    const { from, to } = this.view.state.selection
    // Takes positions and cuts by offsets. With the caret at position 3 in "text", the parts are 0
    // to 2 and 2 to 4, drawn as "te|xt".
    const text = (start: number, end: number) =>
      drawnText(sliceContent(content, start - 1, end - 1))
    const end = contentLength(content) + 1
    if (from === to) return `${text(1, from)}|${text(from, end)}`
    return `${text(1, from)}«${text(from, to)}»${text(to, end)}`
  }
}
