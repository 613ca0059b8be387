import { isInText } from "#shared/lib/keyOwner.ts"

/** The field that had the focus last. Null for the text of a note. */
let lastField: HTMLElement | null = null

const remember = ({ target }: Event): void => {
  if (!isInText(target)) return
  const field = target as HTMLElement
  lastField = field.isContentEditable ? null : field
}

const giveBack = ({ target }: Event): void => {
  const button = target instanceof Element ? target.closest("button") : null
  const field = lastField
  if (!field || !button?.closest("section, form, [role=dialog]")?.contains(field)) return
  // After the click, once the button has been drawn anew.
  setTimeout(() => {
    const { activeElement, body } = document
    const isNowhere = activeElement === button || activeElement === body
    if (button.disabled && isNowhere) field.focus({ preventScroll: true })
  })
}

/** A click may disable its own button. Then the field beside the button gets the focus back. */
export const returnFocusOfDisabled = (signal: AbortSignal): void => {
  window.addEventListener("focusin", remember, { capture: true, signal })
  window.addEventListener("click", giveBack, { capture: true, signal })
}
