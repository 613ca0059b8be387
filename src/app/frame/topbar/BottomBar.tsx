import { type ReactNode, useEffect, useRef } from "react"
import { classNames } from "#shared/lib/classNames.ts"
import { keyboardHeight } from "#shared/lib/platform.ts"

/** After the last wheel or touch event, scrolling may go on for this long. */
const scrollPauseMs = 300

/** Calls `onScroll` only when the user scrolls, and not when the page does by itself. */
const followScrolling = (
  column: Element,
  signal: AbortSignal,
  onScroll: (down: boolean) => void,
) => {
  let scrolledAt = 0
  let top = 0
  const begin = ({ target }: Event) => {
    const container = target instanceof Element && target.closest(".note-scroll")
    if (container) top = container.scrollTop
    scrolledAt = Date.now()
  }
  const go = ({ target }: Event) => {
    if (!(target instanceof Element) || Date.now() - scrolledAt > scrollPauseMs) return
    const way = target.scrollTop - top
    scrolledAt = Date.now()
    if (Math.abs(way) < 4) return
    top = target.scrollTop
    onScroll(way > 0)
  }
  const options = { capture: true, passive: true, signal }
  for (const type of ["wheel", "touchmove"]) column.addEventListener(type, begin, options)
  column.addEventListener("scroll", go, options)
}

/**
 * Hides the tools while the user types or scrolls down. They return when the user scrolls up, moves
 * the pointer or closes the keyboard of a phone. Returns a function that ends this.
 */
const tuckAway = (tools: HTMLElement): (() => void) => {
  const column = tools.parentElement!
  const listening = new AbortController()
  const { signal } = listening
  const tuck = (isTucked: boolean) => tools.toggleAttribute("data-tucked", isTucked)
  followScrolling(column, signal, tuck)
  column.addEventListener("input", () => tuck(true), { signal })
  const bringBack = ({ pointerType }: PointerEvent) => pointerType !== "touch" && tuck(false)
  column.addEventListener("pointermove", bringBack, { signal })
  // A short note can't be scrolled up to bring the tools back.
  const finish = () => keyboardHeight() === 0 && tuck(false)
  globalThis.visualViewport?.addEventListener("resize", finish, { signal })
  return () => listening.abort()
}

interface BottomBarProps {
  readonly className?: string | undefined
  readonly children: ReactNode
}

/**
 * Tools over the lower edge of the parent element; presses beside them go to the text below. On
 * phones they stand below the text instead, since they would cover a part of it.
 */
export const BottomBar = ({ className, children }: BottomBarProps) => {
  const bar = useRef<HTMLDivElement>(null)
  useEffect(() => tuckAway(bar.current!), [])
  return (
    <div
      ref={bar}
      data-app-hide=""
      className={classNames(
        "transition-opacity data-tucked:not-focus-within:not-has-aria-expanded:opacity-0 phone:opacity-100! pointer-coarse:data-tucked:*:pointer-events-none phone:*:pointer-events-auto!",
        "pointer-events-none absolute inset-x-0 bottom-0 z-10 mx-auto flex justify-end px-5.5 pb-4.5 *:pointer-events-auto phone:static phone:w-full phone:flex-none phone:px-2 phone:pb-[env(safe-area-inset-bottom)]",
        className,
      )}
    >
      {children}
    </div>
  )
}
