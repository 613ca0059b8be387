/**
 * Typed text outlives its field, even when the page closes or a phone ends it in the background. Fields
 * that edit something save their text when they go; fields that make something new from it get the text
 * back when they are shown again.
 */
import { type RefObject, useEffect, useRef } from "react"
import type { UnfinishedText } from "#data/saving/textRecords.ts"
import { keepWhileHidden } from "#data/saving/unfinishedTexts.ts"
import { onKeyLayer } from "#shared/lib/keyLayers.ts"
import { atPageEnd } from "#shared/lib/pageEnd.ts"

interface FieldEnd {
  /** Called when the field goes away or its page closes. */
  readonly leave: () => void
  /** Called when the page is hidden. It may end there, but the user may also come back to the field. */
  readonly hide?: (() => void) | undefined
  /** Text that only `leave` may save. If the page ends while it is hidden, the next page saves it. */
  readonly unfinished?: () => UnfinishedText | null
}

/** Calls these functions when a field ends. Browsers have no event for a focused field that is removed. */
export const useFieldEnd = (end: FieldEnd): void => {
  const latest = useRef(end)
  useEffect(() => {
    latest.current = end
  })
  useEffect(() => {
    const leave = () => latest.current.leave()
    const endLeaving = atPageEnd("take", leave, () => latest.current.hide?.())
    const endKeeping = keepWhileHidden(() => latest.current.unfinished?.() ?? null)
    return () => {
      endLeaving()
      endKeeping()
      leave()
    }
  }, [])
}

interface FieldText {
  readonly name: string
  readonly text: string
}

interface ShownField {
  readonly input: HTMLInputElement
  /** The text was typed, and nothing has been made of it yet. */
  isTyped: boolean
}

const typedTextIn = ({ input, isTyped }: ShownField): string | null =>
  isTyped && input.value.trim() ? input.value : null

const shown = new Map<string, ShownField>()

interface WaitingText extends FieldText {
  readonly endKeeping: () => void
}

/** Texts of fields that aren't shown at the moment. When the page ends, the next one takes them over. */
const waiting: WaitingText[] = []

const fill = (input: HTMLInputElement, text: string): void => {
  // React only notices a value that it hasn't set itself, so this uses the browser's own setter.
  Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, "value")!.set!.call(input, text)
  input.dispatchEvent(new Event("input", { bubbles: true }))
  // The text is selected, so that the next letter replaces it.
  if (input === document.activeElement) input.select()
}

const takeWaiting = (name: string): void => {
  const field = shown.get(name)
  const index = waiting.findLastIndex(each => each.name === name)
  // The field has newer text. The old one has to wait until something was made of that.
  if (!field || typedTextIn(field) !== null || index < 0) return
  const [kept] = waiting.splice(index, 1)
  kept!.endKeeping()
  fill(field.input, kept!.text)
}

export const returnText = (text: FieldText): void => {
  waiting.push({ ...text, endKeeping: keepWhileHidden(() => ({ kind: "field", data: text })) })
  takeWaiting(text.name)
}

/**
 * Keeps the text of a field that makes something new from it. `name` names the field and its place.
 * Call the returned function once the text was used or given up; Escape does that by itself.
 */
export const useKeptText = (
  input: RefObject<HTMLInputElement | null>,
  name: string | undefined,
): (() => void) => {
  const own = useRef<ShownField>(null)
  useEffect(() => {
    if (name === undefined) return
    const field: ShownField = { input: input.current!, isTyped: false }
    own.current = field
    const read = () => {
      const text = typedTextIn(field)
      return text === null ? null : { name, text }
    }
    const markTyped = () => {
      field.isTyped = true
    }
    field.input.addEventListener("input", markTyped)
    // Seen before the dialog closes, which would remove the field before it gets the key.
    const endEscape = onKeyLayer("first", ({ key, target }) => {
      if (key !== "Escape" || target !== field.input || !field.isTyped) return
      field.isTyped = false
      // The key may have closed something else, such as a list, and the field is still there.
      setTimeout(() => {
        field.isTyped ||= field.input.isConnected && !field.input.closest("[data-state=closed]")
      })
    })
    const endKeeping = keepWhileHidden(() => {
      const data = read()
      return data && { kind: "field", data }
    })
    shown.set(name, field)
    // By then the field has the keys that were pressed while it was opening. They
    // are newer than a kept text.
    queueMicrotask(() => takeWaiting(name))
    return () => {
      field.input.removeEventListener("input", markTyped)
      endEscape()
      endKeeping()
      if (shown.get(name) === field) shown.delete(name)
      const text = read()
      if (text) returnText(text)
    }
  }, [name])
  return () => {
    if (own.current) own.current.isTyped = false
  }
}
