import type { ObjectPart } from "../blocks/block.ts"
import type { CaretSnapshot, HistoryDirection, OutlineState } from "./outlineState.ts"

/** What the store needs of the editor and the screens. Start-up installs each once. */

interface EditorCaret {
  readonly id: string
  readonly offset: number
  /** An input method is at work, and would be broken off if the text went elsewhere. */
  readonly isComposing?: boolean
}

/** The caret in the editor; null while it is in none. */
type CaretReader = () => EditorCaret | null

/** What an undo or redo has put back where it may be out of sight. */
export type Restored =
  /** A part that is not shown under its pane. */
  | {
      readonly kind: "part"
      readonly pane: string
      readonly objectId: string
      readonly part: ObjectPart
    }
  /** The caret, beside the block that its pane is zoomed into. */
  | { readonly kind: "outsideZoom"; readonly pane: string; readonly caret: CaretSnapshot }
  /** Selected blocks. The editor comes into sight by itself. */
  | { readonly kind: "selected"; readonly pane: string; readonly id: string }

export interface HistoryFailure {
  /** The note whose step was to be taken. */
  readonly objectId: string
  readonly part: ObjectPart
  readonly direction: HistoryDirection
  readonly why: /** The step no longer fits, and is passed over from now on. */
    | "hasChanged"
    /** It was taken where it still fits. */
    | "hasChangedInPart"
    /** It would change what nobody sees, right after another one was refused. */
    | "isElsewhere"
    | { readonly notNow: unknown }
}

let readCaret: CaretReader = () => null
export let showRestored: (restored: Restored) => void = () => {}
export let historyFailed: (failure: HistoryFailure) => void = () => {}

export const setCaretReader = (reader: CaretReader): void => {
  readCaret = reader
}

export const setShowRestored = (show: typeof showRestored): void => {
  showRestored = show
}

export const setHistoryFailureHandler = (handler: (failure: HistoryFailure) => void): void => {
  historyFailed = handler
}

export const isComposing = (): boolean => readCaret()?.isComposing ?? false

export const captureCaret = ({
  selection,
  editing,
}: Pick<OutlineState, "selection" | "editing">): CaretSnapshot | null => {
  if (selection) return { selection }
  if (!editing) return null
  const caret = readCaret()
  return { editing: { ...editing, caret: caret?.id === editing.id ? caret.offset : "end" } }
}
