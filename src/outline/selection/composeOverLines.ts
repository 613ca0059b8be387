import { wordPace } from "#editor/nextWord/letters.ts"
import { hasCoarsePointerOnly } from "#shared/lib/platform.ts"
import { writeOverSelected } from "./wordsOverLines.ts"

interface EditContext extends EventTarget {
  readonly text: string
  updateText(from: number, to: number, text: string): void
  updateControlBounds(bounds: DOMRect): void
  updateSelectionBounds(bounds: DOMRect): void
}

type Row = HTMLElement & { editContext?: EditContext | null }

const makeContext = (): EditContext | null => {
  const { EditContext } = globalThis as { EditContext?: new () => EditContext }
  // A phone would show its keyboard over the selected lines.
  return EditContext && !hasCoarsePointerOnly() ? new EditContext() : null
}

/** Shows the letters that are being composed, at the head of the row. */
const shown = document.createElement("div")
shown.className = "composed-over-lines"

/**
 * Input methods only compose where text can be written, and selected lines are no text. Browsers that know
 * `EditContext` let them compose there all the same while the row has the focus. A letter by itself stays a
 * command. Returns the function that ends this.
 */
export const composeOverLines = (row: Row): (() => void) => {
  const context = makeContext()
  if (!context) return () => {}
  let timer: ReturnType<typeof setTimeout> | undefined
  const forget = () => {
    clearTimeout(timer)
    shown.remove()
    context.updateText(0, context.text.length, "")
  }
  const runCommand = () => {
    const key = context.text
    if (!/^[a-z]$/i.test(key)) return
    forget()
    // Ends the composition.
    row.editContext = null
    row.editContext = context
    const code = `Key${key.toUpperCase()}`
    row.dispatchEvent(new KeyboardEvent("keydown", { key, code, bubbles: true, cancelable: true }))
  }
  context.addEventListener("compositionstart", () => {
    const box = row.getBoundingClientRect()
    context.updateControlBounds(box)
    context.updateSelectionBounds(box)
    Object.assign(shown.style, { left: `${box.left + 40}px`, top: `${box.top}px` })
    document.body.append(shown)
    timer = setTimeout(runCommand, wordPace)
  })
  context.addEventListener("textupdate", () => {
    if (shown.isConnected) shown.textContent = context.text
    else forget()
  })
  context.addEventListener("compositionend", () => {
    const { text } = context
    forget()
    if (text) writeOverSelected(text)
  })
  // With a context, Chromium cuts only the context's own text, and not the lines. The event can be at another
  // row, where the caret was last.
  let isOver = false
  const allowCut = () => {
    row.editContext = null
    setTimeout(() => {
      if (!isOver) row.editContext = context
    })
  }
  document.addEventListener("beforecut", allowCut, true)
  row.editContext = context
  return () => {
    isOver = true
    document.removeEventListener("beforecut", allowCut, true)
    forget()
    row.editContext = null
  }
}
