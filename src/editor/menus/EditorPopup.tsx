import type { EditorView } from "prosemirror-view"
import {
  type AriaRole,
  type ComponentProps,
  type CSSProperties,
  type KeyboardEvent,
  type MouseEvent,
  useEffect,
} from "react"
import { createPortal } from "react-dom"
import { createStateStore } from "#model/store/stateStore.ts"
import { useStateStore } from "#model/store/useOutlineStore.ts"
import { useClosingByBack } from "#shared/controls/closeByBack.ts"
import { PressShield } from "#shared/controls/PressShield.tsx"
import { keepPopupEvents } from "#shared/controls/popupEvents.ts"
import { classNames } from "#shared/lib/classNames.ts"
import { pageOfFreeSpace } from "#shared/lib/freeSpace.ts"
import { isInText } from "#shared/lib/keyOwner.ts"
import { onOutsidePress } from "#shared/lib/overlays.ts"
import { placeListBelow } from "#shared/lib/placePopup.ts"
import { coveredByKeyboard } from "#shared/lib/platform.ts"
import { activeEditor, locateBlock } from "../surface/sharedEditor.ts"
import { caretAnchorAt } from "./linkInsertion.ts"
import type { CaretAnchor } from "./suggestState.ts"

interface EditorPopupProps extends ComponentProps<"div"> {
  readonly role: AriaRole
  readonly "aria-label": string
  /** The place in the window. */
  readonly style: CSSProperties
  /**
   * Whether the editor or the popup has the focus. An editor without the focus stays active only
   * while the popup has it.
   */
  readonly focus: "editor" | "popup"
  /** A tap outside of the popup closes it and does nothing else. */
  readonly shielded?: boolean
  readonly [data: `data-${string}`]: string | undefined
}

/**
 * The common part of all popups of the editor. It lies over the page and never moves the text. A press leaves
 * the focus where it is, except in a field.
 */
export const EditorPopup = ({
  focus,
  shielded = false,
  className,
  onMouseDown,
  onKeyDown,
  children,
  ...props
}: EditorPopupProps) => {
  const press = (event: MouseEvent<HTMLDivElement>) => {
    if (!isInText(event.target)) event.preventDefault()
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
    >
      {shielded && <PressShield />}
      {children}
    </div>,
    document.body,
  )
}

/** Closes a popup when somebody presses outside of it. On free space the caret stays where it was. */
export const useOutsideClose = (
  popup: { readonly current: Element | null },
  close: () => void,
): void => {
  useClosingByBack(close)
  useEffect(() => {
    const closeByPress = (event: Event) => {
      if (pageOfFreeSpace(event.target)) event.preventDefault()
      close()
    }
    return onOutsidePress(closeByPress, { ref: popup })
  }, [popup, close])
}

/**
 * The style of a popup at the caret that needs the given height. If a phone's keyboard leaves too little
 * room above and below the line, the popup stands on the keyboard.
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

/** The state of a popup that has the focus while the user picks something to insert at the caret. */
export const createCaretPick = () => {
  const store = createStateStore<{ readonly pick: CaretAnchor | null }>({ pick: null })
  const take = (): CaretAnchor | null => {
    const { pick } = store.getState()
    store.setState({ pick: null })
    return pick
  }
  return {
    open: (view: EditorView, from: number): void => {
      store.setState({ pick: caretAnchorAt(view, from) })
    },
    close: (): void => void take(),
    /** Closes the popup and calls `put` with the place of the caret. */
    finish: (put: (view: EditorView, at: number) => void): void => {
      // Another device can have deleted the text meanwhile.
      if (!take() || !activeEditor || !locateBlock(activeEditor.id)) return
      const { view } = activeEditor
      put(view, view.state.selection.from)
    },
    usePick: (): CaretAnchor | null => useStateStore(store, state => state.pick),
  }
}
