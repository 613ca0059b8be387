/**
 * A letter or digit directly behind an Enter that only made a link of a name that was written out begins the next
 * line, for which the Enter was meant.
 */
import { type EditorState, Plugin } from "prosemirror-state"
import type { EditorView } from "prosemirror-view"
import { straightKey } from "#model/titles/titleKeys.ts"
import { pressedKey } from "#shared/lib/pressedKey.ts"
import { pressKey } from "../nextWord/typedKeys.ts"
import { textEnd } from "../surface/editorText.ts"

/** The editor's state right after that Enter. */
let linked: EditorState | null = null

/** In Chinese and Japanese, a sentence goes on behind a name without a blank. */
const unspaced = /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}]$/u

/** Must be called when Enter has made a link of what was typed for the title. */
export const rememberNameEnter = ({ state }: EditorView, title: string, typed: string): void => {
  if (straightKey(title) === straightKey(typed) && !unspaced.test(typed)) linked = state
}

/** Begins the next line before the letter is inserted. */
export const nextLineKeys = new Plugin({
  props: {
    handleKeyDown: (view, event) => {
      const { doc, selection } = view.state
      const { ctrl, alt, meta } = pressedKey(event)
      const isBehind = view.state === linked && selection.from === textEnd(doc)
      const isLetter = /^[\p{L}\p{N}]$/u.test(event.key) && !ctrl && !alt && !meta
      if (isBehind && isLetter) pressKey(view, "Enter")
      return false
    },
  },
})
