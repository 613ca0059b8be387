/** The text in the find bar, and the side of the window on which it is open. */

import { getFindHost, selectedTextForFind } from "#core/navigation/notes/findHost.ts"
import type { Side } from "#core/navigation/tabs/tabList.ts"
import { outlineStore, setEditing } from "#model/store/outlineStore.ts"
import { type KeptPlace, keepCaret, keepPlace } from "#model/store/places.ts"
import { createStateStore } from "#model/store/stateStore.ts"
import { blockIdOf, paneOfElement } from "#shared/lib/domAttributes.ts"
import { isInText } from "#shared/lib/keyOwner.ts"

export interface FindState {
  readonly open: boolean
  readonly side: Side
  readonly replaceOpen: boolean
  readonly query: string
  readonly replacement: string
  readonly matchCase: boolean
  /** The index of the current match. */
  readonly activeIndex: number
  /** Increases at every request to open the bar, which then takes the focus. */
  readonly focusSeq: number
  readonly focusTarget: "find" | "replace"
  /** Increases at every request to go to another match. */
  readonly stepSeq: number
  readonly stepDir: 1 | -1
  /** The code block with the current match; it is unfolded meanwhile. */
  readonly activeCodeBlockId: string | null
  /** Whether something was typed or stepped since the bar opened, so that one goes on at the match. */
  readonly isAtMatch: boolean
  /** The caret's place when the bar was opened. */
  readonly restoreFocusPlace: KeptPlace | null
  /** The field that had the focus then, such as a title. */
  readonly restoreFocusField: HTMLElement | null
}

export const findStore = createStateStore<FindState>({
  open: false,
  side: "main",
  replaceOpen: false,
  query: "",
  replacement: "",
  matchCase: false,
  activeIndex: 0,
  focusSeq: 0,
  focusTarget: "find",
  stepSeq: 0,
  stepDir: 1,
  activeCodeBlockId: null,
  isAtMatch: false,
  restoreFocusPlace: null,
  restoreFocusField: null,
})

export const stepFind = (stepDir: 1 | -1): void =>
  findStore.setState(({ open, stepSeq }) => (open ? { stepSeq: stepSeq + 1, stepDir } : {}))

type WrittenPlace = Pick<FindState, "restoreFocusPlace" | "restoreFocusField">

/** Where the user was writing. Null while one of the bar's own fields has the focus, or nothing. */
const writtenPlace = (): WrittenPlace | null => {
  const caret = keepCaret()
  if (caret?.editing) return { restoreFocusPlace: caret, restoreFocusField: null }
  const field = document.activeElement
  if (!(field instanceof HTMLElement) || !isInText(field)) return null
  if (field.closest("[data-note-find-bar]")) return null
  const id = blockIdOf(field)
  const pane = paneOfElement(field)
  // The title of a task is only a field while it has the focus. Its line stays.
  const line = id && pane ? keepPlace({ id, pane, caret: "end" }) : null
  return { restoreFocusPlace: line, restoreFocusField: field }
}

/** False if this side shows no note. */
export const openFindBar = (side: Side, replace = false): boolean => {
  if (!getFindHost(side)) return false
  const selected = selectedTextForFind(side)
  const written = writtenPlace()
  if (outlineStore.getState().editing) setEditing(null)
  findStore.setState(before => {
    const wasOpen = before.open && before.side === side
    const query = selected || before.query
    return {
      open: true,
      side,
      replaceOpen: replace || (wasOpen && before.replaceOpen),
      query,
      activeIndex: selected ? 0 : before.activeIndex,
      isAtMatch: wasOpen && before.isAtMatch,
      focusSeq: before.focusSeq + 1,
      focusTarget: replace && wasOpen && !selected && query ? "replace" : "find",
      ...written,
    }
  })
  return true
}
