import type { EditorView } from "prosemirror-view"

/** Does what the rules of the keys say, where no key was pressed. False when none of them took it. */
export const pressKey = (view: EditorView, key: string, shiftKey = false): boolean => {
  const event = new KeyboardEvent("keydown", { key, shiftKey })
  return view.someProp("handleKeyDown", handle => handle(view, event)) ?? false
}
