import type { DOMAttributes, SyntheticEvent } from "react"

const handlerNames = [
  "onPointerDown",
  "onPointerUp",
  "onMouseDown",
  "onMouseUp",
  "onClick",
  "onAuxClick",
  "onDoubleClick",
  "onContextMenu",
  "onTouchStart",
  "onTouchEnd",
  "onKeyDown",
  "onKeyUp",
  "onInput",
  "onBeforeInput",
  "onCopy",
  "onCut",
  "onPaste",
  "onDragStart",
  "onDragOver",
  "onDrop",
] as const satisfies readonly (keyof DOMAttributes<Element>)[]

type Handlers = Partial<Record<string, (event: SyntheticEvent) => void>>

/** The page's own listeners still get the event; only React's way up ends here. */
const endHere = (event: SyntheticEvent) => {
  event.isPropagationStopped = () => true
}

/**
 * React hands the events of a popup on to whatever the popup was opened from, though it lies
 * elsewhere in the page: a press in a menu would start editing the row behind it. With these
 * handlers on the popup's outermost element the events stay inside.
 */
export const keepPopupEvents = <Props extends object>(props: Props): Props => {
  const given = props as Handlers
  const kept: Handlers = {}
  for (const name of handlerNames) {
    const own = given[name]
    kept[name] = own
      ? event => {
          own(event)
          endHere(event)
        }
      : endHere
  }
  return { ...props, ...kept }
}
