/** Reads the log of operations (see `rowStore.ts`) in the format of the sync client. */
import { deserialize, serialize } from "bson"
import { perStore, type Store } from "../store/openStore.ts"

/** The state of a bucket. Devices compare it with their own. */
export interface BucketState {
  readonly checksum: number
  readonly count: number
  readonly lastOp: number
}

export const emptyBucket: BucketState = { checksum: 0, count: 0, lastOp: 0 }

interface DataLine {
  /** A BSON document. */
  readonly line: Buffer
  readonly nextAfter: number
  /**
   * True if a row has changed again after the checkpoint, so that its operation is missing here. The
   * device must wait for the next checkpoint.
   */
  readonly torn: boolean
}

export interface OpReader {
  bucket(name: string): BucketState
  lastOp(): number
  /**
   * The operations of a bucket after `after` and up to the checkpoint `upTo`, as many as fit into `bytes`.
   */
  read(name: string, wireName: string, after: number, upTo: number, bytes?: number): DataLine
}

/** Devices take a while for each line, so few long lines sync several times faster than many short ones. */
const maxEntries = 20_000
const maxBytes = 16 * 1024 * 1024
/** Operations that were replaced take no room in a line, but some time to read. */
const maxOps = 100_000

interface OpRow {
  readonly op_id: number
  readonly checksum: number
  readonly replaced_by: number | null
  readonly entry: Buffer | null
}

/** A BSON document or array made of its elements: the size, the elements and a closing zero. */
const bsonDocument = (parts: readonly Buffer[]): Buffer => {
  const size = parts.reduce((sum, part) => sum + part.length, 5)
  const document = Buffer.allocUnsafe(size)
  let at = document.writeInt32LE(size)
  for (const part of parts) at += part.copy(document, at)
  document[at] = 0
  return document
}

const documentKey = (name: string | number): Buffer => Buffer.from(`\x03${name}\0`)
const arrayKey = (name: string): Buffer => Buffer.from(`\x04${name}\0`)
/** The elements of a document without its frame, to be joined with others. */
const elements = (document: object): Buffer => {
  const bytes = Buffer.from(serialize(document))
  return bytes.subarray(4, -1)
}

/** Where servers before 31 December 2026 have cut long entries. */
const cutAt = 17 * 1024 * 1024

/** A device that gets an entry which it can't read would sync nothing any more. */
const isReadable = (entry: Buffer): boolean => {
  if (entry.length <= cutAt) return true
  try {
    deserialize(entry)
    return true
  } catch {
    return false
  }
}

export const createOpReader = (store: Store): OpReader => {
  const bucket = store.db.prepare<[string], BucketState>(
    "SELECT checksum, count, last_op AS lastOp FROM buckets WHERE name = ?",
  )
  const lastOp = store.db.prepare<[], number | null>("SELECT max(op_id) FROM ops").pluck()
  // Names the index, since SQLite would otherwise go through the operations of all buckets.
  const ops = store.db.prepare<[string, number, number, number], OpRow>(
    `SELECT op_id, checksum, replaced_by, entry FROM ops INDEXED BY ops_bucket
     WHERE bucket = (SELECT id FROM buckets WHERE name = ?) AND op_id > ? AND op_id <= ?
     ORDER BY op_id LIMIT ?`,
  )

  return {
    bucket: name => bucket.get(name) ?? emptyBucket,
    lastOp: () => lastOp.get() ?? 0,
    read: (name, wireName, after, upTo, wantedBytes = maxBytes) => {
      const limit = Math.min(wantedBytes, maxBytes)
      const entries: Buffer[] = []
      let bytes = 0
      let scanned = 0
      let nextAfter = after
      let torn = false
      // Replaced operations in a row are sent as one, with the sum of their checksums.
      let skipped = 0
      let skippedChecksum = 0
      const add = (entry: Buffer) => {
        entries.push(documentKey(entries.length), entry)
        bytes += entry.length
      }
      const flushSkipped = () => {
        if (skipped > 0) {
          const checksum = skippedChecksum % 2 ** 32
          add(Buffer.from(serialize({ op_id: String(nextAfter), op: "MOVE", checksum })))
        }
        skipped = skippedChecksum = 0
      }
      let full = false
      for (const op of ops.iterate(name, after, upTo, maxOps)) {
        scanned++
        if (op.entry && isReadable(op.entry)) {
          flushSkipped()
          add(op.entry)
        } else {
          skipped++
          skippedChecksum += op.checksum
          torn ||= (op.replaced_by ?? 0) > upTo
        }
        nextAfter = op.op_id
        full = bytes >= limit || entries.length >= 2 * maxEntries || scanned === maxOps
        if (full) break
      }
      flushSkipped()
      const head = elements({
        bucket: wireName,
        after: String(after),
        next_after: String(nextAfter),
        has_more: full && nextAfter < upTo,
      })
      const data = [head, arrayKey("data"), bsonDocument(entries)]
      return { line: bsonDocument([documentKey("data"), bsonDocument(data)]), nextAfter, torn }
    },
  }
}

export const lastOp = perStore(({ db }) =>
  db.prepare<[], number | null>("SELECT max(op_id) FROM ops").pluck(),
)
