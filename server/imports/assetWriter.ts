/** Stores the pictures and drawings of an import, several at the same time, since the disk takes longest. */
import { createHash } from "node:crypto"
import type { Ask, ImportedAsset } from "./mainThreadCalls.ts"

const mostAtOnce = 8
const mostBytesAtOnce = 16 * 1024 ** 2

export const createAssetWriter = (ask: Ask) => {
  let waiting = new Map<string, ImportedAsset>()
  let size = 0
  /** Resolves once all files are stored. */
  const flush = async (): Promise<void> => {
    const files = [...waiting.values()]
    waiting = new Map()
    size = 0
    if (files.length > 0) await ask("storeAssets", files)
  }
  return {
    flush,
    /** Returns the file's id. The file is stored with the next ones. */
    add: async (bytes: Buffer, mime: string): Promise<string> => {
      const id = createHash("sha256").update(bytes).digest("hex")
      if (waiting.has(id) || (await ask("hasAsset", id))) return id
      waiting.set(id, { id, mime, bytes })
      size += bytes.length
      if (waiting.size >= mostAtOnce || size >= mostBytesAtOnce) await flush()
      return id
    },
  }
}

export type AssetWriter = ReturnType<typeof createAssetWriter>
