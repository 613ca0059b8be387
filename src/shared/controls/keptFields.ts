/**
 * What stands in a field outlives the field, be it left by a press, with its page, or by a phone that ends
 * the hidden page without a word. Fields that change what is there store their text when they go. Those that
 * make something new of it, and only when they are told to, have it again when they next show.
 */
import { type RefObject, useEffect, useRef } from "react"
import type { LeftText } from "#data/saving/leftRecords.ts"
import { keepWhileHidden } from "#data/saving/leftTexts.ts"
import { onKeyLayer } from "#shared/lib/keyLayers.ts"

interface FieldEnd {
  /** The field goes away, or its page is closed. */
  readonly leave: () => void
  /** The page may end, but whoever comes back goes on in the field. */
  readonly hide?: (() => void) | undefined
  /** For what only leaving may do: the next page does it, should this one end while hidden. */
  readonly unfinished?: () => LeftText | null
}

/** Browsers have no event for a focused field that goes away. */
export const useFieldEnd = (end: FieldEnd): void => {
  const latest = useRef(end)
  useEffect(() => {
    latest.current = end
  })
  useEffect(() => {
    const listening = new AbortController()
    // Before the page writes what is left to be saved.
    const options = { capture: true, signal: listening.signal }
    const hideNow = () => {
      if (document.visibilityState === "hidden") latest.current.hide?.()
    }
    document.addEventListener("visibilitychange", hideNow, options)
    addEventListener("pagehide", () => latest.current.leave(), options)
    const endKeeping = keepWhileHidden(() => latest.current.unfinished?.() ?? null)
    return () => {
      listening.abort()
      endKeeping()
      latest.current.leave()
    }
  }, [])
}

interface FieldText {
  readonly name: string
  readonly text: string
}

interface ShownField {
  readonly input: HTMLInputElement
  /** What stands there was typed, and nothing has been made of it yet. */
  isTyped: boolean
}

const leftIn = ({ input, isTyped }: ShownField): string | null =>
  isTyped && input.value.trim() ? input.value : null

const shown = new Map<string, ShownField>()

interface WaitingText extends FieldText {
  readonly endKeeping: () => void
}

/** Of fields that have yet to show; a page that ends before leaves them to the next one. */
const waiting: WaitingText[] = []

const fill = (input: HTMLInputElement, text: string): void => {
  // React hears only of a value that it has not set itself.
  Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, "value")!.set!.call(input, text)
  input.dispatchEvent(new Event("input", { bubbles: true }))
  // Whoever has something else in mind by now just types it.
  if (input === document.activeElement) input.select()
}

const takeWaiting = (name: string): void => {
  const field = shown.get(name)
  const index = waiting.findLastIndex(left => left.name === name)
  // What is being typed there is newer, and will be made first.
  if (!field || leftIn(field) !== null || index < 0) return
  const [left] = waiting.splice(index, 1)
  left!.endKeeping()
  fill(field.input, left!.text)
}

export const returnText = (left: FieldText): void => {
  waiting.push({ ...left, endKeeping: keepWhileHidden(() => ({ kind: "field", data: left })) })
  takeWaiting(left.name)
}

/**
 * For a field that makes something of its text when it is told to. `name` says what, and where. Answers how
 * to say that this has been done, or given up; Escape says so by itself.
 */
export const useKeptText = (
  input: RefObject<HTMLInputElement | null>,
  name: string,
): (() => void) => {
  const own = useRef<ShownField>(null)
  useEffect(() => {
    const field: ShownField = { input: input.current!, isTyped: false }
    own.current = field
    const read = () => {
      const text = leftIn(field)
      return text === null ? null : { name, text }
    }
    const noteInput = () => {
      field.isTyped = true
    }
    field.input.addEventListener("input", noteInput)
    // A dialog that closes takes the field away before the field gets the key itself.
    const endEscape = onKeyLayer("first", ({ key, target }) => {
      if (key !== "Escape" || target !== field.input || !field.isTyped) return
      field.isTyped = false
      // The key was for something else, a list for example.
      setTimeout(() => {
        field.isTyped ||= field.input.isConnected && !field.input.closest("[data-state=closed]")
      })
    })
    const endKeeping = keepWhileHidden(() => {
      const data = read()
      return data && { kind: "field", data }
    })
    shown.set(name, field)
    // Keys that were pressed for the field before it came are in it by then.
    queueMicrotask(() => takeWaiting(name))
    return () => {
      field.input.removeEventListener("input", noteInput)
      endEscape()
      endKeeping()
      if (shown.get(name) === field) shown.delete(name)
      const left = read()
      if (left) returnText(left)
    }
  }, [name])
  return () => {
    if (own.current) own.current.isTyped = false
  }
}
