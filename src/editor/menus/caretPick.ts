/** For popups that have the focus while one picks what is to come at the caret. */
import type { EditorView } from "prosemirror-view"
import { outlineStore } from "#model/store/outlineStore.ts"
import { createStateStore, onceState } from "#model/store/stateStore.ts"
import { useStateStore } from "#model/store/useOutlineStore.ts"
import { textEnd } from "../surface/editorText.ts"
import { returnToText } from "../surface/returnToText.ts"
import { activeEditor, locateBlock } from "../surface/sharedEditor.ts"
import { caretAnchorAt } from "./linkInsertion.ts"
import type { CaretAnchor } from "./suggestState.ts"

export const createCaretPick = () => {
  const store = createStateStore<{ readonly pick: CaretAnchor | null }>({ pick: null })
  const take = (): CaretAnchor | null => {
    const { pick } = store.getState()
    store.setState({ pick: null })
    return pick
  }
  return {
    open: (view: EditorView, from: number): void => {
      store.setState({ pick: caretAnchorAt(view, from) })
      // The back button leaves the text without a press beside the popup.
      const id = outlineStore.getState().editing?.id
      onceState(outlineStore, ({ editing }) => editing?.id !== id, take)
    },
    close: (): void => {
      if (take()) returnToText()
    },
    /** Closes, and has what was picked put at the place. */
    finish: (put: (view: EditorView, at: number) => void): void => {
      const pick = take()
      // The text may have been changed on another device meanwhile, or be gone.
      if (!pick || !activeEditor || !locateBlock(activeEditor.id)) return
      const { view } = activeEditor
      put(view, Math.min(pick.from, textEnd(view.state.doc)))
    },
    usePick: (): CaretAnchor | null => useStateStore(store, state => state.pick),
  }
}
