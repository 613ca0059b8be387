import type { Node } from "prosemirror-model"
import { type EditorState, type Selection, TextSelection } from "prosemirror-state"
import type { EditorView } from "prosemirror-view"
import { offsetAfter, textChange } from "#model/content/textChange.ts"
import type { CaretRequest } from "#model/store/outlineState.ts"
import { clamp } from "#shared/lib/clamp.ts"
import { plainText, textEnd, textStart } from "./editorText.ts"

const clampTo = (state: EditorState, position: number): number =>
  clamp(position, textStart, textEnd(state.doc))

/** The position in the text that is nearest to a point. */
export const positionAtPoint = (view: EditorView, x: number, y: number): number | undefined => {
  const { left, right, top, bottom } = view.dom.getBoundingClientRect()
  const nearest = {
    left: clamp(x, left, right - 1),
    top: clamp(y, top, bottom - 1),
  }
  return view.posAtCoords(nearest)?.pos
}

/** The height at which the caret was asked for. Null if the place is given by the text. */
const heightOf = (view: EditorView, place: CaretRequest): number | null => {
  if (typeof place !== "object") return null
  if ("unscrolled" in place) return heightOf(view, place.unscrolled)
  if ("y" in place) return place.y
  const edge = place.line === "first" ? textStart : textEnd(view.state.doc)
  const { top, bottom } = view.coordsAtPos(edge)
  return (top + bottom) / 2
}

const positionOf = (view: EditorView, place: CaretRequest): number => {
  const last = textEnd(view.state.doc)
  if (place === "start") return textStart
  if (place === "end") return last
  if (typeof place === "number") return textStart + place
  if ("unscrolled" in place) return positionOf(view, place.unscrolled)
  if ("y" in place && place.offset !== undefined) return textStart + place.offset
  const edge = "line" in place && place.line === "first" ? textStart : last
  return positionAtPoint(view, place.x, heightOf(view, place)!) ?? edge
}

export const placeCaret = (view: EditorView, place: CaretRequest): void => {
  const { state } = view
  const caret = TextSelection.create(state.doc, clampTo(state, positionOf(view, place)))
  view.dispatch(state.tr.setSelection(caret))
  if (typeof place === "object" && "line" in place) column = { x: place.x, caret: view.state }
}

type Edges = Pick<DOMRect, "left" | "top" | "bottom">

/**
 * The box of the letter behind a position. In Safari, the first letter of a line also has an empty box at
 * the end of the line before.
 */
const letterAfter = (view: EditorView, head: number): Edges => {
  const { node, offset } = view.domAtPos(head, 1)
  if (!(node instanceof Text) || offset === node.length) return view.coordsAtPos(head, 1)
  const letter = node.ownerDocument.createRange()
  letter.setStart(node, offset)
  letter.setEnd(node, offset + 1)
  return [...letter.getClientRects()].at(-1) ?? view.coordsAtPos(head, 1)
}

/** Where a line wraps: its end and the start of the next line, which are one position. Null elsewhere. */
const placesOfWrap = (
  view: EditorView,
  head: number,
): readonly [end: Edges, start: Edges] | null => {
  const [before, after] = [view.coordsAtPos(head, -1), letterAfter(view, head)]
  return before.bottom > after.top + 1 ? null : [before, after]
}

/**
 * Whether the caret is at the end of a line and not at the start of the next. Only the browser knows this,
 * so the caret is moved and put back. "extend" would leave the line selected on Macs.
 */
const isAtLineEnd = (selection: globalThis.Selection): boolean => {
  const { focusNode, focusOffset } = selection
  selection.modify("move", "backward", "lineboundary")
  if (selection.focusNode === focusNode && selection.focusOffset === focusOffset) return false
  selection.modify("move", "forward", "lineboundary")
  return true
}

/**
 * Where the text wraps, its position belongs to two lines, and browsers draw a caret that a script has set
 * on either of them. Moves it to the line that was asked for. The editor must have the focus.
 */
export const chooseSideOfWrap = (view: EditorView, place: CaretRequest): void => {
  const y = heightOf(view, place)
  const places = y === null ? null : placesOfWrap(view, view.state.selection.head)
  const selection = view.dom.ownerDocument.getSelection()
  if (!places || !selection?.isCollapsed || !view.dom.contains(selection.focusNode)) return
  const isEndMeant = y! < places[1].top
  if (isAtLineEnd(selection) === isEndMeant) return
  selection.modify("move", isEndMeant ? "backward" : "forward", "character")
  selection.modify("move", isEndMeant ? "forward" : "backward", "lineboundary")
}

