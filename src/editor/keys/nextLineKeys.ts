/**
 * An Enter can go to a list beside the text and change nothing, because no row was highlighted or a link
 * was kept. If the next key is a letter, the user meant to begin a new line.
 */
import { type EditorState, Plugin } from "prosemirror-state"
import type { EditorView } from "prosemirror-view"
import { pressedKey } from "#shared/lib/pressedKey.ts"
import { pressKey } from "../nextWord/typedKeys.ts"
import { textEnd } from "../surface/editorText.ts"

/** The editor's state right after an Enter that changed nothing. */
let idleState: EditorState | null = null

export const rememberIdleEnter = ({ state }: EditorView): void => {
  idleState = state
}

/**
 * Whether a key begins a new line. A comma continues the old one. For the first key of a composed word,
 * some systems report only its place on the keyboard.
 */
const beginsLine = (event: KeyboardEvent): boolean => {
  const { key, code, keyCode } = event
  const { ctrl, alt, meta } = pressedKey(event)
  if (ctrl || alt || meta) return false
  const isLetter = /^[^\s.,;:!?。，、；：！？…\p{Pe}\p{Pf}]$/u.test(key)
  return isLetter || (keyCode === 229 && code.startsWith("Key"))
}

/** Begins the next line before the letter is inserted. */
export const nextLineKeys = new Plugin({
  props: {
    handleKeyDown: (view, event) => {
      const { doc, selection } = view.state
      const isBehind = view.state === idleState && selection.from === textEnd(doc)
      if (isBehind && beginsLine(event)) pressKey(view, "Enter")
      return false
    },
  },
})
