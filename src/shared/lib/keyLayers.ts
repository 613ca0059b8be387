import { composesEveryWord } from "./platform.ts"
import { throwLater } from "./throwLater.ts"

/**
 * Every key press passes through the layers in this order: dialogs, then the page, then late fallbacks.
 * A handler that stops the event keeps it from the later layers.
 */
type KeyLayer = "first" | "page" | "last"

interface KeyLayerOptions {
  /** Whether keys that belong to an input-method composition reach the handler; "skip" if unset. */
  composing?: "skip" | "pass"
}

/**
 * Some browsers mark the key that ends a composition only by the code 229. On keyboards that compose
 * every word, all keys have that code, and Enter is still meant for the application.
 */
export const isComposingKey = (event: KeyboardEvent): boolean =>
  event.keyCode === 229 || (event.isComposing && !composesEveryWord())

/** Returns the function that removes the handler. */
export const onKeyLayer = (
  layer: KeyLayer,
  handler: (event: KeyboardEvent) => void,
  { composing = "skip" }: KeyLayerOptions = {},
): (() => void) => {
  const target: EventTarget = layer === "page" ? document : window
  const capture = layer === "first"
  let active = true
  const listener = (event: Event) => {
    const key = event as KeyboardEvent
    if (!active || (composing === "skip" && isComposingKey(key))) return
    try {
      handler(key)
    } catch (error) {
      throwLater(error)
    }
  }
  target.addEventListener("keydown", listener, capture)
  return () => {
    active = false
    target.removeEventListener("keydown", listener, capture)
  }
}

export const arrowDirection = (key: string): -1 | 0 | 1 =>
  key === "ArrowDown" ? 1 : key === "ArrowUp" ? -1 : 0

/**
 * The next index of a list that wraps round. With `none` the step after the last
 * item selects nothing (-1).
 */
export const wrapIndex = (
  index: number,
  direction: number,
  count: number,
  { none = false }: { none?: boolean } = {},
): number => {
  if (count === 0) return index
  if (none) return wrapIndex(index + 1, direction, count + 1) - 1
  return direction === 1 ? (index + 1) % count : (Math.max(index, 0) - 1 + count) % count
}
