import type { MouseEvent } from "react"
import { flushSync } from "react-dom"
import { rereadMarks } from "#data/notes/bodyMarks.ts"
import { childrenOf } from "#model/blocks/treeReading.ts"
import { isContentEmpty } from "#model/content/contentText.ts"
import { resolvePane } from "#model/store/outlineState.ts"
import { dispatchAndFocus, outlineStore, setEditing } from "#model/store/outlineStore.ts"
import { isPlainPress } from "./startEditing.ts"

/** Goes on writing at the end, in an empty block if there is one. */
const writeAtEnd = (pane: string): void => {
  const shown = resolvePane(outlineStore.getState(), pane)
  // What is still on its way from the server would push the new text aside.
  if (!shown || rereadMarks.getState().ids.has(shown.objectId)) return
  const { tree, scope } = shown
  const last = tree.blocks.get(childrenOf(tree, scope).at(-1) ?? "")
  const isFree =
    last && !last.kind && isContentEmpty(last.content) && !childrenOf(tree, last.id).length
  flushSync(() => {
    if (isFree) setEditing({ id: last.id, caret: "end", pane })
    else dispatchAndFocus({ type: "appendBlock" }, null, pane)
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
