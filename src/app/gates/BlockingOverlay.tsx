import { type ComponentProps, type RefObject, useLayoutEffect, useRef } from "react"
import { isCaretComing } from "#editor/surface/comingCaret.ts"
import { captureCaret } from "#model/store/outlineHooks.ts"
import { outlineStore, resumeWriting, setEditing } from "#model/store/outlineStore.ts"
import { classNames } from "#shared/lib/classNames.ts"
import { isComposingKey, onKeyLayer } from "#shared/lib/keyLayers.ts"

/** Answers the function that gives them back. */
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

/** Also the keys that no element has, which the application's own shortcuts wait for. */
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
    const caret = captureCaret(outlineStore.getState())
    const endInert = makeSiblingsInert(outermost)
    const endKeys = stopKeysOutside(element)
    // What is typed for a note that has yet to come stays typed for it.
    if (!element.contains(document.activeElement) && !isCaretComing()) element.focus()
    return () => {
      endKeys()
      endInert()
      if (before instanceof HTMLElement && before.isConnected) before.focus()
      // A text that was opened to be written in meanwhile couldn't take the focus.
      const opened = captureCaret(outlineStore.getState())
      if (opened?.editing && document.activeElement === document.body) {
        setEditing(null)
        resumeWriting(opened)
      } else resumeWriting(caret)
    }
  }, [ref, everything, fading])

interface BlockingOverlayProps extends ComponentProps<"div"> {
  /** It stands in a root of its own and covers all others too. */
  readonly everything?: boolean
  /** On its way out: still to be seen, but no longer in the way. */
  readonly fading?: boolean
}

/** A dialog over the whole window that nobody closes: it goes when its reason has gone. */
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
      // React would give it the focus back, as long as it takes it.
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
