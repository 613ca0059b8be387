import type { MouseEvent } from "react"
import { flushSync } from "react-dom"
import { isUncachedWhileOffline, offlineStore } from "#data/bodies/offlineBodies.ts"
import { rereadMarks } from "#data/notes/bodyMarks.ts"
import { isUntouchedPlaceholder } from "#data/objects/seedBody.ts"
import { lastEmptyTailBlock } from "#model/blocks/blockSpecs.ts"
import { resolvePane } from "#model/store/outlineState.ts"
import { dispatch, dispatchAndFocus, outlineStore, setEditing } from "#model/store/outlineStore.ts"
import { isPlainPress } from "./startEditing.ts"

/** What is still on its way from the server would push aside the first text of a note. */
const isOnItsWay = (objectId: string): boolean => {
  if (!rereadMarks.getState().ids.has(objectId) || !isUntouchedPlaceholder(objectId)) return false
  const state = offlineStore.getState()
  return !state.offline || isUncachedWhileOffline(state, objectId)
}

/** Goes on writing at the end, in an empty block if there is one. */
const writeAtEnd = (pane: string): void => {
  const shown = resolvePane(outlineStore.getState(), pane)
  if (!shown || isOnItsWay(shown.objectId)) return
  const { tree, scope } = shown
  const last = lastEmptyTailBlock(tree, scope)
  flushSync(() => {
    if (!last) return dispatchAndFocus({ type: "appendBlock" }, null, pane)
    // One can zoom into a folded block, and then the caret would be out of sight.
    if (scope && tree.blocks.get(scope)?.collapsed) {
      dispatch({ type: "toggleCollapse", id: scope }, undefined, pane)
    }
    setEditing({ id: last, caret: "end", pane })
  })
}

/** The free space under an outline. It lies over what follows and takes up no room. */
export const OutlineTail = ({ pane }: { readonly pane: string }) => {
  const onMouseDown = (event: MouseEvent) => {
    if (!isPlainPress(event)) return
    event.preventDefault()
    writeAtEnd(pane)
  }
  return (
    <div
      aria-hidden
      data-outline-tail=""
      className="-mb-10 h-10 cursor-text"
      onMouseDown={onMouseDown}
    />
  )
}
