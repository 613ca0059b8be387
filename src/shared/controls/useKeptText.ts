/**
 * Fields that make something new of their text have it again on the next page, when a phone has ended the
 * hidden one.
 */
import { type RefObject, useEffect } from "react"
import { keepWhileHidden } from "#data/saving/leftTexts.ts"

interface FieldText {
  readonly name: string
  readonly text: string
}

const shown = new Map<string, HTMLInputElement>()

/** Of fields that have yet to show; a page that ends before leaves them to the next one. */
const waiting = new Map<string, { readonly text: string; readonly endKeeping: () => void }>()

const fill = (field: HTMLInputElement, text: string): void => {
  // React hears only of a value that it has not set itself.
  Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, "value")!.set!.call(field, text)
  field.dispatchEvent(new Event("input", { bubbles: true }))
}

const takeWaiting = (name: string): void => {
  const field = shown.get(name)
  const left = waiting.get(name)
  // What is being typed there is newer, and will be made first.
  if (!field || field.value || !left) return
  waiting.delete(name)
  left.endKeeping()
  fill(field, left.text)
}

export const returnText = async (left: FieldText): Promise<void> => {
  const { name, text } = left
  waiting.get(name)?.endKeeping()
  waiting.set(name, { text, endKeeping: keepWhileHidden("field", () => left) })
  takeWaiting(name)
}

/** `name` says what the field makes, and where. */
export const useKeptText = (input: RefObject<HTMLInputElement | null>, name: string): void =>
  useEffect(() => {
    const field = input.current!
    const endKeeping = keepWhileHidden("field", () =>
      field.value.trim() ? { name, text: field.value } : null,
    )
    shown.set(name, field)
    // Keys that were pressed for the field before it came are in it by then.
    queueMicrotask(() => takeWaiting(name))
    return () => {
      endKeeping()
      if (shown.get(name) === field) shown.delete(name)
    }
  }, [name])
