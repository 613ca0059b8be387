/*
 * Opens the find bar on one side with a single update of the find store, after ending any editing
 * in the outline. Selected text becomes the query and puts the search back to its first hit;
 * without any, the query of last time stays.
 */
import { getFindHost, selectedTextForFind } from "#core/navigation/notes/findHost.ts"
import type { Side } from "#core/navigation/tabs/focusSide.ts"
import { outlineStore, setEditing } from "#model/store/outlineStore.ts"
import { findStore } from "#outline/find/findState.ts"

/** False where the side shows no note to search. */
export const openFindBar = (side: Side, replace = false): boolean => {
  if (!getFindHost(side)) return false
  const selected = selectedTextForFind(side)
  // Read before `setEditing(null)`, as the id of this block is stored below as
  // `restoreFocusBlockId`.
  const { editing } = outlineStore.getState()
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
      restoreFocusBlockId: editing?.id ?? before.restoreFocusBlockId,
    }
  })
  return true
}
