import { useLayoutEffect, useRef, useState } from "react"
import { flushSync } from "react-dom"
import { translate } from "#model/i18n/translate.ts"
import { afterWord, makeHiddenField } from "#shared/lib/hiddenField.ts"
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
  /** For Escape, while nothing of the dialog is there yet that would hear it. */
  readonly close?: (() => void) | undefined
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
export const HeldKeys = ({ module, show, isDialog = false, close }: HeldKeysProps) => {
  const place = useRef<HTMLSpanElement>(null)
  const [goBack] = useState(keepFocusPlace)

  useLayoutEffect(() => {
    const field = makeHiddenField()
    Object.assign(field.style, { width: "1px", pointerEvents: "none" })
    field.ariaLabel = translate("graphTools.loadingView")
    field.value = module.leftText
    /** The text that Enter was pressed after. */
    let entered: string | null = null
    field.addEventListener("keydown", event => {
      const { key, ctrlKey, metaKey, shiftKey } = event
      if (isComposingKey(event)) return
      if (key === "Escape" && close) {
        event.preventDefault()
        close()
      }
      if (key !== "Enter") return
      event.preventDefault()
      if (!ctrlKey && !metaKey && !shiftKey) entered = field.value
    })
    place.current!.append(field)
    field.focus({ preventScroll: true })
    let isOver = false
    const returnFocus = () => {
      if (!isDialog || document.activeElement !== field) return
      goBack()
      // Where nothing had it, or that is gone, the dialog must not take this field for the place.
      if (document.activeElement === field) field.blur()
    }
    const handOver = () => {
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
      if (entered === value) void pressEnter(activeElement)
    }
    const load = async () => {
      await module.preload()
      // The failure may be that of the last time.
      if (!module.loaded()) await module.preload()
      afterWord(field, handOver)
    }
    void load()
    return () => {
      if (!isOver) returnFocus()
      isOver = true
    }
  }, [])

  // Who was writing goes on when the dialog closes.
  return <span ref={place} data-editor-popup={isDialog ? "" : undefined} />
}
