import { editableKinds, isInside } from "#shared/lib/overlays.ts"

let lastField: HTMLElement | null = null

const rememberField = ({ target }: Event): void => {
  // The text of a note knows itself when it is written in.
  if (isInside(target, editableKinds)) {
    lastField = (target as HTMLElement).isContentEditable ? null : (target as HTMLElement)
  }
}

const giveBack = ({ target }: Event): void => {
  const button = target instanceof Element ? target.closest("button") : null
  const field = lastField
  if (!field || !button?.closest("section, form, [role=dialog]")?.contains(field)) return
  // Once it is drawn.
  setTimeout(() => {
    const { activeElement, body } = document
    const isNowhere = activeElement === button || activeElement === body
    if (button.disabled && isNowhere) field.focus({ preventScroll: true })
  })
}

/** What a pressed button does may disable it: the field that it belongs to has the focus again. */
export const returnFocusOfDisabled = (signal: AbortSignal): void => {
  window.addEventListener("focusin", rememberField, { capture: true, signal })
  window.addEventListener("click", giveBack, { capture: true, signal })
}
