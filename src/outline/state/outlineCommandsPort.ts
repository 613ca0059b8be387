/** Lets the editor's keys run commands of the outline, which belongs to a higher layer. */
import type { EditingState } from "#model/store/outlineState.ts"

export type OutlineCommand =
  | "collapse"
  | "expand"
  | "toggleFold"
  | "foldAll"
  | "selectAll"
  | "zoomIn"
  | "zoomOut"
  | "moveUp"
  | "moveDown"
  | "followLink"
  | "followLinkRight"

/**
 * The block with the caret, and the caret to keep. Without a target a command acts on the
 * selection.
 */
export type CommandTarget = Omit<EditingState, "pane">

/** Returns whether there was something to act on. */
type RunOutlineCommand = (command: OutlineCommand, pane: string, target?: CommandTarget) => boolean

export let runOutlineCommand: RunOutlineCommand = () => false

/** Called by start-up. */
export const setOutlineCommands = (run: RunOutlineCommand): void => {
  runOutlineCommand = run
}
