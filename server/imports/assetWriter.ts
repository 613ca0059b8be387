/** Stores the pictures and drawings of an import, several at the same time, since the disk takes longest. */
import { createHash, randomUUID } from "node:crypto"
import { mkdir, writeFile } from "node:fs/promises"
import { join } from "node:path"
import type { WrittenAsset } from "../assets/assetStore.ts"
import type { ImportTask } from "./runImport.ts"
import type { Ask } from "./serverCalls.ts"

const mostAtOnce = 32
const mostBytesAtOnce = 16 * 1024 ** 2

interface ReadAsset {
  readonly id: string
  readonly mime: string
  readonly bytes: Buffer
}

export const createAssetWriter = async ({ partsFolder }: ImportTask, ask: Ask) => {
  // It is there already if the import began again with more memory.
  await mkdir(partsFolder, { recursive: true, mode: 0o700 })
  /** The ids of all files that the account has, or will have with the next ones. */
  const known = new Set(await ask("listAssets", undefined))
  let waiting: ReadAsset[] = []
  let size = 0
  let storing = Promise.resolve()
  const write = async ({ id, mime, bytes }: ReadAsset): Promise<WrittenAsset> => {
    const part = join(partsFolder, randomUUID())
    // Flushed before it gets its name, so that a power cut leaves no incomplete file under an id.
    await writeFile(part, bytes, { flush: true, mode: 0o600 })
    return { id, mime, size: bytes.length, part }
  }
  const store = async (files: readonly ReadAsset[]): Promise<void> =>
    ask("storeAssets", await Promise.all(files.map(write)))
  /** Begins to store the files that wait, once the ones before them are stored. */
  const storeWaiting = async (): Promise<void> => {
    const files = waiting
    waiting = []
    size = 0
    await storing
    if (files.length > 0) storing = store(files)
    // The next large file waits, since both together could take too much memory.
    if (files.some(({ bytes }) => bytes.length > mostBytesAtOnce)) await storing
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
