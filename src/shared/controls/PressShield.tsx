import { useLayoutEffect, useRef } from "react"
import { classNames } from "#shared/lib/classNames.ts"

/** Some time after the finger was lifted, a browser tells of the click. */
const clickMs = 700

interface PressShieldProps {
  /** For menus. Beside other popups a mouse can press what it sees. */
  readonly mouse?: boolean
}

/**
 * Stands inside a popup that floats over the page: the press that closes it presses nothing beneath. It
 * lies right under the popup, and outlives it until the press is over, for a browser looks once more what
 * lies under the finger before it tells of the click.
 */
export const PressShield = ({ mouse = false }: PressShieldProps) => {
  const place = useRef<HTMLSpanElement>(null)
  useLayoutEffect(() => {
    const popup = place.current!.parentElement!
    const wrapper = popup.closest("[data-radix-popper-content-wrapper]")
    // A closed list of choices is drawn too, outside of the page.
    if (!wrapper) return
    const shield = document.createElement("div")
    shield.className = classNames("fixed inset-0", !mouse && "hidden touch:block")
    shield.style.zIndex = getComputedStyle(popup).zIndex
    let isPressed = false
    let isClosed = false
    shield.addEventListener("pointerdown", () => {
      isPressed = true
    })
    for (const end of ["click", "pointercancel"]) {
      shield.addEventListener(end, () => {
        isPressed = false
        if (isClosed) shield.remove()
      })
    }
    shield.addEventListener("contextmenu", event => event.preventDefault())
    // Beside what React takes away with the popup, in whatever part of the page that is drawn.
    wrapper.before(shield)
    return () => {
      isClosed = true
      if (isPressed) setTimeout(() => shield.remove(), clickMs)
      else shield.remove()
    }
  }, [mouse])
  return <span ref={place} hidden />
}
