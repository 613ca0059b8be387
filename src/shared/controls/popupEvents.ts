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

/** Keeps an event from React's handlers further up. The browser's own listeners still get it. */
const endHere = (event: SyntheticEvent) => {
  event.isPropagationStopped = () => true
}

/**
 * Keeps events inside a popup. React hands them on to the component that opened the popup, wherever it
 * is drawn: a press in a menu would start editing the row behind it.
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
