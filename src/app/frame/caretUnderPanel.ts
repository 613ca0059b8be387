import { panelStore } from "#core/navigation/panel.ts"
import { captureCaret } from "#model/store/outlineHooks.ts"
import { resolvePane } from "#model/store/outlineState.ts"
import { outlineStore, setEditing } from "#model/store/outlineStore.ts"
import { isPhoneWeb } from "#shared/lib/platform.ts"

/**
 * In a narrow window the panel hides the text and takes the caret from it. Whoever closes the panel
 * goes on writing: the next letters would be commands. Answers the function that stops watching.
 */
export const keepCaretUnderPanel = (): (() => void) => {
  let left: { readonly caret: ReturnType<typeof captureCaret>; readonly address: string } | null =
    null
  return panelStore.subscribe(({ open }, previous) => {
    if (open === previous.open || !isPhoneWeb()) return
    const { caret, address } = left ?? {}
    left = open ? { caret: captureCaret(outlineStore.getState()), address: location.hash } : null
    const editing = caret?.editing
    if (open || !editing) return
    // By then the text is shown again and can have the focus.
    requestAnimationFrame(() => {
      const state = outlineStore.getState()
      const isFree = !state.editing && !state.selection && location.hash === address
      const tree = resolvePane(state, editing.pane ?? "main")?.tree
      if (isFree && tree?.blocks.has(editing.id)) setEditing(editing)
    })
  })
}
