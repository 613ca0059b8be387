/** PageUp and PageDown in the text. */
import { kindHolds } from "#model/blocks/blockKinds.ts"
import { holdsCaret } from "#model/ops/blockContent.ts"
import { type EditingState, notePane, resolvePane } from "#model/store/outlineState.ts"
import { outlineStore, setEditing } from "#model/store/outlineStore.ts"
import { clamp } from "#shared/lib/clamp.ts"
import {
  attributeSelector,
  blockIdOf,
  cellOf,
  pageScrollers,
  paneOfElement,
} from "#shared/lib/domAttributes.ts"
import { isMacPlatform } from "#shared/lib/platform.ts"
import { scrollParentOf } from "#shared/lib/scrollParent.ts"
import { columnOf, shownCaret } from "../surface/caret.ts"
import type { KeyPress } from "./keyPress.ts"

interface Point {
  readonly x: number
  readonly y: number
}

/** How far a place is from a stretch. */
const distanceTo = (start: number, end: number, place: number): number =>
  Math.max(start - place, place - end, 0)

const texts = `${attributeSelector("blockText")}, [data-cell]`

/**
 * The text of the note that is nearest to a point, also in its tables, parts and tabs. Null if the page shows
 * only other things.
 */
const textAt = (page: Element, base: string, { x, y }: Point): EditingState | null => {
  const state = outlineStore.getState()
  const shown = page.getBoundingClientRect()
  let nearest: EditingState | null = null
  let least = Number.POSITIVE_INFINITY
  for (const text of page.querySelectorAll(texts)) {
    const { left, right, top, bottom } = text.getBoundingClientRect()
    // Only the cells of a row stand beside each other.
    const distance = distanceTo(top, bottom, y) * 1e4 + distanceTo(left, right, x)
    if (distance >= least || bottom < shown.top || top > shown.bottom) continue
    const [id, pane] = [blockIdOf(text), paneOfElement(text)]
    const isInNote = id && pane && notePane(pane) === base
    const block = isInNote && resolvePane(state, pane)?.tree.blocks.get(id)
    const cell = cellOf(text)
    if (!block || !(cell ? kindHolds(block.kind, "cells") : holdsCaret(block))) continue
    nearest = { id, pane, caret: { x, y }, ...(cell && { cell }) }
    least = distance
  }
  return nearest
}

/** Half of a line, and the space below it. */
const halfLine = 14

/** Where the last key wanted the caret. No line may stand there exactly, and the caret must not drift away. */
let wanted: (Point & { readonly editing: EditingState | null }) | null = null

const placeOfCaret = ({ view, state }: KeyPress): Point => {
  const { top, bottom } = shownCaret(view, state.selection)
  const y = (top + bottom) / 2
  const isThere = wanted !== null && Math.abs(wanted.y - y) <= halfLine
  if (isThere && wanted!.editing === outlineStore.getState().editing) return wanted!
  return { x: columnOf(view, state), y }
}

/**
 * Scrolls by a page, of which some lines stay in sight. The caret goes along, into the line that stands where it
 * was, since the next letter would lead back otherwise. On Macs it stays, as in all texts there.
 */
export const turnPage = (press: KeyPress): void => {
  const { dom } = press.view
  // The preview of a note scrolls by itself.
  const page = dom.closest(pageScrollers) ?? scrollParentOf(dom)
  if (!page) return
  const caret = placeOfCaret(press)
  const { scrollTop } = page
  const distance = (press.key === "PageUp" ? -0.875 : 0.875) * page.clientHeight
  page.scrollBy(0, distance)
  if (isMacPlatform()) return
  const { top, bottom } = page.getBoundingClientRect()
  // At the end of the page, the caret goes the rest of the way by itself.
  const rest = distance - (page.scrollTop - scrollTop)
  const { x } = caret
  const y = clamp(caret.y, top + halfLine, bottom - halfLine) + rest
  const text = textAt(page, notePane(press.pane.pane), { x, y })
  if (!text) return
  setEditing(text)
  wanted = { editing: outlineStore.getState().editing, x, y }
}
