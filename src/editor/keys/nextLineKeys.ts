/**
 * An Enter can go to a list beside the text and change nothing, because no row was highlighted or a link
 * was kept. If the next key is a letter, the user meant to begin a new line.
 */
import { type EditorState, Plugin } from "prosemirror-state"
import type { EditorView } from "prosemirror-view"
import { straightKey } from "#model/titles/titleKeys.ts"
import { pressedKey } from "#shared/lib/pressedKey.ts"
import { pressKey } from "../nextWord/typedKeys.ts"
import { textEnd } from "../surface/editorText.ts"

/** The editor's state right after an Enter that changed nothing, or only the look of a name. */
let idle: { readonly state: EditorState; readonly isName: boolean } | null = null

export const rememberIdleEnter = ({ state }: EditorView): void => {
  idle = { state, isName: false }
}

/**
 * Must be called when Enter has made a link of what was typed for the title. If all of it was typed already, in
 * a script with blanks between its words, the Enter was probably meant for the line.
 */
export const rememberLinkingEnter = ({ state }: EditorView, title: string, typed: string): void => {
  const isWrittenOut =
    straightKey(title) === straightKey(typed) &&
    !/[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}]$/u.test(typed)
  if (isWrittenOut) idle = { state, isName: true }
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
      // In Chinese and Japanese, a sentence goes on behind a name without a blank.
      const isSentence = idle?.isName && event.keyCode === 229
      if (isBehind && !isSentence && beginsLine(event)) pressKey(view, "Enter")
      return false
    },
  },
})
