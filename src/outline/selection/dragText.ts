/** Selected text that is dragged from the edited line into another line of the note. */
import { flushSync } from "react-dom"
import { readingModePref } from "#data/prefs/editorPrefs.ts"
import { currentPref } from "#data/prefs/preference.ts"
import { textStart } from "#editor/surface/editorText.ts"
import { activeEditor } from "#editor/surface/sharedEditor.ts"
import { holdsCaret } from "#model/ops/blockContent.ts"
import { resolvePane } from "#model/store/outlineState.ts"
import { dispatch, outlineStore, setEditing } from "#model/store/outlineStore.ts"
import {
  attributeSelector,
  blockIdOf,
  elementOf,
  paneOfElement,
} from "#shared/lib/domAttributes.ts"

/** Whether the press is on the selected text of the edited line. */
export const isOnSelectedText = ({ target, clientX: left, clientY: top }: MouseEvent): boolean => {
  const view = activeEditor?.view
  // The target can be a node outside the editor, and coordinates mean nothing to the view there,
  // so those presses end here.
  if (!view || !(target instanceof Node) || !view.dom.contains(target)) return false
  const { from, to, empty } = view.state.selection
  // An empty selection is never looked up, and a point without a position gives undefined, so both
  // answer false. Both ends count: with a selection from 5 to 9, positions 5 and 9 are on it.
  const at = empty ? undefined : view.posAtCoords({ left, top })?.pos
  return at !== undefined && at >= from && at <= to
}

interface Target {
  readonly id: string
  readonly pane: string
  readonly text: Element
}

/** The other line under the pointer, if the dragged text can go there. */
const lineUnder = (event: DragEvent): Target | null => {
  const state = outlineStore.getState()
  const { editing } = state
  const text = elementOf(event.target)?.closest(attributeSelector("blockText"))
  const id = blockIdOf(text)
  const pane = paneOfElement(text)
  // The view has `dragging` set only during a drag that began in the editor, so dragged files
  // don't get past this. Text from a table cell isn't moved either.
  if (!activeEditor?.view.dragging || !editing || editing.cell || !text || !id || !pane) return null
  const from = resolvePane(state, editing.pane)
  const to = resolvePane(state, pane)
  // The panes may differ but must show the same tree. If neither resolves, the comparison holds,
  // yet the line is undefined and the result null.
  const line = from?.tree === to?.tree && to?.tree.blocks.get(id)
  const isOther = line && id !== editing.id && holdsCaret(line)
  return isOther && !currentPref(readingModePref) ? { id, pane, text } : null
}

const caret = document.createElement("div")
caret.dataset.textDrop = ""
// Without pointer-events-none the caret itself could become the target of the next dragover, and
// no line would be found under it.
caret.className = "pointer-events-none fixed z-61 w-0.5 bg-indicator"

/** Shows where the text would go. */
const showCaret = ({ text }: Target, { clientX, clientY }: DragEvent): void => {
  const place = document.caretPositionFromPoint?.(clientX, clientY)
  // Where the browser can't name a caret position, the mark stands at the left edge of the whole
  // text, as high as that text.
  const { left, top, height } = place?.getClientRect() ?? text.getBoundingClientRect()
  Object.assign(caret.style, { left: `${left - 1}px`, top: `${top}px`, height: `${height}px` })
  if (!caret.isConnected) document.body.append(caret)
}

const onOver = (event: DragEvent): void => {
  const target = lineUnder(event)
  if (!target) {
    caret.remove()
    return
  }
  // The browser only fires drop on a place whose dragover was cancelled.
  event.preventDefault()
  showCaret(target, event)
}

const onDrop = (event: DragEvent): void => {
  caret.remove()
  const target = lineUnder(event)
  const { editing } = outlineStore.getState()
  if (!target || !editing) return
  event.preventDefault()
  // This must be read before setEditing, which leads the shared editor to the target line and
  // replaces its selection.
  const { from, to } = activeEditor!.view.state.selection
  const { clientX: x, clientY: y } = event
  const { id: targetId, pane } = target
  const copies = event.ctrlKey || event.altKey
  // The editor knows which letters the pointer is between.
  flushSync(() => setEditing({ id: targetId, pane, caret: { x, y } }))
  // The selection is now the caret in the target line. Subtracting textStart turns editor
  // positions into offsets within the text.
  const at = activeEditor!.view.state.selection.from - textStart
  const moved = { id: editing.id, from: from - textStart, to: to - textStart }
  // The caret stays behind the text.
  flushSync(() => dispatch({ type: "moveText", ...moved, targetId, at, copies }, undefined, pane))
}

export const installTextDrag = (): (() => void) => {
  const listening = new AbortController()
  const { signal } = listening
  document.addEventListener("dragover", onOver, { signal })
  document.addEventListener("drop", onDrop, { signal })
  // A cancelled drag ends without a drop, so the caret is also removed here.
  document.addEventListener("dragend", () => caret.remove(), { signal })
  return () => listening.abort()
}
