/** Keys that nobody presses now: what was typed elsewhere does in a line what it would have done there. */
import type { EditorView } from "prosemirror-view"

/** Does what the rules of the keys say, where no key was pressed. False when none of them took it. */
export const pressKey = (view: EditorView, key: string, shiftKey = false): boolean => {
  const event = new KeyboardEvent("keydown", { key, shiftKey })
  return view.someProp("handleKeyDown", handle => handle(view, event)) ?? false
}

const keys: Readonly<Record<string, string>> = { "\n": "Enter", "\t": "Tab" }

/**
 * As if every character came from its key, with all that keys do. Only "@" is just a letter: what stands
 * behind it here would not reach the field that it opens.
 */
export const typeText = (view: EditorView, text: string): void => {
  for (const character of text) {
    if (character !== "@" && pressKey(view, keys[character] ?? character)) continue
    const { from, to } = view.state.selection
    const insert = () => view.state.tr.insertText(character, from, to).scrollIntoView()
    if (!view.someProp("handleTextInput", handle => handle(view, from, to, character, insert))) {
      view.dispatch(insert())
    }
  }
}
