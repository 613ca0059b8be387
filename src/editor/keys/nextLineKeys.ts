/**
 * An Enter can go to a list beside the text and change nothing, because no row was highlighted or a link
 * was kept. If the next key is a letter, the user meant to begin a new line.
 */
import { type EditorState, Plugin } from "prosemirror-state"
import type { EditorView } from "prosemirror-view"
import { pressedKey } from "#shared/lib/pressedKey.ts"
import { pressKey } from "../nextWord/typedKeys.ts"
import { textEnd } from "../surface/editorText.ts"

/** The editor's state right after an Enter that changed nothing, or only the look of a tag. */
let idle: { readonly state: EditorState; readonly isTag: boolean } | null = null

export const rememberIdleEnter = ({ state }: EditorView, isTag = false): void => {
  idle = { state, isTag }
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
      const isBehind = view.state === idle?.state && selection.from === textEnd(doc)
      // In Chinese and Japanese, a sentence goes on behind a tag without a blank.
      const isSentence = idle?.isTag && event.keyCode === 229
      if (isBehind && !isSentence && beginsLine(event)) pressKey(view, "Enter")
      return false
    },
  },
})
