/** Tells those who listen to the page what others see in it, where the focus doesn't say so. */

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

/** Screen readers speak only of what changes while they know the place, also when it is said again. */
const settleTime = 100

export const announce = (text: string): void => {
  // Nobody listens where there is no page.
  if (typeof document === "undefined") return
  const place = liveRegion()
  place.textContent = ""
  clearTimeout(timer)
  timer = setTimeout(() => {
    place.textContent = text
  }, settleTime)
}
