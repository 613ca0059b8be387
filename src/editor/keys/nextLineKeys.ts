/**
 * A list beside the text may take an Enter and leave the text as it is: with no row highlighted, or
 * with a link that is kept. Whoever writes right behind it, without a blank, meant the Enter for the text.
 */
import { type EditorState, Plugin } from "prosemirror-state"
import type { EditorView } from "prosemirror-view"
import { pressedKey } from "#shared/lib/pressedKey.ts"
import { textEnd } from "../surface/editorText.ts"
import { pressKey } from "../surface/typedKeys.ts"

/** The text and the caret as such an Enter has left them. */
let left: EditorState | null = null

export const noteIdleEnter = ({ state }: EditorView): void => {
  left = state
}

/** A comma goes on with the line. Of the first key of a composed word some systems tell only the place. */
const beginsLine = (event: KeyboardEvent): boolean => {
  const { key, code, keyCode } = event
  const { ctrl, alt, meta } = pressedKey(event)
  if (ctrl || alt || meta) return false
  const isLetter = /^[^\s.,;:!?。，、；：！？…\p{Pe}\p{Pf}]$/u.test(key)
  return isLetter || (keyCode === 229 && code.startsWith("Key"))
}

/** Begins the next line, and leaves the key to write into it. */
export const nextLineKeys = new Plugin({
  props: {
    handleKeyDown: (view, event) => {
      const { doc, selection } = view.state
      const isBehind = view.state === left && selection.from === textEnd(doc)
      if (isBehind && beginsLine(event)) pressKey(view, "Enter")
      return false
    },
  },
})
