/** How the editor's keys reach the commands of the outline around it. */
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

/** The block being edited, with the caret to keep. Without one a command takes the selection. */
export type CommandTarget = Omit<EditingState, "pane">

/** True when the command had something to act on. */
type RunOutlineCommand = (command: OutlineCommand, pane: string, target?: CommandTarget) => boolean

export let runOutlineCommand: RunOutlineCommand = () => false

/** Called once by start-up. */
export const setOutlineCommands = (run: RunOutlineCommand): void => {
  runOutlineCommand = run
}
