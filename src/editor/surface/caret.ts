import type { Node } from "prosemirror-model"
import { type EditorState, TextSelection } from "prosemirror-state"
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

const positionOf = (view: EditorView, place: CaretRequest): number => {
  const last = textEnd(view.state.doc)
  if (place === "start") return textStart
  if (place === "end") return last
  if (typeof place === "number") return textStart + place
  if ("back" in place) return positionOf(view, place.back)
  if ("y" in place) return positionAtPoint(view, place.x, place.y) ?? last
  const edge = place.line === "first" ? textStart : last
  const { top, bottom } = view.coordsAtPos(edge)
  return positionAtPoint(view, place.x, (top + bottom) / 2) ?? edge
}

export const placeCaret = (view: EditorView, place: CaretRequest): void => {
  const { state } = view
  const caret = TextSelection.create(state.doc, clampTo(state, positionOf(view, place)))
  view.dispatch(state.tr.setSelection(caret))
}

/**
 * A position in a text that was changed elsewhere, still between the same letters. What has come in
 * right there stands before it: who wrote at the end of a line goes on at its end.
 */
export const followText = (position: number, before: Node, after: Node): number => {
  // A paragraph that became code differs as a whole, but most of its text is still there.
  const [old, now] = [before.firstChild!.content, after.firstChild!.content]
  const start = old.findDiffStart(now, textStart)
  const end = old.findDiffEnd(now, textStart + old.size, textStart + now.size)
  if (start === null || !end || position < start) return position
  // Of letters that repeat, both searches may claim the same ones.
  const shared = Math.max(0, start - Math.min(end.a, end.b))
  if (position >= end.a + shared) return position + end.b - end.a
  return Math.min(position, end.b + shared)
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

/**
 * Where nothing is left of what an input method wrote behind a link to an object, Chromium puts the
 * caret into the link, which takes no text.
 */
export const leaveLink = ({ dom }: EditorView): void => {
  const shown = dom.ownerDocument.getSelection()
  const link = shown?.anchorNode?.parentElement?.closest('[contenteditable="false"]')
  if (!shown?.isCollapsed || !link || !dom.contains(link)) return
  const behind = dom.ownerDocument.createRange()
  behind.setStartAfter(link)
  shown.collapse(behind.startContainer, behind.startOffset)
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

type Edges = Pick<DOMRect, "top" | "bottom">

/** Where a line wraps, one position has two places, and only the page knows which one is shown. */
const shownCaret = (view: EditorView): Edges | null => {
  const selection = view.dom.ownerDocument.getSelection()
  if (!selection?.focusNode || !view.dom.contains(selection.focusNode)) return null
  const range = view.dom.ownerDocument.createRange()
  range.setStart(selection.focusNode, selection.focusOffset)
  const rects = range.getClientRects()
  return rects.length === 1 && rects[0]!.height > 0 ? rects[0]! : null
}

/** Whether the caret stands on the first line of the block, or on its last one. */
export const isCaretOnEdgeLine = (view: EditorView, state: EditorState, up: boolean): boolean => {
  const { head } = state.selection
  const [from, to] = up ? [textStart, head] : [head, textEnd(state.doc)]
  // Code may end with an empty line, whose place the page gives as that of the line before.
  if (state.doc.textBetween(from, to).includes("\n")) return false
  const caret = shownCaret(view) ?? view.coordsAtPos(head)
  return up
    ? caret.top < view.coordsAtPos(textStart, 1).bottom - 1
    : caret.bottom > view.coordsAtPos(textEnd(state.doc), -1).top + 1
}
