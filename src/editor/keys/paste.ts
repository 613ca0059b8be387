/**
 * Handles pastes into the text. The code that reads other applications' formats is large. It is loaded
 * once the first note is on the screen, or when editing begins. Earlier pastes wait for it.
 */
import { TextSelection } from "prosemirror-state"
import type { EditorView } from "prosemirror-view"
import { registerPreload } from "#core/navigation/dialogs/lazyComponents.tsx"
import { importFiles, mediaTarget } from "#data/assets/importFiles.ts"
import { loadBareAddresses } from "#exchange/markdown/bareAddresses.ts"
import { type ResolvedPane, resolvePane } from "#model/store/outlineState.ts"
import { outlineStore } from "#model/store/outlineStore.ts"
import { type KeptPlace, keepPlace, type TextPlace } from "#model/store/places.ts"
import { onceState } from "#model/store/stateStore.ts"
import { copyOfClipboard } from "#shared/lib/copyOfClipboard.ts"
import { clipboardHasFiles } from "../content/clipboardFiles.ts"
import { readDomSelection } from "../surface/caret.ts"
import { wordEnded } from "../surface/composition.ts"
import { holdsCode, textEnd, textStart } from "../surface/editorText.ts"
import { writeElsewhere } from "../surface/writeElsewhere.ts"
import { dispatchPaste, plainTextOf, replaceByText } from "./pastedText.ts"

/** Returns false if the editor has to handle the paste. */
type Paste = (id: string, view: EditorView, clipboard: DataTransfer | null) => boolean

let pasteIntoBlock: Paste | null = null

export const loadPaste = async (): Promise<void> => {
  const [module] = await Promise.all([import("./pasteIntoBlock.ts"), loadBareAddresses()])
  pasteIntoBlock = module.pasteIntoBlock
}

export const loadPasteForEditing = (): void => {
  registerPreload(loadPaste)
  onceState(
    outlineStore,
    ({ editing }) => editing !== null,
    // If this fails, the first paste tries again.
    () => void loadPaste().catch(() => {}),
  )
}

const moveCaret = (view: EditorView, to: number): void => {
  const { doc, tr } = view.state
  view.dispatch(tr.setSelection(TextSelection.create(doc, Math.min(to, textEnd(doc)))))
}

const pasteNow = (id: string, view: EditorView, clipboard: DataTransfer): Promise<void> | void => {
  if (pasteIntoBlock?.(id, view, clipboard)) return
  // The code couldn't be loaded, as without a network. Files and plain text can be pasted without it.
  const target = clipboardHasFiles(clipboard) ? mediaTarget(id) : null
  if (target) return importFiles(clipboard.files, target)
  dispatchPaste(view, replaceByText(readDomSelection(view), plainTextOf(clipboard)))
}

/** A paste that waits for the code, and the place of the caret at that time. */
interface Waiting {
  readonly clipboard: DataTransfer
  readonly caret: KeptPlace<TextPlace>
  readonly note: ResolvedPane
}

let waiting: readonly Waiting[] = []

const caretIn = (view: EditorView): TextPlace | null => {
  const { editing } = outlineStore.getState()
  return editing && { ...editing, caret: readDomSelection(view).selection.from - textStart }
}

const isSameText = (a: TextPlace, b: TextPlace | null): boolean =>
  a.id === b?.id && String(a.cell) === String(b.cell)

const pasteWaiting = (view: EditorView): void => {
  let last: { readonly place: TextPlace; readonly end: TextPlace | null } | null = null
  for (const { clipboard, caret: kept, note } of waiting) {
    const place = kept.editing
    const isBehindLast = last && isSameText(place, last.place) && place.caret === last.place.caret
    // The second of two pastes at one place goes behind the text of the first.
    const target = (isBehindLast && last?.end) || place
    let end: TextPlace | null = null
    const write = () => {
      void pasteNow(target.id, view, clipboard)
      end = caretIn(view)
    }
    const caret = caretIn(view)
    const typed = caret && isSameText(target, caret) ? caret.caret - target.caret : null
    if (typed === null) writeElsewhere(target, note, write)
    else {
      // Text that was typed meanwhile stands behind the paste, with the caret at its end.
      if (typed) moveCaret(view, target.caret + textStart)
      write()
      if (typed > 0) moveCaret(view, view.state.selection.to + typed)
    }
    last = { place, end }
  }
  waiting = []
}

const pasteOnceLoaded = async (view: EditorView, clipboard: DataTransfer): Promise<void> => {
  const place = caretIn(view)
  const note = place && resolvePane(outlineStore.getState(), place.pane)
  if (!note) return
  waiting = [...waiting, { clipboard, caret: keepPlace(place), note }]
  if (waiting.length > 1) return
  await loadPaste().catch(error => console.error("[paste]", error))
  await wordEnded(view)
  pasteWaiting(view)
}

export const paste: Paste = (id, view, clipboard) => {
  if (pasteIntoBlock) return pasteIntoBlock(id, view, clipboard)
  if (clipboard) void pasteOnceLoaded(view, copyOfClipboard(clipboard))
  return true
}

/**
 * Pastes text with several lines that the browser reports as typed. Dictation, password managers and
 * phones' keyboards do that.
 */
export const handleMultilineInput = (id: string, view: EditorView, event: InputEvent): boolean => {
  const { data, inputType, isComposing } = event
  if (inputType !== "insertText" || isComposing || view.composing) return false
  if (!data?.trim() || !/[\n\r\u2028\u2029]/.test(data)) return false
  event.preventDefault()
  const clipboard = new DataTransfer()
  clipboard.setData("text/plain", holdsCode(view.state) ? data : data.trim())
  return paste(id, view, clipboard)
}
