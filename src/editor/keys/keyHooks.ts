/** What the keys and pastes of the editor need of its menus, cards and toolbar, which install it. */
import type { EditorState } from "prosemirror-state"
import type { EditorView } from "prosemirror-view"

/** What a key does in an open menu; null when the menu is closed or lets the key pass to the block. */
export type MenuKey = (view: EditorView, event: KeyboardEvent) => (() => void) | null

export interface KeyHooks {
  /** Asked one after the other: the choice of how to show a pasted link, the calendar, the lists. */
  readonly menuKeys: readonly MenuKey[]
  /** Offers objects to link to, for the selection or for an "@" that was just typed. */
  readonly openSuperLink:
    | ((view: EditorView, state: EditorState, id: string, atSign: boolean) => void)
    | null
  /** Shows the address field of the open toolbar. */
  readonly editSelectionLink: () => void
  /** How to edit the link at the caret; null when there is none. */
  readonly linkEditorAtCaret: (view: EditorView, state: EditorState) => (() => void) | null
  /** Asks how to show the address that was just pasted into an empty block. */
  readonly openLinkMenu: (view: EditorView, id: string, address: string) => void
}

export let keyHooks: KeyHooks = {
  menuKeys: [],
  openSuperLink: null,
  editSelectionLink: () => {},
  linkEditorAtCaret: () => null,
  openLinkMenu: () => {},
}

export const setKeyHooks = (hooks: Partial<KeyHooks>): void => {
  keyHooks = { ...keyHooks, ...hooks }
}
