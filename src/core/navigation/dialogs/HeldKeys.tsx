import { useLayoutEffect, useRef } from "react"
import { flushSync } from "react-dom"
import { translate } from "#model/i18n/translate.ts"
import { afterWord, makeHiddenField } from "#shared/lib/hiddenField.ts"
import { isComposingKey } from "#shared/lib/keyLayers.ts"
import { typeHeldLines } from "#shared/lib/typeInField.ts"

interface AwaitedModule {
  /** Resolves when the module has loaded or has failed to load. */
  readonly preload: () => Promise<void>
  readonly loaded: () => unknown
  /** Text that was typed for the module when it failed to load. The next try begins with it. */
  heldText: string
}

interface HeldKeysProps {
  readonly module: AwaitedModule
  /** Draws the loaded component, which takes the focus, in place of the hidden field. */
  readonly show: () => void
  /** Whether that lies above the page. */
  readonly isDialog?: boolean
  /** Closes the dialog when Escape is pressed before it has loaded. */
  readonly close?: (() => void) | undefined
}

/**
 * Stands in for a component with a text field while its code loads. A field out of sight has the focus,
 * so that typed letters are text and no commands, and hands its text over.
 */
export const HeldKeys = ({ module, show, isDialog = false, close }: HeldKeysProps) => {
  const place = useRef<HTMLSpanElement>(null)

  useLayoutEffect(() => {
    const field = makeHiddenField()
    field.style.width = "1px"
    field.ariaLabel = translate("graphTools.loadingView")
    field.value = module.heldText
    field.addEventListener("keydown", event => {
      if (event.key !== "Escape" || !close || isComposingKey(event)) return
      event.preventDefault()
      close()
    })
    // Above the page, so that the text keeps its caret, and the focus returns to where it was.
    if (isDialog) field.dataset.editorPopup = ""
    const parent = isDialog ? document.body : place.current!
    parent.append(field)
    field.focus({ preventScroll: true })
    let isOver = false
    const handOver = () => {
      if (isOver) return
      isOver = true
      const { value } = field
      const isLoaded = module.loaded() !== null
      module.heldText = isLoaded ? "" : value.replace(/\n$/, "")
      // Drawn at once, together with the effect that gives it the focus: no key can come in between.
      flushSync(show)
      field.remove()
      if (isLoaded) typeHeldLines(value)
    }
    const load = async () => {
      await module.preload()
      // The failure may be an old one, from the last time.
      if (!module.loaded()) await module.preload()
      afterWord(field, handOver)
    }
    void load()
    return () => {
      isOver = true
      field.remove()
    }
  }, [])

  return <span ref={place} />
}
