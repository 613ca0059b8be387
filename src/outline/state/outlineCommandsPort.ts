/** Lets the editor's keys run commands of the outline, which belongs to a higher layer. */
import type { HandledCommandId } from "#core/navigation/keys/commandTable.ts"
import type { EditingState } from "#model/store/outlineState.ts"

/** `foldAll` has a single key, which the page and the selection handle by themselves. */
export type OutlineCommand = HandledCommandId | "foldAll"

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
