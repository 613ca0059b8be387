import { keyboardHeight } from "#shared/lib/screenKeyboard.ts"

/** A step of the wheel or a finger sets off scrolling that goes on for a while. */
const scrollPauseMs = 300

/** What scrolls by itself, as when a place is found again, is no reason to move anything else. */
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
 * Fades tools that lie over a text away while somebody writes it or reads on, and brings them back when
 * he turns back, moves the pointer or puts a phone's keyboard away. Answers the function that stops it.
 */
export const tuckAway = (tools: HTMLElement): (() => void) => {
  const column = tools.parentElement!
  const listening = new AbortController()
  const { signal } = listening
  const tuck = (isTucked: boolean) => tools.toggleAttribute("data-tucked", isTucked)
  followScrolling(column, signal, tuck)
  column.addEventListener("input", () => tuck(true), { signal })
  const bringBack = ({ pointerType }: PointerEvent) => pointerType !== "touch" && tuck(false)
  column.addEventListener("pointermove", bringBack, { signal })
  // A short note can't be scrolled back.
  const finish = () => keyboardHeight() === 0 && tuck(false)
  globalThis.visualViewport?.addEventListener("resize", finish, { signal })
  return () => listening.abort()
}
