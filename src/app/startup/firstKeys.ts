/**
 * Keys that call a command before the application is loaded, such as the key for a new task with the task
 * behind it. The page's first script holds them until the application takes them over. Where a text is
 * expected, only the search can be called.
 */
import { searchShortcut } from "#core/navigation/keys/searchShortcut.ts"
import { isTextAddress } from "#editor/nextWord/firstField.ts"
import { currentPlatform } from "#shared/lib/platform.ts"
import { pressedKey } from "#shared/lib/pressedKey.ts"

const page = globalThis as { morviFirstKeys?: KeyboardEvent[] }

const opensSearch = (event: KeyboardEvent): boolean => {
  const { name, ctrl, alt, meta } = pressedKey(event)
  const isMac = currentPlatform() === "mac"
  return name === searchShortcut && meta === isMac && ctrl !== isMac && !alt
}

const modifiers: ReadonlySet<string> = new Set(["Shift", "Control", "Alt", "AltGraph", "Meta"])

const isTyped = ({ key, ctrlKey, metaKey }: KeyboardEvent): boolean =>
  (key.length === 1 || key === "Enter") && !ctrlKey && !metaKey

export const holdFirstKeys = (): void => {
  page.morviFirstKeys = []
  const hold = (event: KeyboardEvent) => {
    const keys = page.morviFirstKeys
    // The page for signing in has fields of its own.
    if (!keys || modifiers.has(event.key) || event.target instanceof HTMLInputElement) return
    const isText = isTextAddress(location.hash)
    const isSearch = opensSearch(event)
    if (isText && !isSearch && !keys.length) return
    keys.push(event)
    // The browser would search the web, and write what follows into the text.
    if (isSearch || (isText && isTyped(event))) event.preventDefault()
  }
  addEventListener("keydown", hold, { capture: true })
}

export const takeFirstKeys = (): readonly KeyboardEvent[] => {
  const keys = page.morviFirstKeys ?? []
  delete page.morviFirstKeys
  return keys
}
