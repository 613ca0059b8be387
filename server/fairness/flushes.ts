/** Files are written to the disk here, a few at a time, since all reading of files waits behind that. */
import { open } from "node:fs/promises"
import { createLanes } from "./lanes.ts"

/** Does work that flushes files, in turns by its owner. */
export const flushInTurn = createLanes({ places: 2, shareMs: Infinity, limitMs: Infinity })

/** Writes a file, or a folder's list of files, to the disk. */
export const flush = async (path: string, flags: "r" | "r+"): Promise<void> => {
  const handle = await open(path, flags)
  await handle.sync().finally(() => handle.close())
}
