import { createHash, randomUUID } from "node:crypto"
import { createWriteStream, mkdirSync, rmSync } from "node:fs"
import { rename, rm, stat } from "node:fs/promises"
import { dirname, join } from "node:path"
import type { Readable } from "node:stream"
import { pipeline } from "node:stream/promises"
import { fileSizeLimit } from "#exchange/serverTerms.ts"
import { isAssetId } from "#model/links/mediaFiles.ts"
import { flush, flushInTurn } from "../fairness/flushes.ts"
import { commitTogether } from "../fairness/groupCommit.ts"
import { ownerOf } from "../fairness/owners.ts"
import { nextTurn } from "../fairness/turns.ts"
import { perStore, type Store } from "../store/openStore.ts"

export class AssetTooLarge extends Error {}

interface AssetInfo {
  readonly size: number
  readonly mime: string
}

export interface StoredAsset extends AssetInfo {
  readonly id: string
  readonly path: string
}

/** A file that the server has written itself, and whose id it has computed from the bytes. */
export interface WrittenAsset extends AssetInfo {
  readonly id: string
  /** Where it lies until it gets its name. */
  readonly part: string
}

/** The folder for files that have yet to arrive in full. The server empties it when it starts. */
export const incomingIn = (databaseFile: string): string =>
  join(dirname(databaseFile), "assets", "incoming")

interface AssetRow extends AssetInfo {
  /** 1 once the account has sent bytes that match the id. */
  readonly received: number
  readonly completed_at: string | null
}

/**
 * Uploaded files, each stored once under the SHA-256 of its bytes. An account can only read files that it
 * has uploaded itself, since a digest can be known without the file.
 */
interface AssetStore {
  has(accountId: string, id: string): Promise<boolean>
  /** Announces an upload, which `receive` then expects. */
  expect(accountId: string, id: string, info: AssetInfo): Promise<void>
  isExpected(accountId: string, id: string): boolean
  /** Stores the bytes if their digest is the id. Otherwise drops them without an error. */
  receive(accountId: string, id: string, bytes: Readable): Promise<void>
  /** Ends an upload. False if the announced file hasn't arrived in full. */
  complete(accountId: string, id: string): Promise<boolean>
  /** Takes over files with one write to the database for all of them. */
  add(accountId: string, files: readonly WrittenAsset[]): Promise<void>
  list(accountId: string): Promise<StoredAsset[]>
  find(accountId: string, id: string): Promise<(AssetInfo & { readonly path: string }) | null>
}

const openAssetStore = (store: Store): AssetStore => {
  const { db } = store
  const folder = join(dirname(db.name), "assets")
  const incoming = incomingIn(db.name)
  // Files whose upload was interrupted when the server ended.
  rmSync(incoming, { recursive: true, force: true })
  mkdirSync(incoming, { recursive: true, mode: 0o700 })
  db.exec(`CREATE TABLE IF NOT EXISTS assets (
    account_id TEXT NOT NULL, id TEXT NOT NULL, size INTEGER NOT NULL, mime TEXT NOT NULL,
    received INTEGER NOT NULL DEFAULT 0, completed_at TEXT, PRIMARY KEY (account_id, id)
  ) WITHOUT ROWID`)

  const select = db.prepare<[string, string], AssetRow>(
    "SELECT * FROM assets WHERE account_id = ? AND id = ?",
  )
  const completed = db
    .prepare<[string], string>(
      "SELECT id FROM assets WHERE account_id = ? AND completed_at IS NOT NULL",
    )
    .pluck()
  const announce = db.prepare(
    `INSERT INTO assets (account_id, id, size, mime) VALUES (?, ?, ?, ?)
    ON CONFLICT DO UPDATE SET size = excluded.size, mime = excluded.mime WHERE completed_at IS NULL`,
  )
  const markReceived = db.prepare("UPDATE assets SET received = 1 WHERE account_id = ? AND id = ?")
  const markComplete = db.prepare(
    "UPDATE assets SET completed_at = ? WHERE account_id = ? AND id = ? AND completed_at IS NULL",
  )
  const addRow = db.prepare(
    `INSERT INTO assets (account_id, id, size, mime, received, completed_at) VALUES (?, ?, ?, ?, 1, ?)
    ON CONFLICT DO UPDATE SET size = excluded.size, mime = excluded.mime, received = 1,
      completed_at = excluded.completed_at`,
  )

  const pathOf = (id: string) => {
    if (!isAssetId(id)) throw new Error("not an asset id")
    return join(folder, id)
  }
  /**
   * Writes the folder's list of files to the disk. Otherwise a power cut could lose a new file that the
   * database already names.
   */
  const flushFolder = async () => {
    // Windows can't flush folders, and doesn't need it.
    if (process.platform === "win32") return
    await flush(folder, "r")
  }
  const storedSize = async (id: string) => (await stat(pathOf(id)).catch(() => null))?.size ?? null

  const find: AssetStore["find"] = async (accountId, id) => {
    const row = select.get(accountId, id)
    if (!row?.completed_at || (await storedSize(id)) !== row.size) return null
    return { size: row.size, mime: row.mime, path: pathOf(id) }
  }

  return {
    find,
    list: async accountId => {
      const found: StoredAsset[] = []
      // One after another, since others' files wait behind them.
      for (const id of completed.all(accountId)) {
        const asset = await find(accountId, id)
        if (asset) found.push({ id, ...asset })
      }
      return found
    },
    has: async (accountId, id) => (await find(accountId, id)) !== null,
    expect: async (accountId, id, { size, mime }) => {
      await commitTogether(store, accountId, () => announce.run(accountId, id, size, mime))
    },
    isExpected: (accountId, id) => select.get(accountId, id) !== undefined,
    receive: async (accountId, id, bytes) => {
      const part = join(incoming, randomUUID())
      const owner = ownerOf(store, accountId)
      const hash = createHash("sha256")
      let size = 0
      const measure = async function* (chunks: AsyncIterable<Buffer>) {
        for await (const chunk of chunks) {
          await nextTurn(owner)
          size += chunk.length
          if (size > fileSizeLimit) throw new AssetTooLarge()
          hash.update(chunk)
          yield chunk
        }
      }
      try {
        await pipeline(bytes, measure, createWriteStream(part, { mode: 0o600 }))
        if (hash.digest("hex") !== id) return
        await flushInTurn(owner, async () => {
          // Flushed before it gets its name, so that a power cut leaves no incomplete file under an id.
          await flush(part, "r+")
          await rename(part, pathOf(id))
          await flushFolder()
        })
        await commitTogether(store, accountId, () => markReceived.run(accountId, id))
      } finally {
        await rm(part, { force: true })
      }
    },
    complete: async (accountId, id) => {
      const row = select.get(accountId, id)
      if (!row?.received || (await storedSize(id)) !== row.size) return false
      const now = new Date().toISOString()
      await commitTogether(store, accountId, () => markComplete.run(now, accountId, id))
      return true
    },
    add: async (accountId, files) => {
      await Promise.all(files.map(({ id, part }) => rename(part, pathOf(id))))
      await flushFolder()
      const now = new Date().toISOString()
      db.transaction(() => {
        for (const { id, mime, size } of files) addRow.run(accountId, id, size, mime, now)
      })()
    },
  }
}

export const assetsOf = perStore(openAssetStore)
