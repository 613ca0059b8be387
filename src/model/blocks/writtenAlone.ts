import type { Block } from "./block.ts"

let lastHeard: () => number | null = () => null

/** The answer is when this device last heard of the others, or null while it is connected to them. */
export const setLastHeard = (answer: () => number | null): void => {
  lastHeard = answer
}

/** Whether the block was made here, with nobody else knowing of it yet. */
export const isWrittenAlone = (block: Block | undefined): boolean => {
  const since = lastHeard()
  return block !== undefined && since !== null && block.createdAt > since
}
