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
import { outlineStore } from "#model/store/outlineStore.ts"
import { createStateStore, onceState } from "#model/store/stateStore.ts"
import { useStateStore } from "#model/store/useOutlineStore.ts"
import { keepPopupEvents } from "#shared/controls/popupEvents.ts"
import { classNames } from "#shared/lib/classNames.ts"
import { pageOfFreeSpace } from "#shared/lib/freeSpace.ts"
import { onOutsidePress } from "#shared/lib/overlays.ts"
import { placeListBelow } from "#shared/lib/placePopup.ts"
import { coveredByKeyboard } from "#shared/lib/platform.ts"
import { textEnd } from "../surface/editorText.ts"
import { activeEditor, locateBlock, returnToText } from "../surface/sharedEditor.ts"
import { caretAnchorAt } from "./linkInsertion.ts"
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

/** A press on free space only closes the popup, as it does with a menu: the caret stays in the text. */
export const useOutsideClose = (
  popup: { readonly current: Element | null },
  close: () => void,
): void =>
  useEffect(() => {
    const closeByPress = (event: Event) => {
      if (pageOfFreeSpace(event.target)) event.preventDefault()
      close()
    }
    return onOutsidePress(closeByPress, { ref: popup })
  }, [popup, close])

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

/** For popups that have the focus while one picks what is to come at the caret. */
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
      // The back button leaves the text without a press beside the popup.
      const id = outlineStore.getState().editing?.id
      onceState(outlineStore, ({ editing }) => editing?.id !== id, take)
    },
    close: (): void => {
      if (take()) returnToText()
    },
    /** Closes, and has what was picked put at the place. */
    finish: (put: (view: EditorView, at: number) => void): void => {
      const pick = take()
      // The text may have been changed on another device meanwhile, or be gone.
      if (!pick || !activeEditor || !locateBlock(activeEditor.id)) return
      const { view } = activeEditor
      put(view, Math.min(pick.from, textEnd(view.state.doc)))
    },
    usePick: (): CaretAnchor | null => useStateStore(store, state => state.pick),
  }
}