/** The box of the caret, or of a selection's moving end. The page must have the same selection. */
export const shownCaret = (view: EditorView, { anchor, head }: Selection): Edges => {
  const shown = view.dom.ownerDocument.getSelection()
  if (!shown || !view.dom.contains(shown.focusNode)) return view.coordsAtPos(head)
  const places = placesOfWrap(view, head)
  if (!places) return view.coordsAtPos(head)
  const isAtEnd = shown.isCollapsed ? isAtLineEnd(shown) : head > anchor
  return places[isAtEnd ? 0 : 1]
}

/** The distance from the left that Up and Down keep, and the caret that they have led there. */
let column: { readonly x: number; readonly caret: EditorState } | null = null

/** Where Up and Down enter the next line. A shorter line on the way doesn't change that. */
export const columnOf = (view: EditorView, { doc, selection }: EditorState): number =>
  column?.caret.doc === doc && column.caret.selection.eq(selection)
    ? column.x
    : shownCaret(view, selection).left

const isOnEmptyLine = ({ doc, selection }: EditorState): boolean => {
  const text = plainText(doc)
  const at = selection.head - textStart
  return [undefined, "\n"].includes(text[at - 1]) && [undefined, "\n"].includes(text[at])
}

/**
 * Must be called when Up or Down has moved the caret within a block. The browser doesn't know the column with
 * which the caret has come from another one.
 */
export const keepColumn = (view: EditorView, x: number): void => {
  const { selection } = view.state
  const { left, top, bottom } = shownCaret(view, selection)
  const place = { x, y: (top + bottom) / 2 }
  const widthOfLetter = 12
  const isBeside = Math.abs(left - x) > widthOfLetter && !isOnEmptyLine(view.state)
  // At the end of a shorter line, the browser still knows the column of its own block.
  if (isBeside && positionAtPoint(view, place.x, place.y) !== selection.head) {
    placeCaret(view, place)
    chooseSideOfWrap(view, place)
  }
  column = { x, caret: view.state }
}

/**
 * The selection after the text was replaced by that of another device. Selected letters stay selected,
 * without new ones: typing would delete those unseen.
 */
export const selectionIn = (doc: Node, { doc: before, selection }: EditorState): TextSelection => {
  const change = textChange(plainText(before), plainText(doc))
  const { from, to, empty, anchor, head } = selection
  const start = offsetAfter(change, from - textStart) + textStart
  const end = empty ? start : Math.max(start, offsetAfter(change, to - textStart, -1) + textStart)
  return anchor > head
    ? TextSelection.create(doc, end, start)
    : TextSelection.create(doc, start, end)
}

/**
 * Sets the caret anew. If a script has put it before a text, Chromium keeps it before everything that is
 * inserted there. ProseMirror doesn't set it again, since its position is the same.
 */
export const renewCaret = ({ dom, composing }: EditorView): void => {
  const shown = dom.ownerDocument.getSelection()
  if (composing || !shown?.isCollapsed || shown.anchorOffset > 0) return
  if (dom.contains(shown.anchorNode)) shown.collapse(shown.anchorNode, 0)
}

/** The editor's state with the selection that the browser shows, which the editor may not know yet. */
export const readDomSelection = (view: EditorView): EditorState => {
  const { state, dom } = view
  const shown = dom.ownerDocument.getSelection()
  if (!shown?.anchorNode || !shown.focusNode) return state
  if (!dom.contains(shown.anchorNode) || !dom.contains(shown.focusNode)) return state
  try {
    const anchor = clampTo(state, view.posAtDOM(shown.anchorNode, shown.anchorOffset))
    const head = clampTo(state, view.posAtDOM(shown.focusNode, shown.focusOffset))
    if (anchor === state.selection.anchor && head === state.selection.head) return state
    return state.apply(state.tr.setSelection(TextSelection.create(state.doc, anchor, head)))
  } catch {
    return state
  }
}

/** Whether the caret stands on the first line of the block, or on its last one. */
export const isCaretOnEdgeLine = (view: EditorView, state: EditorState, up: boolean): boolean => {
  const { head } = state.selection
  const [from, to] = up ? [textStart, head] : [head, textEnd(state.doc)]
  // Code can end with an empty line, which the browser places at the line before.
  if (state.doc.textBetween(from, to).includes("\n")) return false
  const caret = shownCaret(view, state.selection)
  return up
    ? caret.top < view.coordsAtPos(textStart, 1).bottom - 1
    : caret.bottom > view.coordsAtPos(textEnd(state.doc), -1).top + 1
}
