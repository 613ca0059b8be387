import type { ObjectPart } from "../blocks/block.ts"
import type { CaretSnapshot, OutlineState, UndoDirection } from "./outlineState.ts"

/** The functions that the store calls in the editor and the screens. Start-up sets each of them once. */

interface EditorCaret {
  readonly id: string
  readonly offset: number
  /** An input method is composing text, and would break off if the caret moved. */
  readonly isComposing?: boolean
}

/** The caret in the editor, or null while no editor has it. */
type CaretReader = () => EditorCaret | null

/** What an undo or redo has brought back in a place that may be out of sight. */
export type Restored =
  /** A part that is not shown under its pane. */
  | {
      readonly kind: "part"
      readonly pane: string
      readonly objectId: string
      readonly part: ObjectPart
    }
  /** The caret, in a block outside of the block that its pane is zoomed into. */
  | { readonly kind: "outsideZoom"; readonly pane: string; readonly caret: CaretSnapshot }
  /** Selected blocks. A caret needs no such help, since the editor scrolls to it. */
  | { readonly kind: "selected"; readonly pane: string; readonly id: string }

export interface HistoryFailure {
  /** The note whose step was to be taken. */
  readonly objectId: string
  readonly direction: UndoDirection
  readonly why: /** The step no longer fits, and is passed over from now on. */
    | "hasChanged"
    /** The step was undone or redone as far as it still fits. */
    | "hasChangedInPart"
    /** The step would change something out of sight, right after another step was refused. */
    | "isElsewhere"
    | { readonly notNow: unknown }
}

let readCaret: CaretReader = () => null
/** Gives the keys to the text that has the caret. */
export let focusText: () => void = () => {}
export let showRestored: (restored: Restored) => void = () => {}
export let historyFailed: (failure: HistoryFailure) => void = () => {}

export const setCaretReader = (reader: CaretReader): void => {
  readCaret = reader
}

export const setFocusText = (focus: typeof focusText): void => {
  focusText = focus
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
  if (selection) {
    const { pane, anchor, head } = selection
    return { selection: { pane, anchor, head } }
  }
  if (!editing) return null
  const caret = readCaret()
  return { editing: { ...editing, caret: caret?.id === editing.id ? caret.offset : "end" } }
}
