/** Keeps import packages on the disk while they arrive in parts and until they are imported. */
import { createHash } from "node:crypto"
import { createWriteStream, mkdirSync } from "node:fs"
import { open, rm } from "node:fs/promises"
import { dirname, join } from "node:path"
import type { Readable } from "node:stream"
import { pipeline } from "node:stream/promises"
import { perStore } from "../store/perStore.ts"

export const partBytes = 8 * 1024 * 1024

interface ReceivedPart {
  readonly partNumber: number
  readonly etag: string
}

export const partCount = (size: number): number => Math.ceil(size / partBytes)

const sizeOfPart = (size: number, partNumber: number): number =>
  Math.min(partBytes, size - (partNumber - 1) * partBytes)

export const packagesOf = perStore(({ db }) => {
  const folder = join(dirname(db.name), "imports")
  mkdirSync(folder, { recursive: true, mode: 0o700 })
  db.exec(`CREATE TABLE IF NOT EXISTS import_parts (
    job_id TEXT NOT NULL, part INTEGER NOT NULL, etag TEXT NOT NULL, PRIMARY KEY (job_id, part)
  ) WITHOUT ROWID`)
  const list = db.prepare<[string], ReceivedPart>(
    "SELECT part AS partNumber, etag FROM import_parts WHERE job_id = ? ORDER BY part",
  )
  const note = db.prepare(
    "INSERT OR REPLACE INTO import_parts (job_id, part, etag) VALUES (?, ?, ?)",
  )
  const forgetPart = db.prepare("DELETE FROM import_parts WHERE job_id = ? AND part = ?")
  const forget = db.prepare("DELETE FROM import_parts WHERE job_id = ?")
  /** The id is one that the server made: it is looked up before it comes here. */
  const pathOf = (jobId: string) => join(folder, `${jobId}.package`)

  return {
    pathOf,
    parts: (jobId: string): readonly ReceivedPart[] => list.all(jobId),
    /** Writes a part at its place. Null when it isn't as long as it has to be. */
    receive: async (
      jobId: string,
      size: number,
      partNumber: number,
      bytes: Readable,
    ): Promise<string | null> => {
      const expected = sizeOfPart(size, partNumber)
      const hash = createHash("sha256")
      let length = 0
      const measure = async function* (chunks: AsyncIterable<Buffer>) {
        for await (const chunk of chunks) {
          length += chunk.length
          if (length > expected) return
          hash.update(chunk)
          yield chunk
        }
      }
      await (await open(pathOf(jobId), "a", 0o600)).close()
      // What stood there is gone from the first byte on.
      forgetPart.run(jobId, partNumber)
      const start = (partNumber - 1) * partBytes
      await pipeline(
        bytes,
        measure,
        createWriteStream(pathOf(jobId), { flags: "r+", start, flush: true }),
      )
      if (length !== expected) return null
      const etag = `"${hash.digest("hex")}"`
      note.run(jobId, partNumber, etag)
      return etag
    },
    remove: async (jobId: string): Promise<void> => {
      forget.run(jobId)
      await rm(pathOf(jobId), { force: true })
    },
  }
})
