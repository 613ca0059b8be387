import { currentHand } from "#model/store/hand.ts"

const giveBack = ({ target }: Event): void => {
  const button = target instanceof Element ? target.closest("button") : null
  const { field } = currentHand()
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
  window.addEventListener("click", giveBack, { capture: true, signal })
}
