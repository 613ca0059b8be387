/** Stores the pictures and drawings of an import, several at the same time, since the disk takes longest. */
import { createHash } from "node:crypto"
import type { ReadAsset } from "../assets/assetStore.ts"
import type { Ask } from "./mainThreadCalls.ts"

const mostAtOnce = 32
const mostBytesAtOnce = 16 * 1024 ** 2

export const createAssetWriter = async (ask: Ask) => {
  /** The ids of all files that the account has, or will have with the next ones. */
  const known = new Set(await ask("listAssets", undefined))
  let waiting: ReadAsset[] = []
  let size = 0
  let storing = Promise.resolve()
  /** Begins to store the files that wait, once the ones before them are stored. */
  const storeWaiting = async (): Promise<void> => {
    const files = waiting
    waiting = []
    size = 0
    await storing
    if (files.length > 0) storing = ask("storeAssets", files)
  }
  return {
    has: (id: string): boolean => known.has(id),
    /** Resolves once all files are stored. */
    flush: async (): Promise<void> => {
      await storeWaiting()
      await storing
    },
    /** Returns the file's id. The file is stored with the next ones, while others are read. */
    add: async (bytes: Buffer, mime: string): Promise<string> => {
      const id = createHash("sha256").update(bytes).digest("hex")
      if (known.has(id)) return id
      known.add(id)
      waiting.push({ id, mime, bytes })
      size += bytes.length
      if (waiting.length >= mostAtOnce || size >= mostBytesAtOnce) await storeWaiting()
      return id
    },
  }
}

export type AssetWriter = Awaited<ReturnType<typeof createAssetWriter>>
