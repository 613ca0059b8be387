import { useLayoutEffect, useRef } from "react"
import { classNames } from "#shared/lib/classNames.ts"

/** Browsers report a click some time after the finger was lifted. */
const clickMs = 700

interface PressShieldProps {
  /** Also catches presses of a mouse. Menus need that; beside other popups a mouse can press what it sees. */
  readonly mouse?: boolean
}

/**
 * Catches the press that closes a popup, so that it presses nothing on the page below. It outlives
 * the popup until the press is over, since the browser looks again what lies under the finger
 * before it reports the click.
 */
export const PressShield = ({ mouse = false }: PressShieldProps) => {
  const place = useRef<HTMLSpanElement>(null)
  useLayoutEffect(() => {
    const popup = place.current!.parentElement!
    const isInEditor = popup.parentElement === document.body
    const wrapper = isInEditor ? popup : popup.closest("[data-radix-popper-content-wrapper]")
    // A closed `Select` also draws its content, but outside of the page.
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
    // The popup gives the focus back, and the press takes it nowhere else.
    shield.addEventListener("mousedown", event => event.preventDefault())
    // Outside of the elements that React removes together with the popup.
    wrapper.before(shield)
    return () => {
      isClosed = true
      if (isPressed) setTimeout(() => shield.remove(), clickMs)
      else shield.remove()
    }
  }, [mouse])
  return <span ref={place} hidden />
}
