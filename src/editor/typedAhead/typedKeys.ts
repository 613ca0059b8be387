/** Sends keys and pastes to the editor that were meant for it, but went elsewhere. */
import type { EditorView } from "prosemirror-view"

/** Runs the handlers of a key. False if none handles it. */
export const pressKey = (view: EditorView, key: string, shiftKey = false): boolean => {
  const event = new KeyboardEvent("keydown", { key, shiftKey })
  return view.someProp("handleKeyDown", handle => handle(view, event)) ?? false
}

const keys: Readonly<Record<string, string>> = { "\n": "Enter", "\t": "Tab" }

/**
 * Types a text into the editor, with the effect of each key. "@" is only inserted, since the letters
 * behind it couldn't reach the field that it opens.
 */
export const typeText = (view: EditorView, text: string): void => {
  for (const character of text) {
    const isAtSign = character === "@"
    if (!isAtSign && pressKey(view, keys[character] ?? character)) continue
    const { from, to } = view.state.selection
    const insert = () => view.state.tr.insertText(character, from, to).scrollIntoView()
    const isHandled =
      !isAtSign &&
      view.someProp("handleTextInput", handle => handle(view, from, to, character, insert))
    if (!isHandled) view.dispatch(insert())
  }
}

export const pasteData = (view: EditorView, clipboardData: DataTransfer): void => {
  const event = new ClipboardEvent("paste", { clipboardData, cancelable: true })
  view.someProp("handleDOMEvents", handlers => handlers.paste?.(view, event))
}
