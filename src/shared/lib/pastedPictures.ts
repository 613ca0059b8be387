import { isGnomeBrowser } from "./platform.ts"

const pastePicture = async (target: EventTarget): Promise<void> => {
  const clipboardData = new DataTransfer()
  for (const item of await navigator.clipboard.read()) {
    const type = item.types.find(name => name.startsWith("image/"))
    if (!type) continue
    const name = `image.${type.slice("image/".length)}`
    clipboardData.items.add(new File([await item.getType(type)], name, { type }))
  }
  if (!clipboardData.files.length) return
  const paste = new ClipboardEvent("paste", { clipboardData, bubbles: true, cancelable: true })
  target.dispatchEvent(paste)
}

const onPaste = (event: ClipboardEvent): void => {
  const { clipboardData: given, isTrusted, target } = event
  if (!isTrusted || !target || !given || given.files.length) return
  if (given.types.some(type => given.getData(type))) return
  event.preventDefault()
  event.stopImmediatePropagation()
  pastePicture(target).catch(error => console.error("[paste]", error))
}

/**
 * In GNOME's browser, the event for a copied picture has no file. This reads the picture from the clipboard
 * and pastes it as other browsers do. Returns a function that ends it.
 */
export const completePastes = (): (() => void) => {
  const listening = new AbortController()
  const options = { capture: true, signal: listening.signal }
  if (isGnomeBrowser()) window.addEventListener("paste", onPaste, options)
  return () => listening.abort()
}
