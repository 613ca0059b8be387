/*
 * Covers the page with a short text that types itself, then hides after a fixed time or at the
 * first key or press. Whether it appears is decided once, at the first render, and it is
 * remembered as soon as it is shown. One effect owns the timers and listeners, and hiding the
 * intro runs its cleanup.
 */
import { useEffect, useState } from "react"
import { translate } from "#model/i18n/translate.ts"
import { onKeyLayer } from "#shared/lib/keyLayers.ts"
import { prefersReducedMotion } from "#shared/lib/platform.ts"
import { rememberMatrixIntro, shouldShowMatrixIntro } from "./matrixPrefs.ts"

const typedLine = "Wake up, you..."
const otherLines = ["Your notes kept watch.", "Follow the links."]

/**
 * Spread over the 15 characters, this is 60 ms for each; shownTime runs from the same start.
 */
const typingTime = 900
const shownTime = 1800
const clickDelay = 500

export const MatrixIntro = () => {
  // Passed without calling it, so React asks only at the first render.
  const [isShown, setShown] = useState(shouldShowMatrixIntro)
  // With reduced motion the whole line is there at once.
  const [typed, setTyped] = useState(() => (prefersReducedMotion() ? typedLine.length : 0))
  useEffect(() => {
    if (!isShown) return
    rememberMatrixIntro()
    const type = () => setTyped(count => Math.min(count + 1, typedLine.length))
    const typing = setInterval(type, typingTime / typedLine.length)
    const ending = setTimeout(() => setShown(false), shownTime)
    // The key or press that ends it does nothing else.
    const skip = (event: Event) => {
      event.preventDefault()
      event.stopImmediatePropagation()
      setShown(false)
    }
    const stopKeys = onKeyLayer("first", skip, { composing: "pass" })
    const press = (event: Event) => {
      // Hides the intro, so the cleanup runs before the click arrives. That is why the click
      // listener is left to its own timer.
      skip(event)
      // The click of a finger comes only when the page below is there to get it.
      addEventListener("click", skip, { capture: true, once: true })
      setTimeout(() => removeEventListener("click", skip, { capture: true }), clickDelay)
    }
    addEventListener("pointerdown", press, { capture: true })
    return () => {
      clearInterval(typing)
      clearTimeout(ending)
      stopKeys()
      removeEventListener("pointerdown", press, { capture: true })
    }
  }, [isShown])
  // Has to stay below the hooks, which must run in every render.
  if (!isShown) return null
  return (
    <div
      data-matrix-intro=""
      className="fixed inset-0 z-100 grid place-content-center gap-2 bg-black p-6 text-2xl text-primary"
      style={{ fontFamily: "var(--app-font-heading)" }}
    >
      <p style={{ textShadow: "var(--matrix-glow)" }}>
        {typedLine.slice(0, typed)}
        <span aria-hidden>█</span>
      </p>
      {otherLines.map(line => (
        <p
          key={line}
          className="text-muted-foreground transition-opacity duration-300"
          style={{ opacity: typed < typedLine.length ? 0 : 1 }}
        >
          {line}
        </p>
      ))}
      <p
        className="absolute right-5 bottom-4 text-xs text-muted-foreground"
        style={{ fontFamily: "var(--app-font-sans)" }}
      >
        {translate("themeMenu.matrixIntroSkip")}
      </p>
    </div>
  )
}
