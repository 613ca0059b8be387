import type { ObjectPart } from "../blocks/block.ts"
import type { CaretSnapshot, OutlineState } from "./outlineState.ts"

/** What the store needs of the editor and the screens. Start-up installs each once. */

interface EditorCaret {
  readonly id: string
  readonly offset: number
  /** An input method is at work, and would be broken off if the text went elsewhere. */
  readonly isComposing?: boolean
}

/** The caret in the editor; null while it is in none. */
type CaretReader = () => EditorCaret | null
type OpenPartPane = (basePane: string, objectId: string, part: ObjectPart) => void
type LeaveZoom = (pane: string, caret: CaretSnapshot) => void
type ShowBlock = (pane: string, id: string) => void

interface HistoryFailure {
  /** Absent when the step was lost already, as another device had changed the note. */
  readonly error?: unknown
  readonly objectId: string
  readonly part: ObjectPart
  readonly direction: "undo" | "redo"
}

let readCaret: CaretReader = () => null
export let openPartPane: OpenPartPane = () => {}
export let leaveZoom: LeaveZoom = () => {}
export let showReselected: ShowBlock = () => {}
export let historyFailed: (failure: HistoryFailure) => void = () => {}

export const setCaretReader = (reader: CaretReader): void => {
  readCaret = reader
}

/** Called when an undo or redo changed a part that is not shown under its pane. */
export const setOpenPartPane = (open: OpenPartPane): void => {
  openPartPane = open
}

/** Called when an undo or redo put the caret beside the block that its pane is zoomed into. */
export const setLeaveZoom = (leave: LeaveZoom): void => {
  leaveZoom = leave
}

/** Called when an undo or redo selected blocks again. The editor comes into sight by itself. */
export const setShowReselected = (show: ShowBlock): void => {
  showReselected = show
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
