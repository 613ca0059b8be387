/**
 * Keys that are pressed on a screen without a text before the application is loaded, such as the key for a new
 * task with the task behind it. The page's first script holds them until the application takes them over.
 */
import { isTextAddress } from "#editor/typedAhead/firstField.ts"

const page = globalThis as { morviFirstKeys?: KeyboardEvent[] }

export const holdFirstKeys = (): void => {
  page.morviFirstKeys = []
  const hold = (event: KeyboardEvent) => {
    if (!isTextAddress(location.hash)) page.morviFirstKeys?.push(event)
  }
  addEventListener("keydown", hold, { capture: true })
}

export const takeFirstKeys = (): readonly KeyboardEvent[] => {
  const keys = page.morviFirstKeys ?? []
  delete page.morviFirstKeys
  return keys
}
