/**
 * Input methods only compose where text can be written, and selected lines are no text. Browsers that know
 * `EditContext` let them compose there all the same while the row has the focus. A letter alone is a command, which
 * is taken back if the word goes on.
 */
import { flushSync } from "react-dom"
import { wordPace } from "#editor/nextWord/letters.ts"
import { isVisible } from "#model/blocks/treeReading.ts"
import { type OutlineState, resolvePane } from "#model/store/outlineState.ts"
import { outlineStore, resumeWriting } from "#model/store/outlineStore.ts"
import { blockIdOf, paneOfElement } from "#shared/lib/domAttributes.ts"
import { afterWord, isComposingIn, setComposing } from "#shared/lib/hiddenField.ts"
import { pressLater } from "#shared/lib/keyLayers.ts"
import { hasCoarsePointerOnly } from "#shared/lib/platform.ts"
import { focusRow, rowElement } from "./rowElements.ts"
import { selectedBlocks } from "./selectedBlocks.ts"
import { canBeTakenBack, takeBack, writeOverSelected } from "./wordsOverLines.ts"

const { getState } = outlineStore

interface EditContext extends EventTarget {
  readonly text: string
  updateText(from: number, to: number, text: string): void
  updateSelection(from: number, to: number): void
  updateControlBounds(bounds: DOMRect): void
  updateSelectionBounds(bounds: DOMRect): void
}

type Row = HTMLElement & { editContext?: EditContext | null }

/** Shows the letters that are being composed, at the head of the row. */
const shown = document.createElement("div")
shown.className = "composed-over-lines"

/** The row in which words can be composed. It stays while an input method is at work, whatever is selected then. */
let host: Row | null = null

const keyOf = (letter: string): KeyboardEventInit => ({
  key: letter,
  code: `Key${letter.toUpperCase()}`,
  bubbles: true,
  cancelable: true,
})

const makeContext = (): EditContext | null => {
  const { EditContext } = globalThis as { EditContext?: new () => EditContext }
  // A phone would show its keyboard over the selected lines.
  if (!EditContext || hasCoarsePointerOnly()) return null
  const context = new EditContext()
  let before: OutlineState = getState()
  /** How many letters have run as commands. */
  let done = 0
  let timer: ReturnType<typeof setTimeout> | undefined

  const runCommands = (time: number) => {
    for (const letter of context.text.slice(done)) {
      const key = keyOf(letter)
      if (!canBeTakenBack(new KeyboardEvent("keydown", key))) return
      pressLater(key, time)
      done++
      shown.remove()
    }
  }
  context.addEventListener("compositionstart", () => {
    if (!host) return
    before = getState()
    done = 0
    setComposing(host, true)
    const box = host.getBoundingClientRect()
    context.updateControlBounds(box)
    context.updateSelectionBounds(box)
    Object.assign(shown.style, { left: `${box.left + 40}px`, top: `${box.top}px` })
  })
  const clear = () => {
    context.updateText(0, context.text.length, "")
    context.updateSelection(0, 0)
  }
  context.addEventListener("textupdate", ({ timeStamp }) => {
    clearTimeout(timer)
    if (!isComposingIn(host)) {
      const { text } = context
      clear()
      // Dictated texts and emojis come at once. A key that is pressed comes here, too, as a single letter.
      if (text.length > 1) writeOverSelected(text)
      return
    }
    // The same letter again is the same command again.
    const mayBeCommand = /^(?:([a-z])\1*)?$/i.test(context.text)
    if (mayBeCommand) timer = setTimeout(runCommands, wordPace, timeStamp)
    else if (done) flushSync(() => takeBack(before))
    if (!mayBeCommand) done = 0
    shown.textContent = context.text
    if (!done) document.body.append(shown)
  })
  context.addEventListener("compositionend", () => {
    const { text } = context
    const row = host
    clearTimeout(timer)
    shown.remove()
    clear()
    if (!row) return
    setComposing(row, false)
    if (text && !done) writeOverSelected(text, before)
    row.dispatchEvent(new Event("compositionend"))
    // A command may have put the caret into a line.
    resumeWriting()
    const { pane, head = "" } = selectedBlocks() ?? {}
    const selected = pane ? rowElement(pane.pane, head) : null
    if (selected === row) return
    row.blur()
    focusRow(selected)
    letComposeIn(selected)
  })
  // With a context, Chromium cuts only the context's own text, and not the lines.
  document.addEventListener(
    "beforecut",
    () => {
      if (host) host.editContext = null
      setTimeout(() => {
        if (host) host.editContext = context
      })
    },
    true,
  )
  return context
}

let context: EditContext | null | undefined

/** Must be called for the selected row that takes the keys, and with null once there is none. */
export const letComposeIn = (row: Element | null): void => {
  if (context === undefined) context = makeContext()
  if (!context || host === row || isComposingIn(host)) return
  if (host) host.editContext = null
  host = row as Row | null
  if (host) host.editContext = context
}

/** Keeps a row in which a word is being composed in the page when its line is deleted. */
const keepInPage = (row: Row): void => {
  const shownIn = resolvePane(getState(), paneOfElement(row) ?? "")
  const id = blockIdOf(row)
  if (shownIn && id && isVisible(shownIn.tree, shownIn.scope, id)) return
  const place = document.createElement("div")
  place.style.cssText = "position: fixed; top: 0; left: 0; opacity: 0"
  document.body.append(place)
  if ("moveBefore" in place)
    (place as { moveBefore: Element["insertBefore"] }).moveBefore(row, null)
  afterWord(row, () => place.remove())
}

/** Must be called when the row is selected no more. */
export const leaveRow = (row: Row): void => {
  if (isComposingIn(row)) {
    keepInPage(row)
    return
  }
  letComposeIn(null)
  row.blur()
}
