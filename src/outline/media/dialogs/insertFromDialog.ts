import { flushSync } from "react-dom"
import { type InsertTarget, insertMediaBlocks, reportMediaError } from "#data/assets/importFiles.ts"
import type { BlockSpec } from "#model/blocks/block.ts"

/**
 * Inserts the block that a dialog was opened for, and returns its id. Closes the dialog first,
 * which would otherwise take the focus from the text.
 */
export const insertFromDialog = (
  target: InsertTarget,
  block: BlockSpec,
  close: () => void,
): string | undefined => {
  flushSync(close)
  try {
    return flushSync(() => insertMediaBlocks(target, [block]))
  } catch (error) {
    reportMediaError(error)
    return undefined
  }
}
