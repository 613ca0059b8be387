// The Android shell runs this in the page: links that leave the application open outside of it, and the
// system's back button closes what lies over the page.
;(() => {
  const appPaths = ["/app/", "/app/index.html"]
  /** The application goes on in the page that somebody has signed in on. */
  const signInPath = "/app/sign-in"
  if (![...appPaths, signInPath].includes(location.pathname)) return

  const send = message => {
    try {
      window.morviAndroid.postMessage(JSON.stringify(message))
      return true
    } catch {
      return false
    }
  }

  // Links

  const resolve = href => {
    try {
      return new URL(href, document.baseURI)
    } catch {
      return null
    }
  }

  const isInternal = url =>
    url.origin === location.origin && appPaths.includes(url.pathname) && !url.search

  /** Nothing opens by itself: only what the user has just pressed. */
  const openLink = href => {
    const url = href && navigator.userActivation?.isActive ? resolve(href) : null
    if (!url) return
    if (!isInternal(url)) send({ type: "externalLink", url: url.href })
    else if (url.hash) location.hash = url.hash
  }

  window.open = href => {
    openLink(href)
    return null
  }

  /** These the page follows itself. */
  const isLeftToPage = (link, url) =>
    link.matches("[data-external-link]") ||
    link.closest("[inert]") ||
    url.protocol === "blob:" ||
    (url.origin === location.origin && url.pathname === signInPath) ||
    isInternal(url)

  document.addEventListener(
    "click",
    event => {
      const { button, metaKey, ctrlKey, shiftKey, altKey, target, defaultPrevented } = event
      if (defaultPrevented || button !== 0 || metaKey || ctrlKey || shiftKey || altKey) return
      const link = target instanceof Element ? target.closest("a[href]") : null
      const url = link && resolve(link.getAttribute("href"))
      if (!url || isLeftToPage(link, url)) return
      event.preventDefault()
      openLink(url.href)
    },
    true,
  )

  // What lies over the page

  const overlays = ["dialog-content", "alert-dialog-content", "dropdown-menu-content"]
    .map(slot => `[data-slot="${slot}"][data-state="open"]`)
    .join()

  const isOverlayOpen = () => document.querySelector(overlays) !== null

  let lastSent = null
  let frame = 0

  const report = () => {
    frame = 0
    const open = isOverlayOpen()
    if (open !== lastSent && send({ type: "webOverlay", open })) lastSent = open
  }

  const reportSoon = () => {
    if (!frame) frame = requestAnimationFrame(report)
  }

  /** True when there was something to close; a busy dialog may stay all the same. */
  window.morviDismissOverlay = () => {
    if (!isOverlayOpen()) return false
    const escapeKey = { key: "Escape", code: "Escape", bubbles: true, cancelable: true }
    document.dispatchEvent(new KeyboardEvent("keydown", escapeKey))
    reportSoon()
    return true
  }

  const changes = { childList: true, subtree: true, attributeFilter: ["data-state"] }
  new MutationObserver(reportSoon).observe(document, changes)
  report()
})()
