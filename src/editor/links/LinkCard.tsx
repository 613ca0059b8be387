/** The common parts of the cards beside links. */
import { type KeyboardEvent, type ReactNode, type RefObject, useEffect, useRef } from "react"
import { elementOf } from "#shared/lib/domAttributes.ts"
import { isComposingKey } from "#shared/lib/keyLayers.ts"
import { placePopup } from "#shared/lib/placePopup.ts"
import { EditorPopup } from "../menus/EditorPopup.tsx"
import type { CardAnchor } from "./linkSpots.ts"

export type CardMode = "card" | "edit"

interface LinkCardShellProps {
  readonly card: RefObject<HTMLDivElement | null>
  readonly attribute: "data-link-hover" | "data-wiki-edit"
  readonly mode: CardMode
  readonly label: string
  readonly anchor: CardAnchor
  readonly formHeight: number
  readonly onClose: () => void
  readonly children: ReactNode
}

/**
 * In pixels. It equals the 24rem of the class below at a root size of 16px, so the place is worked
 * out for the width that the card can really take.
 */
const widest = 384

/**
 * Draws the popup around a bar or a form and places it from the anchor at each render. The caller
 * owns the mode and the open state; the shell just asks to be closed.
 */
export const LinkCardShell = ({
  card,
  attribute,
  mode,
  label,
  anchor,
  formHeight,
  onClose,
  children,
}: LinkCardShellProps) => {
  const isForm = mode === "edit"
  // The y of an anchor is the lower edge of the link, which placePopup takes as bottom.
  const { x, top, y: bottom } = anchor
  const room = { width: innerWidth, height: innerHeight }
  // The width shrinks with the window: at 360 pixels it is min(384, 328) = 328. The height needed
  // is 48 for the bar, and 8 more than formHeight for a form.
  const place = placePopup({ x, top, bottom }, room, {
    clampX: { width: Math.min(widest, innerWidth - 32), margin: 8 },
    vertical: {
      kind: "flip",
      gap: 4,
      need: 8 + (isForm ? formHeight : 40),
      above: "any",
      shortAtEqual: true,
    },
  })
  const press = (event: KeyboardEvent) => {
    // While an input method is composing, Escape belongs to it and must not close the card.
    if (event.key !== "Escape" || isComposingKey(event.nativeEvent)) return
    event.preventDefault()
    onClose()
  }
  return (
    <EditorPopup
      ref={card}
      {...{ [attribute]: mode }}
      role="dialog"
      aria-label={label}
      focus={isForm ? "popup" : "editor"}
      shielded={isForm}
      className="max-w-[min(24rem,calc(100vw-2rem))]"
      style={place}
      onKeyDown={press}
    >
      {children}
    </EditorPopup>
  )
}

// Opening and closing

interface HoverCardOptions {
  /** The elements that can have a card. */
  readonly selector: string
  readonly accepts: (element: Element) => boolean
  /** Shows the card. False if there is nothing to show. */
  readonly show: (element: Element) => boolean
  /**
   * Asked anew at each event and when a timer fires, so it has to return the state of that moment
   * and not that of the last render.
   */
  readonly mode: () => "closed" | "card" | "edit"
  readonly close: () => void
}

/**
 * In milliseconds. The wait before hiding gives the pointer time to cross the gap between link and
 * card.
 */
const showDelay = 500
const hideDelay = 200

/**
 * Opens a card when the pointer rests on a link, and closes it when the pointer leaves. The card must get
 * the returned ref.
 */
