import { flushSync } from "react-dom"
import { type InsertTarget, insertMediaBlocks, reportMediaError } from "#data/assets/importFiles.ts"
import type { BlockSpec } from "#model/blocks/block.ts"

/**
 * Puts in what a dialog was asked for, and answers its id. The dialog closes first: it would take the
 * focus back from the text, where one goes on writing.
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
