import { captureCaret } from "#model/store/outlineHooks.ts"
import { findBlock, type PaneState } from "#model/store/outlineState.ts"
import { outlineStore, setEditing, setPane } from "#model/store/outlineStore.ts"

/** For a pane whose zoomed block is gone: whoever writes below it goes on writing. */
export const showAroundCaret = (pane: string, shown: PaneState): void => {
  const caret = captureCaret(outlineStore.getState())?.editing
  setPane(pane, shown)
  const { editing, trees } = outlineStore.getState()
  if (caret?.pane === pane && !editing && findBlock(trees, caret.id)) setEditing(caret)
}
