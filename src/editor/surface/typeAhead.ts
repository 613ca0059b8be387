/**
 * A click may begin a text that has yet to be made. Until its caret stands, a field out of sight has
 * the focus: what is typed is text from the first key on, and a phone shows its keyboard at once.
 */
import type { EditorView } from "prosemirror-view"
import { onOutsidePress } from "#shared/lib/overlays.ts"
import { pressKey } from "./pressKey.ts"

let field: HTMLTextAreaElement | null = null
let isComposing = false

const drop = (): void => {
  const dropped = field
  field = null
  dropped?.remove()
}

let leave: (() => void) | null = null
/** The text to come stands on the page that is being opened. */
let isForNextPage = false

/**
 * To be called in the event itself. Answers how to leave, for when no caret will come. What was typed
 * by then, or when the user goes elsewhere, is for `keepText`, which has no time left once the page is left.
 */
export const expectCaret = (
  beside: Element,
  keepText: (text: string, isPageLeft: boolean) => Promise<void>,
  label: string | null = beside.textContent,
): (() => void) => {
  leave?.()
  const { left, top, width, height } = beside.getBoundingClientRect()
  const made = document.createElement("textarea")
  made.ariaLabel = label
  // Browsers of phones zoom in on smaller letters.
  made.style.cssText = `position: fixed; left: ${left}px; top: ${top}px; opacity: 0; font-size: 16px`
  // Lies over a pressed button, so that the second press of a double click doesn't take the focus.
  if (beside.matches("button")) {
    made.style.width = `${width}px`
    made.style.height = `${height}px`
  }
  made.addEventListener("keydown", event => {
    if (event.key !== "Tab") return
    event.preventDefault()
    made.setRangeText("\t", made.selectionStart, made.selectionEnd, "end")
  })
  isComposing = false
  made.addEventListener("compositionstart", () => {
    isComposing = true
  })
  made.addEventListener("compositionend", () => {
    isComposing = false
  })
  const leaveFor = (isPageLeft: boolean) => {
    removeEventListener("pagehide", leavePage)
    if (field !== made) return
    drop()
    if (made.value) keepText(made.value, isPageLeft).catch(error => console.error(error))
  }
  const leavePage = () => leaveFor(true)
  const leaveMade = () => leaveFor(false)
  leave = leaveMade
  isForNextPage = false
  // Another text that is pressed takes the caret, but not what was typed for this one.
  const endPresses = onOutsidePress(
    () => {
      endPresses()
      leaveMade()
    },
    { ref: { current: made } },
  )
  // Whoever comes back to the window goes on in it.
  made.addEventListener("blur", () => document.hasFocus() && leaveMade())
  addEventListener("pagehide", leavePage)
  document.body.append(made)
  field = made
  made.focus({ preventScroll: true })
  return leaveMade
}

export const isCaretExpected = (): boolean => field !== null

/** Resolves when something is typed for the expected caret. */
export const typedAhead = (): Promise<unknown> =>
  new Promise(resolve => field?.addEventListener("input", resolve, { once: true }))

/** For a block without text: the next keys are not for the expected one. */
export const leaveExpectedCaret = (): void => leave?.()

/** `leaveCaret`, from `expectCaret`, tells which caret it is; another may be expected by now. */
export const takeCaretAlong = (leaveCaret: () => void): void => {
  isForNextPage = leave === leaveCaret
}

/**
 * For a page that is left. The field of a caret that goes along keeps the focus: a phone would put its
 * keyboard away, and Safari's shows itself again only when it is asked for by a press.
 */
export const leaveCaretOfPage = (): void => {
  if (!isForNextPage) leave?.()
}

const keys: Readonly<Record<string, string>> = { "\n": "Enter", "\t": "Tab" }

/** As if every character came from its key, with all that keys do. */
const typeText = (view: EditorView, text: string): void => {
  for (const character of text) {
    if (pressKey(view, keys[character] ?? character)) continue
    const { from, to } = view.state.selection
    const insert = () => view.state.tr.insertText(character, from, to).scrollIntoView()
    if (!view.someProp("handleTextInput", handle => handle(view, from, to, character, insert))) {
      view.dispatch(insert())
    }
  }
}

/** Focuses the editor, once an input method has finished in the field, and types what stands there. */
export const focusWithKeys = (view: EditorView, focus: () => void): void => {
  const taken = field
  if (!taken) {
    focus()
    return
  }
  const takeOver = () => {
    if (field !== taken) return
    // The next word may have begun since the last one ended.
    if (isComposing) {
      taken.addEventListener("compositionend", () => setTimeout(takeOver, 0), { once: true })
      return
    }
    const { value } = taken
    field = null
    focus()
    taken.remove()
    // Blocks are drawn right now, and keys may draw others.
    if (value) queueMicrotask(() => typeText(view, value))
  }
  takeOver()
}
