import type { AriaRole, ComponentProps, CSSProperties, KeyboardEvent, MouseEvent } from "react"
import { createPortal } from "react-dom"
import { keepPopupEvents } from "#shared/controls/popupEvents.ts"
import { classNames } from "#shared/lib/classNames.ts"
import { placeListBelow } from "#shared/lib/placePopup.ts"
import { coveredByKeyboard } from "#shared/lib/screenKeyboard.ts"
import type { CaretAnchor } from "./suggestState.ts"

interface EditorPopupProps extends ComponentProps<"div"> {
  readonly role: AriaRole
  readonly "aria-label": string
  /** Where it stands in the window. */
  readonly style: CSSProperties
  /** Who has the focus. An editor without it goes on editing only while the popup has it. */
  readonly focus: "editor" | "popup"
  /** The presses that leave the focus with the editor. */
  readonly keepFocus?: "always" | "exceptInputs"
  readonly [data: `data-${string}`]: string | undefined
}

/** What every popup of the editor is made of. It lies over the page and never moves the text. */
export const EditorPopup = ({
  focus,
  keepFocus,
  className,
  onMouseDown,
  onKeyDown,
  ...props
}: EditorPopupProps) => {
  const press = (event: MouseEvent<HTMLDivElement>) => {
    const isInput = (event.target as Element).closest("input, textarea") !== null
    if (keepFocus && !(isInput && keepFocus === "exceptInputs")) event.preventDefault()
    onMouseDown?.(event)
  }
  const ownKeys = {
    "data-editor-popup": "",
    onKeyDown: (event: KeyboardEvent<HTMLDivElement>) => {
      event.stopPropagation()
      onKeyDown?.(event)
    },
  }
  return createPortal(
    <div
      className={classNames("floating fixed", className)}
      {...keepPopupEvents({
        ...props,
        onMouseDown: press,
        ...(focus === "popup" ? ownKeys : { onKeyDown }),
      })}
    />,
    document.body,
  )
}

/**
 * The style of a popup that needs the given height and stands at the caret. Where the keyboard of a
 * phone leaves no room above or below, it stands on the keyboard.
 */
export const belowCaret = (
  { x, top, y: bottom }: CaretAnchor,
  width: number,
  need: number,
): CSSProperties => {
  const covered = coveredByKeyboard()
  const viewport = { width: innerWidth, height: innerHeight - covered }
  const place = placeListBelow({ x, top, bottom }, viewport, width, need)
  if ("bottom" in place) return { width, ...place, bottom: place.bottom + covered }
  const lowest = covered ? Math.max(0, viewport.height - need) : place.top
  return { width, ...place, top: Math.min(place.top, lowest) }
}
