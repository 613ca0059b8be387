// The Android shell runs this in the page, to learn whether its own bars should be light or dark.
;(() => {
  if (!["/app/", "/app/index.html", "/app/sign-in"].includes(location.pathname)) return

  // Anything but `light` or `dark`, a missing entry included, counts as `system`, and so does
  // storage that can't be read.
  const readMode = () => {
    try {
      const mode = localStorage.getItem("plenk-os:theme")
      return mode === "light" || mode === "dark" ? mode : "system"
    } catch {
      return "system"
    }
  }

  let lastSent = ""

  const report = () => {
    const dark = document.documentElement.classList.contains("dark")
    const message = JSON.stringify({ type: "appearance", mode: readMode(), dark })
    if (message === lastSent) return
    try {
      window.morviAndroid.postMessage(message)
      // Remembered only once the post has gone through, so a message that threw is tried again at
      // the next report.
      lastSent = message
    } catch {}
  }

  const start = () => {
    window.morviReportAppearance = report
    const changes = { attributes: true, attributeFilter: ["class", "data-theme"] }
    new MutationObserver(report).observe(document.documentElement, changes)
    // This event comes from other documents of the origin, so a mode chosen there is reported too.
    addEventListener("storage", report)
    report()
  }

  if (document.documentElement) start()
  else document.addEventListener("DOMContentLoaded", start, { once: true })
})()
