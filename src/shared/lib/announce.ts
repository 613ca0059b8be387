/** Tells screen readers about a change that the focus doesn't tell them. */
import { useEffect } from "react"

let region: HTMLElement | null = null

const liveRegion = (): HTMLElement => {
  if (region?.isConnected) return region
  region = document.createElement("p")
  region.className = "sr-only"
  region.ariaLive = "polite"
  document.body.append(region)
  return region
}

let timer: ReturnType<typeof setTimeout> | undefined

/**
 * Screen readers only read changes of an element that they already know. Emptying it first lets
 * the same text be read again.
 */
const settleTime = 100

export const announce = (text: string): void => {
  // Tests may run without a page.
  if (typeof document === "undefined") return
  const place = liveRegion()
  place.textContent = ""
  clearTimeout(timer)
  timer = setTimeout(() => {
    place.textContent = text
  }, settleTime)
}

/** For something that appears beside the focus. An empty text says nothing. */
export const useAnnouncement = (text: string): void =>
  useEffect(() => {
    if (text) announce(text)
  }, [text])
