/** What the shared editor hands over to its keys, menus and toolbar. `installEditor` fills it. */
import type { EditorView } from "prosemirror-view"

export interface EditorHooks {
  /** Answers whether the key was taken. */
  readonly keyDown: (id: string, view: EditorView, event: KeyboardEvent) => boolean
  /** Answers whether the clipboard was taken. */
  readonly paste: (id: string, view: EditorView, clipboard: DataTransfer | null) => boolean
  /** Answers whether the input was taken. */
  readonly beforeInput: (id: string, view: EditorView, event: InputEvent) => boolean

  /** Called after every change of the text or the selection, when the store has the text. */
  readonly updateSuggestions: (view: EditorView, id: string) => void
  readonly showToolbar: (view: EditorView, id: string) => void
  readonly closeMenus: () => void
  readonly closeToolbar: () => void
}

export let editorHooks: EditorHooks = {
  keyDown: () => false,
  paste: () => false,
  beforeInput: () => false,
  updateSuggestions: () => {},
  showToolbar: () => {},
  closeMenus: () => {},
  closeToolbar: () => {},
}

export const setEditorHooks = (hooks: Partial<EditorHooks>): void => {
  editorHooks = { ...editorHooks, ...hooks }
}
