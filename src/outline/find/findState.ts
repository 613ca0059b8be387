/** What the find bar looks for, and on which side of the window. */

import { getFindHost, selectedTextForFind } from "#core/navigation/notes/findHost.ts"
import type { Side } from "#core/navigation/tabs/tabList.ts"
import { type KeptPlace, keepPlace } from "#editor/surface/keptPlaces.ts"
import { captureCaret } from "#model/store/outlineHooks.ts"
import { outlineStore, setEditing } from "#model/store/outlineStore.ts"
import { createStateStore } from "#model/store/stateStore.ts"

export interface FindState {
  readonly open: boolean
  readonly side: Side
  readonly replaceOpen: boolean
  readonly query: string
  readonly replacement: string
  readonly matchCase: boolean
  /** The place of the current match among all of them. */
  readonly activeIndex: number
  /** Rises with every request to open: the bar then takes the focus. */
  readonly focusSeq: number
  readonly focusTarget: "find" | "replace"
  /** Rises with every request to go on to another match. */
  readonly stepSeq: number
  readonly stepDir: 1 | -1
  /** The code block with the current match, which is shown whole. */
  readonly activeCodeBlockId: string | null
  /** Where somebody was writing when the bar opened. */
  readonly restoreFocusPlace: KeptPlace | null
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
  restoreFocusPlace: null,
})

export const stepFind = (stepDir: 1 | -1): void =>
  findStore.setState(({ open, stepSeq }) => (open ? { stepSeq: stepSeq + 1, stepDir } : {}))

/** False where the side shows no note to search. */
export const openFindBar = (side: Side, replace = false): boolean => {
  if (!getFindHost(side)) return false
  const selected = selectedTextForFind(side)
  const editing = captureCaret(outlineStore.getState())?.editing
  if (editing) setEditing(null)
  findStore.setState(before => {
    const wasOpen = before.open && before.side === side
    const query = selected || before.query
    return {
      open: true,
      side,
      replaceOpen: replace || (wasOpen && before.replaceOpen),
      query,
      activeIndex: selected ? 0 : before.activeIndex,
      focusSeq: before.focusSeq + 1,
      focusTarget: replace && wasOpen && !selected && query ? "replace" : "find",
      restoreFocusPlace: editing ? keepPlace(editing) : before.restoreFocusPlace,
    }
  })
  return true
}
