import { type ComponentProps, type RefObject, useLayoutEffect, useRef } from "react"
import { isCaretComing } from "#editor/nextWord/comingCaret.ts"
import { resumeWriting } from "#model/store/outlineStore.ts"
import { keepCaret } from "#model/store/places.ts"
import { classNames } from "#shared/lib/classNames.ts"
import { isComposingKey, onKeyLayer } from "#shared/lib/keyLayers.ts"

/** Makes everything beside the element inert. Returns a function that undoes that. */
const makeSiblingsInert = (element: Element): (() => void) => {
  const changed = [...(element.parentElement?.children ?? [])].filter(
    (sibling): sibling is HTMLElement =>
      sibling !== element && sibling instanceof HTMLElement && !sibling.inert,
  )
  for (const sibling of changed) sibling.inert = true
  return () => {
    for (const sibling of changed) sibling.inert = false
  }
}

/** Stops keys outside of the element, including those for the application's own shortcuts. */
const stopKeysOutside = (element: Element): (() => void) =>
  onKeyLayer("first", event => {
    if (!(event.target instanceof Node && element.contains(event.target))) {
      event.stopImmediatePropagation()
    }
  })

const useBlocking = (
  ref: RefObject<HTMLElement | null>,
  everything: boolean,
  fading: boolean,
): void =>
  useLayoutEffect(() => {
    const element = fading ? null : ref.current
    const outermost = everything ? element?.parentElement : element
    if (!element || !outermost) return
    const before = document.activeElement
    const caret = keepCaret()
    const endInert = makeSiblingsInert(outermost)
    const endKeys = stopKeysOutside(element)
    // Text that is being typed for a note that is still loading must not be lost.
    if (!element.contains(document.activeElement) && !isCaretComing()) element.focus()
    return () => {
      endKeys()
      endInert()
      if (before instanceof HTMLElement && before.isConnected) before.focus()
      resumeWriting(caret)
    }
  }, [ref, everything, fading])

interface BlockingOverlayProps extends ComponentProps<"div"> {
  /** For an overlay in a React root of its own: covers all other roots too. */
  readonly everything?: boolean
  /** Whether the overlay is fading out: still visible, but no longer blocking. */
  readonly fading?: boolean
}

/**
 * A dialog over the whole window that the user can't close. It disappears together with its reason.
 */
export const BlockingOverlay = ({
  everything = false,
  fading = false,
  className,
  onKeyDown,
  ...props
}: BlockingOverlayProps) => {
  const ref = useRef<HTMLDivElement>(null)
  useBlocking(ref, everything, fading)
  return (
    <div
      ref={ref}
      role="dialog"
      aria-modal="true"
      tabIndex={-1}
      // Otherwise React would give it the focus back while it fades.
      inert={fading}
      onKeyDown={event => {
        onKeyDown?.(event)
        if (!isComposingKey(event.nativeEvent)) event.stopPropagation()
      }}
      className={classNames(
        "fixed inset-0 flex overflow-y-auto p-5 outline-none transition-opacity duration-300 max-md:p-0",
        everything ? "z-90 bg-scrim" : "z-80 bg-sidebar",
        fading && "pointer-events-none opacity-0",
        className,
      )}
      {...props}
    />
  )
}
