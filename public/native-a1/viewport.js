// The Android shell runs this in the page. Its web view may begin without a size, and then everything
// that is measured in parts of the window's height stays at nothing.
;(() => {
  if (!["/app/", "/app/index.html", "/app/sign-in"].includes(location.pathname)) return

  const styleId = "morvi-android-viewport"
  const height = "var(--morvi-viewport-height, 100vh)"
  const share = part => `calc(${height} * ${part})`

  const byClass = token => `[class~="${token}"]`

  /** Whatever else is as high as the window says so in percent of it. */
  const rules = [
    ['[data-slot="sidebar-wrapper"]', `height: ${height}`, "min-height: 0"],
    [byClass("min-h-dvh"), `min-height: ${height}`],
    [byClass("max-h-[60vh]"), `max-height: ${share(0.6)}`],
    [byClass("max-h-[min(360px,50vh)]"), `max-height: min(360px, ${share(0.5)})`],
    [byClass("max-h-[min(520px,60vh)]"), `max-height: min(520px, ${share(0.6)})`],
    [".skeleton-page", `height: ${height}`],
    [".zoom-dialog", `height: calc(${height} - 2rem)`],
    [".board-cards", `max-height: max(48px, ${height} - 272px)`],
  ]

  const css = rules
    .map(([selector, ...declarations]) => {
      const important = declarations.map(declaration => `${declaration} !important`).join("; ")
      return `html[data-morvi-app="android"] ${selector} { ${important} }`
    })
    .join("\n")

  /** The shell has already taken the bars of the system and the keyboard off the height. */
  const adapt = () => {
    const root = document.documentElement
    if (!root) return false
    if (!document.getElementById(styleId)) {
      const style = document.createElement("style")
      style.id = styleId
      style.textContent = css
      ;(document.head ?? root).append(style)
    }
    if (innerHeight > 0) root.style.setProperty("--morvi-viewport-height", `${innerHeight}px`)
    return true
  }

  if (!adapt()) {
    const observer = new MutationObserver(() => adapt() && observer.disconnect())
    observer.observe(document, { childList: true })
  }
  addEventListener("resize", adapt)
  addEventListener("pageshow", adapt)
  document.addEventListener("DOMContentLoaded", adapt)
})()
