import { useLayoutEffect, useRef, useState } from "react"
import { flushSync } from "react-dom"
import { translate } from "#model/i18n/translate.ts"
import { isComposingKey } from "#shared/lib/keyLayers.ts"
import { isInside } from "#shared/lib/overlays.ts"

interface AwaitedModule {
  /** Settles when there is something to show, be it a failure. */
  readonly preload: () => Promise<void>
  readonly loaded: () => unknown
  /** What was typed for it when it could not be loaded. */
  leftText: string
}

interface HeldKeysProps {
  readonly module: AwaitedModule
  /** Draws what takes the focus, in place of this. */
  readonly show: () => void
  /** It remembers where the focus was and gives it back as it closes. */
  readonly isDialog?: boolean
}

/** How to give the focus back to whoever has it now, with the caret in its place. */
const keepFocusPlace = (): (() => void) => {
  const { activeElement } = document
  const selection = document.getSelection()
  const range = selection?.rangeCount ? selection.getRangeAt(0).cloneRange() : null
  return () => {
    if (!(activeElement instanceof HTMLElement)) return
    activeElement.focus({ preventScroll: true })
    if (!range || !activeElement.isContentEditable) return
    selection?.removeAllRanges()
    selection?.addRange(range)
  }
}

/** A word that an input method has begun must not be torn apart. */
const wordEnd = async (field: HTMLElement, isComposing: () => boolean): Promise<void> => {
  while (isComposing()) {
    await new Promise(resolve => field.addEventListener("compositionend", resolve, { once: true }))
    // The next word may have begun since.
    await new Promise(resolve => setTimeout(resolve))
  }
}

/** Once the field has drawn its answer to the text, as it would have for a quick hand. */
const pressEnter = async (field: Element): Promise<void> => {
  await new Promise(resolve => setTimeout(resolve))
  if (document.activeElement !== field) return
  const key = { key: "Enter", code: "Enter", keyCode: 13, bubbles: true, cancelable: true }
  const isFree = field.dispatchEvent(new KeyboardEvent("keydown", key))
  if (isFree && field instanceof HTMLInputElement) field.form?.requestSubmit()
}

/**
 * Stands in for something that one types into while its code still loads: a field out of sight has
 * the focus, so that letters are text and no commands, and hands them on.
 */
export const HeldKeys = ({ module, show, isDialog = false }: HeldKeysProps) => {
  const input = useRef<HTMLInputElement>(null)
  const [goBack] = useState(keepFocusPlace)
  const isComposing = useRef(false)
  /** The text that Enter was pressed after. */
  const entered = useRef<string | null>(null)

  useLayoutEffect(() => {
    const field = input.current!
    field.value = module.leftText
    field.focus({ preventScroll: true })
    let isOver = false
    const returnFocus = () => {
      if (!isDialog || document.activeElement !== field) return
      goBack()
      // Where nothing had it, or that is gone, the dialog must not take this field for the place.
      if (document.activeElement === field) field.blur()
    }
    const handOver = async () => {
      await module.preload()
      // The failure may be that of the last time.
      if (!module.loaded()) await module.preload()
      await wordEnd(field, () => isComposing.current)
      if (isOver) return
      isOver = true
      const { value } = field
      module.leftText = module.loaded() ? "" : value
      returnFocus()
      // Together with its effects, which focus it: no key can come in between.
      flushSync(show)
      const { activeElement } = document
      if (!value || !activeElement || !isInside(activeElement, ["input", "textarea"])) return
      document.execCommand("insertText", false, value)
      // Who has typed on since then sees it all in the field.
      if (entered.current === value) void pressEnter(activeElement)
    }
    void handOver()
    return () => {
      if (!isOver) returnFocus()
      isOver = true
    }
  }, [])

  return (
    <input
      ref={input}
      aria-label={translate("graphTools.loadingView")}
      // Browsers of phones zoom in on smaller letters.
      className="pointer-events-none fixed top-0 left-0 w-px text-base opacity-0"
      // Who was writing goes on when the dialog closes.
      data-editor-popup={isDialog ? "" : undefined}
      onKeyDown={({ key, currentTarget, nativeEvent }) => {
        const isPlain = !nativeEvent.ctrlKey && !nativeEvent.metaKey && !nativeEvent.shiftKey
        if (key === "Enter" && isPlain && !isComposingKey(nativeEvent)) {
          entered.current = currentTarget.value
        }
      }}
      onCompositionStart={() => {
        isComposing.current = true
      }}
      onCompositionEnd={() => {
        isComposing.current = false
      }}
    />
  )
}
