/*
 * Holds the one position at which a picked emoji will go. Opening stores an anchor made from the
 * view and position, replacing an earlier one.
 */
import type { EditorView } from "prosemirror-view"
import { createStateStore } from "#model/store/stateStore.ts"
import { caretAnchorAt } from "../menus/linkInsertion.ts"
import type { CaretAnchor } from "../menus/suggestState.ts"

/** Where the emoji that is being picked will stand. */
export const emojiPickState = createStateStore<{ readonly pick: CaretAnchor | null }>({
  pick: null,
})

export const openEmojiPick = (view: EditorView, from: number): void =>
  emojiPickState.setState({ pick: caretAnchorAt(view, from) })

export const takeEmojiPick = (): CaretAnchor | null => {
  const { pick } = emojiPickState.getState()
  // Reading also clears the pick, so a second call gets null.
  emojiPickState.setState({ pick: null })
  return pick
}
