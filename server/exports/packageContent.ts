import { Readable } from "node:stream"
import type Database from "better-sqlite3"
import type { ZipFile } from "yazl"
import type { LibraryNote } from "#exchange/library/libraryNotes.ts"

export interface Library {
  readonly db: Database.Database
  readonly spaceId: string
  /** By id, the oldest first. */
  readonly objects: ReadonlyMap<string, LibraryNote>
  /** The names of the uploaded files in the package, by their ids. */
  readonly files: ReadonlyMap<string, string>
}

const chunkLength = 65_536

/** Joins short texts to chunks. More are only made after a chunk was written. */
export function* inChunks(texts: Iterable<string>): Generator<Buffer> {
  let chunk = ""
  for (const text of texts) {
    chunk += text
    if (chunk.length < chunkLength) continue
    yield Buffer.from(chunk)
    chunk = ""
  }
  if (chunk) yield Buffer.from(chunk)
}

/**
 * Adds a file that is made when the package has reached it. An error in it ends the package; an uncaught
 * one would end the whole server.
 */
export const addMadeFile = (
  zip: ZipFile,
  path: string,
  make: () => Iterable<Buffer> | AsyncIterable<Buffer>,
  mtime = new Date(),
): void =>
  zip.addReadStreamLazy(path, { compress: true, mtime }, give => {
    const stream = Readable.from(make(), { objectMode: false })
    stream.on("error", error => zip.emit("error", error))
    give(null, stream)
  })
