import type { Node } from "prosemirror-model"
import {
  type EditorState,
  type Selection,
  TextSelection,
  type Transaction,
} from "prosemirror-state"
import type { EditorView } from "prosemirror-view"
import type { CaretRequest } from "#model/store/outlineState.ts"
import { clamp } from "#shared/lib/clamp.ts"
import { textEnd, textStart } from "./editorText.ts"

const clampTo = (state: EditorState, position: number): number =>
  clamp(position, textStart, textEnd(state.doc))

/** Beside the text it is the nearest place in it. */
export const positionAtPoint = (view: EditorView, x: number, y: number): number | undefined => {
  const { left, right, top, bottom } = view.dom.getBoundingClientRect()
  const nearest = {
    left: clamp(x, left, right - 1),
    top: clamp(y, top, bottom - 1),
  }
  return view.posAtCoords(nearest)?.pos
}

/** Null for a place that is named by the text. */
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
  const edge = "line" in place && place.line === "first" ? textStart : last
  return positionAtPoint(view, place.x, heightOf(view, place)!) ?? edge
}

export const placeCaret = (view: EditorView, place: CaretRequest): void => {
  const { state } = view
  const caret = TextSelection.create(state.doc, clampTo(state, positionOf(view, place)))
  view.dispatch(state.tr.setSelection(caret))
}

type Edges = Pick<DOMRect, "left" | "top" | "bottom">

/** In Safari the letter that begins a line has an empty box at the end of the line before as well. */
const letterAfter = (view: EditorView, head: number): Edges => {
  const { node, offset } = view.domAtPos(head, 1)
  if (!(node instanceof Text) || offset === node.length) return view.coordsAtPos(head, 1)
  const letter = node.ownerDocument.createRange()
  letter.setStart(node, offset)
  letter.setEnd(node, offset + 1)
  return [...letter.getClientRects()].at(-1) ?? view.coordsAtPos(head, 1)
}

/** Where a line wraps, one position has two places: the end of that line and the start of the next. */
const placesOfWrap = (
  view: EditorView,
  head: number,
): readonly [end: Edges, start: Edges] | null => {
  const [before, after] = [view.coordsAtPos(head, -1), letterAfter(view, head)]
  return before.bottom > after.top + 1 ? null : [before, after]
}

/**
 * The browser alone knows it of a caret, and tells by what it does. The caret is where it was afterwards;
 * "extend" would leave its line selected on a Mac.
 */
const isAtLineEnd = (selection: globalThis.Selection): boolean => {
  const { focusNode, focusOffset } = selection
  selection.modify("move", "backward", "lineboundary")
  if (selection.focusNode === focusNode && selection.focusOffset === focusOffset) return false
  selection.modify("move", "forward", "lineboundary")
  return true
}

/**
 * Once the editor has the focus: where a line wraps, browsers show a caret that a script has set now on
 * one line and now on the other. A step away and back takes it to the line that was meant.
 */
export const keepToLine = (view: EditorView, place: CaretRequest): void => {
  const y = heightOf(view, place)
  const places = y === null ? null : placesOfWrap(view, view.state.selection.head)
  const selection = view.dom.ownerDocument.getSelection()
  if (!places || !selection?.isCollapsed || !view.dom.contains(selection.focusNode)) return
  const isEndMeant = y! < places[1].top
  if (isAtLineEnd(selection) === isEndMeant) return
  selection.modify("move", isEndMeant ? "backward" : "forward", "character")
  selection.modify("move", isEndMeant ? "forward" : "backward", "lineboundary")
}

/** Where the caret is drawn, or the end of the selected text that moves. The page knows the same selection. */
export const shownCaret = (view: EditorView, { anchor, head }: Selection): Edges => {
  const shown = view.dom.ownerDocument.getSelection()
  if (!shown || !view.dom.contains(shown.focusNode)) return view.coordsAtPos(head)
  const places = placesOfWrap(view, head)
  if (!places) return view.coordsAtPos(head)
  const isAtEnd = shown.isCollapsed ? isAtLineEnd(shown) : head > anchor
  return places[isAtEnd ? 0 : 1]
}

/**
 * The smallest change that makes the text another one, so that every position in it moves along. What has
 * come in right at the caret stands before it: who wrote at the end of a line goes on at its end. Selected
 * letters stay the same ones: typed over, they would take along what nobody here has seen come in.
 */
export const changeTo = ({ tr, selection }: EditorState, doc: Node): Transaction => {
  const { type, attrs } = doc.firstChild!
  if (!tr.doc.firstChild!.hasMarkup(type, attrs))
    tr.setBlockType(0, tr.doc.content.size, type, attrs)
  const start = tr.doc.content.findDiffStart(doc.content)
  if (start !== null) {
    const end = tr.doc.content.findDiffEnd(doc.content)!
    // Of letters that repeat, both searches may claim the same ones.
    const shared = Math.max(0, start - Math.min(end.a, end.b))
    tr.replace(start, end.a + shared, doc.slice(start, end.b + shared))
  }
  const { mapping } = tr
  const from = mapping.map(selection.from)
  const to = Math.max(from, selection.empty ? from : mapping.map(selection.to, -1))
  const [anchor, head] = selection.anchor > selection.head ? [to, from] : [from, to]
  return tr.setSelection(TextSelection.create(tr.doc, anchor, head))
}

/**
 * Where a script has set the caret before a text, Chromium keeps it before all that comes in there
 * until it is set again. The view doesn't, as the page names the same place as before.
 */
export const renewCaret = ({ dom, composing }: EditorView): void => {
  const shown = dom.ownerDocument.getSelection()
  if (composing || !shown?.isCollapsed || shown.anchorOffset > 0) return
  if (dom.contains(shown.anchorNode)) shown.collapse(shown.anchorNode, 0)
}

/** The view's state with the selection that the page shows, which the view may not know of yet. */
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
  // Code may end with an empty line, whose place the page gives as that of the line before.
  if (state.doc.textBetween(from, to).includes("\n")) return false
  const caret = shownCaret(view, state.selection)
  return up
    ? caret.top < view.coordsAtPos(textStart, 1).bottom - 1
    : caret.bottom > view.coordsAtPos(textEnd(state.doc), -1).top + 1
}