export const useHoverCard = (options: HoverCardOptions): RefObject<HTMLDivElement | null> => {
  const card = useRef<HTMLDivElement>(null)
  const latest = useRef(options)
  // The listeners are attached once, on mount. They read the options through this ref, so they
  // call the functions of the latest render and not those of the first.
  latest.current = options

  useEffect(() => {
    let showTimer = 0
    let hideTimer = 0
    // The link whose card was shown last. It stays set after closing, so it counts as shown only
    // together with the mode "card".
    let shown: Element | null = null
    // The link whose delay is running. Moving about within it must not start the delay again.
    let waiting: Element | null = null
    /** The last place of the pointer. Typing can move the page under a resting pointer, which isn't meant. */
    let pointer = ""

    const stopShowing = () => {
      clearTimeout(showTimer)
      waiting = null
    }
    const startHiding = () => {
      clearTimeout(hideTimer)
      hideTimer = window.setTimeout(() => {
        // The mode is checked when the time is up: a card that has become a form meanwhile stays
        // open.
        if (latest.current.mode() === "card") latest.current.close()
      }, hideDelay)
    }
    const linkAt = (target: EventTarget | null): Element | null => {
      const link = elementOf(target)?.closest(latest.current.selector)
      return link && latest.current.accepts(link) ? link : null
    }
    const isInCard = (target: EventTarget | null): boolean =>
      target instanceof Node && card.current?.contains(target) === true

    // Runs for each element the pointer enters, also for those inside a link or the card. The
    // place is stored before the first return, so that movement during a drag counts as well.
    const enter = (event: MouseEvent) => {
      const { buttons, target, clientX, clientY } = event
      const place = `${clientX} ${clientY}`
      const hasMoved = place !== pointer
      pointer = place
      if (buttons) return
      // Coming from the link into its card calls off the hiding that began on leaving the link.
      if (isInCard(target)) return clearTimeout(hideTimer)
      const link = hasMoved && latest.current.mode() !== "edit" ? linkAt(target) : null
      if (!link) return
      const isShown = link === shown && latest.current.mode() === "card"
      if (isShown) clearTimeout(hideTimer)
      if (isShown || link === waiting) return
      stopShowing()
      waiting = link
      showTimer = window.setTimeout(() => {
        waiting = null
        // Half a second has passed: the link may have been removed from the page, or a form
        // opened, which a card must not replace.
        if (!link.isConnected || latest.current.mode() === "edit") return
        // A hiding begun for the previous link would otherwise close the new card.
        clearTimeout(hideTimer)
        if (latest.current.show(link)) shown = link
      }, showDelay)
    }
    const leave = ({ target, relatedTarget }: MouseEvent) => {
      if (isInCard(target)) {
        if (!isInCard(relatedTarget)) startHiding()
        return
      }
      const link = elementOf(target)?.closest(latest.current.selector)
      // Moving between parts of the same link, such as from bold to plain text, is no leaving.
      if (!link || (relatedTarget instanceof Node && link.contains(relatedTarget))) return
      stopShowing()
      if (link === shown) startHiding()
    }
    // A press outside closes a form too, unlike scrolling and typing, which close just a card.
    const press = ({ target }: MouseEvent) => {
      stopShowing()
      if (latest.current.mode() !== "closed" && !isInCard(target)) latest.current.close()
    }
    /** Closes the card when somebody scrolls or types. */
    const goOn = () => {
      stopShowing()
      if (latest.current.mode() === "card") latest.current.close()
    }
    /** Closes the card when the back button opens another page. */
    const goBack = () => {
      stopShowing()
      latest.current.close()
    }

    // All are attached for the capture phase. Scroll events of inner elements don't bubble, so the
    // document would miss them otherwise, and a handler that stops an event further down can't
    // hide it from here.
    const listeners = [
      ["mouseover", enter],
      ["mouseout", leave],
      ["mousedown", press],
      ["scroll", goOn],
      ["keydown", goOn],
    ] as const
    for (const [type, listener] of listeners) {
      document.addEventListener(type, listener as EventListener, true)
    }
    window.addEventListener("popstate", goBack)
    // The flag for the capture phase must be the same as on adding, or the listeners would stay.
    // Both timers are cleared so that neither fires after the component is gone.
    return () => {
      stopShowing()
      clearTimeout(hideTimer)
      window.removeEventListener("popstate", goBack)
      for (const [type, listener] of listeners) {
        document.removeEventListener(type, listener as EventListener, true)
      }
    }
  }, [])

  return card
}
