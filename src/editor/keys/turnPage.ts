/** PageUp and PageDown in the text. */
import { holdsCaret } from "#model/ops/blockContent.ts"
import { type EditingState, notePane, resolvePane } from "#model/store/outlineState.ts"
import { outlineStore, setEditing } from "#model/store/outlineStore.ts"
import { clamp } from "#shared/lib/clamp.ts"
import {
  attributeSelector,
  blockIdOf,
  pageScrollers,
  paneOfElement,
} from "#shared/lib/domAttributes.ts"
import { isMacPlatform } from "#shared/lib/platform.ts"
import { columnOf, shownCaret } from "../surface/caret.ts"
import type { KeyPress } from "./keyPress.ts"

interface Line {
  readonly id: string
  readonly pane: string
  /** How far the line is from the wanted height. */
  readonly distance: number
}

/** The line of the note that is nearest to a height, also in its parts and tabs. */
const lineAt = (page: Element, base: string, y: number): Line | null => {
  const state = outlineStore.getState()
  let nearest: Line | null = null
  for (const text of page.querySelectorAll(attributeSelector("blockText"))) {
    const { top, bottom } = text.getBoundingClientRect()
    const distance = Math.max(top - y, y - bottom, 0)
    if (nearest && nearest.distance <= distance) continue
    const [id, pane] = [blockIdOf(text), paneOfElement(text)]
    const isInNote = id && pane && notePane(pane) === base
    const block = isInNote && resolvePane(state, pane)?.tree.blocks.get(id)
    if (block && holdsCaret(block)) nearest = { id, pane, distance }
  }
  return nearest
}

/** Half of a line, and the space below it. */
const halfLine = 14

/** Where the last key wanted the caret. No line may stand there exactly, and the caret must not drift away. */
let wanted: {
  readonly editing: EditingState | null
  readonly x: number
  readonly y: number
} | null = null

const placeOfCaret = ({ view, state }: KeyPress): { readonly x: number; readonly y: number } => {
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
  const page = press.view.dom.closest(pageScrollers)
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
  const line = lineAt(page, notePane(press.pane.pane), y)
  if (!line) return
  setEditing({ id: line.id, pane: line.pane, caret: { x, y } })
  wanted = { editing: outlineStore.getState().editing, x, y }
}
