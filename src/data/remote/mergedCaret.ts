/**
 * A note can be merged into another while the caret rests in it. The lines go on in the other note, and
 * so does the caret: without one, what is typed next would run as commands.
 */

import { captureCaret } from "#model/store/outlineHooks.ts"
import type { EditingState, OutlineState } from "#model/store/outlineState.ts"
import { findBlock } from "#model/store/outlineState.ts"
import { outlineStore, setEditing } from "#model/store/outlineStore.ts"

/** Whoever hasn't seen the lines again by then has gone elsewhere. */
const waitMs = 10_000

const isMergedAway = ({ objects, redirects }: OutlineState, objectId: string): boolean =>
  !objects.has(objectId) && redirects.has(objectId)

let lost: { readonly editing: EditingState; readonly until: number } | null = null

const follow = (): void => {
  const state = outlineStore.getState()
  if (!lost) return
  const { editing, until } = lost
  if (state.editing || state.selection || Date.now() > until) {
    lost = null
    return
  }
  const place = findBlock(state.trees, editing.id)
  if (!place || state.panes.get(editing.pane)?.objectId !== place.objectId) return
  if (isMergedAway(state, place.objectId)) return
  lost = null
  setEditing(editing)
}

export const keepCaretOfMergedNotes = (): void => {
  outlineStore.subscribe((state, previous) => {
    if (previous.editing && !state.editing && !state.selection) {
      const place = findBlock(previous.trees, previous.editing.id)
      const caret = captureCaret(previous)?.editing
      if (place && caret && isMergedAway(state, place.objectId)) {
        lost = { editing: caret, until: Date.now() + waitMs }
      }
    }
    if (lost) queueMicrotask(follow)
  })
}
