/** Points at one control with a ring, until the user goes on. */

const searchEveryMs = 200
const gap = 4

const ringAround = (element: Element, name: string): void => {
  element.scrollIntoView({ block: "nearest", inline: "nearest" })
  const ring = document.createElement("div")
  ring.dataset.guideHighlight = name
  ring.className =
    "pointer-events-none fixed z-60 animate-pulse rounded-lg ring-2 ring-ring ring-offset-2 ring-offset-background"
  let frame = 0
  const follow = () => {
    if (!element.isConnected) return remove()
    const { left, top, width, height } = element.getBoundingClientRect()
    Object.assign(ring.style, {
      left: `${left - gap}px`,
      top: `${top - gap}px`,
      width: `${width + 2 * gap}px`,
      height: `${height + 2 * gap}px`,
    })
    frame = requestAnimationFrame(follow)
  }
  const listening = new AbortController()
  const remove = () => {
    cancelAnimationFrame(frame)
    listening.abort()
    ring.remove()
  }
  document.body.append(ring)
  follow()
  // The press that has led here isn't over yet.
  setTimeout(() => {
    if (!ring.isConnected) return
    const options = { capture: true, signal: listening.signal }
    addEventListener("pointerdown", remove, options)
    addEventListener("keydown", remove, options)
  })
}

/** The screen with the control may still be loading. Without one nothing happens. */
export const highlightGuideAnchor = (name: string, waitMs = 5000): void => {
  const deadline = Date.now() + waitMs
  const search = () => {
    const element = document.querySelector(`[data-guide-anchor="${CSS.escape(name)}"]`)
    if (element) ringAround(element, name)
    else if (Date.now() < deadline) setTimeout(search, searchEveryMs)
  }
  search()
}
