/** Sends keys and pastes to the editor that were meant for it, but went elsewhere. */
import type { EditorView } from "prosemirror-view"
import { isInside } from "#shared/lib/overlays.ts"
import { typeInField } from "#shared/lib/typeInField.ts"

/** Runs the handlers of a key that was pressed elsewhere. False if none handles it. */
export const playKey = (view: EditorView, pressed: KeyboardEventInit): boolean => {
  const event = new KeyboardEvent("keydown", pressed)
  return view.someProp("handleKeyDown", handle => handle(view, event)) ?? false
}

export const pressKey = (view: EditorView, key: string, shiftKey = false): boolean =>
  playKey(view, { key, shiftKey })

/** Types a text into the editor, with the effect of each key. */
export const typeText = (view: EditorView, text: string): void => {
  for (const character of text) {
    const { activeElement } = document
    // An "@" opens a list whose field takes the next letters.
    if (isInside(activeElement, ["input", "textarea"])) typeInField(activeElement!, character)
    else typeCharacter(view, character)
  }
}

const typeCharacter = (view: EditorView, character: string): void => {
  if (pressKey(view, character === "\n" ? "Enter" : character)) return
  const { from, to } = view.state.selection
  const insert = () => view.state.tr.insertText(character, from, to).scrollIntoView()
  if (!view.someProp("handleTextInput", handle => handle(view, from, to, character, insert))) {
    view.dispatch(insert())
  }
}

export const pasteData = (view: EditorView, clipboardData: DataTransfer): void => {
  const event = new ClipboardEvent("paste", { cancelable: true })
  // Firefox ignores clipboard data that is given to the constructor.
  Object.defineProperty(event, "clipboardData", { value: clipboardData })
  view.someProp("handleDOMEvents", handlers => handlers.paste?.(view, event))
}
