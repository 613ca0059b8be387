import { panelStore } from "#core/navigation/tabs/panel.ts"
import { captureCaret } from "#model/store/outlineHooks.ts"
import type { CaretSnapshot } from "#model/store/outlineState.ts"
import { outlineStore } from "#model/store/outlineStore.ts"
import { resumeWriting } from "#model/store/resumeWriting.ts"
import { isPhoneWeb } from "#shared/lib/platform.ts"

/**
 * In a narrow window the panel hides the text and takes the caret from it. Whoever closes the panel
 * goes on writing. Answers the function that stops watching.
 */
export const keepCaretUnderPanel = (): (() => void) => {
  let left: { readonly caret: CaretSnapshot | null; readonly address: string } | null = null
  return panelStore.subscribe(({ open }, previous) => {
    if (open === previous.open || !isPhoneWeb()) return
    const before = left
    left = open ? { caret: captureCaret(outlineStore.getState()), address: location.hash } : null
    if (open || !before) return
    // By then the text is shown again and can have the focus.
    requestAnimationFrame(() => {
      if (location.hash === before.address) resumeWriting(before.caret)
    })
  })
}
