/**
 * The files that the server doesn't have yet. All tabs share the list, which stands in the device's database:
 * local storage may come back from a crash without the last ones.
 */

import { isRecord } from "#shared/lib/isRecord.ts"
import { pause } from "#shared/lib/pause.ts"
import { createQueue } from "#shared/lib/queue.ts"
import { storedJson } from "../prefs/localValues.ts"
import { syncDatabase } from "../sync/syncDatabase.ts"

export interface PendingAsset {
  readonly id: string
  readonly mime: string
}

interface ListedAsset extends PendingAsset {
  /**
   * The server or a proxy has refused the file. It delays neither other uploads nor a sign-out, but this
   * device may have its only copy.
   */
  readonly isRefused: boolean
}

/** The list in the database as this page last read it, oldest first. */
let stored: readonly ListedAsset[] = []

/**
 * Changes that the database doesn't have yet, with null for files that need no upload any more. If it can't
 * take them, they are lost with the page.
 */
const unstored = new Map<string, ListedAsset | null>()

const listed = (): readonly ListedAsset[] => [
  ...stored.filter(({ id }) => !unstored.has(id)),
  ...[...unstored.values()].filter(asset => asset !== null),
]

export const pendingAssets = (): readonly PendingAsset[] =>
  listed().filter(({ isRefused }) => !isRefused)

export const refusedAssets = (): readonly PendingAsset[] =>
  listed().filter(({ isRefused }) => isRefused)

export const pendingAssetCount = (): number => pendingAssets().length
export const refusedAssetCount = (): number => refusedAssets().length

const inTurn = createQueue()
const longestMs = 3000

/** A database that is full or doesn't answer holds nothing up. */
const attempt = (work: () => Promise<unknown>): Promise<unknown> =>
  inTurn(() => Promise.race([work().catch(() => {}), pause(longestMs)]))

const readStored = async () => {
  const rows = await syncDatabase.getAll<PendingAsset & { readonly refused: number }>(
    "SELECT id, mime, refused FROM local_files ORDER BY rowid",
  )
  stored = rows.map(({ id, mime, refused }) => ({ id, mime, isRefused: refused === 1 }))
}

const storeChanges = async () => {
  const changes = [...unstored]
  if (!changes.length) return
  const removed = changes.flatMap(([id, asset]) => (asset ? [] : [[id]]))
  const added = changes.flatMap(([id, asset]) =>
    asset ? [[id, asset.mime, Number(asset.isRefused)]] : [],
  )
  await syncDatabase.writeTransaction(async tx => {
    await tx.executeBatch("DELETE FROM local_files WHERE id = ?", removed)
    await tx.executeBatch(
      `INSERT INTO local_files (id, mime, refused) VALUES (?, ?, ?)
      ON CONFLICT (id) DO UPDATE SET refused = excluded.refused`,
      added,
    )
  })
  await readStored()
  for (const [id, asset] of changes) if (unstored.get(id) === asset) unstored.delete(id)
}

const change = async (changes: Iterable<readonly [string, ListedAsset | null]>): Promise<void> => {
  for (const [id, asset] of changes) unstored.set(id, asset)
  await attempt(storeChanges)
}

/** Resolves once the database has the list. */
export const listAssets = (assets: readonly PendingAsset[]): Promise<void> => {
  const known = new Set(pendingAssets().map(({ id }) => id))
  const added = assets.filter(({ id }) => !known.has(id))
  return change(added.map(({ id, mime }) => [id, { id, mime, isRefused: false }]))
}

export const refuseAsset = ({ id, mime }: PendingAsset): Promise<void> =>
  change([[id, { id, mime, isRefused: true }]])

export const unlistAssets = (ids: readonly string[]): Promise<void> =>
  change(ids.map(id => [id, null]))

const earlierLists = ["plenk-os:pending-assets", "plenk-os:refused-assets"].map(key =>
  storedJson(key, (value): PendingAsset[] =>
    Array.isArray(value)
      ? value.flatMap(entry =>
          isRecord(entry) && typeof entry.id === "string" && typeof entry.mime === "string"
            ? [{ id: entry.id, mime: entry.mime }]
            : [],
        )
      : [],
  ),
)

/** Takes over what other tabs have listed, and what pages before 2027 have left in local storage. */
export const readUploadList = async (): Promise<void> => {
  await attempt(readStored)
  for (const earlier of earlierLists) {
    const assets = earlier.read()
    if (!assets.length) continue
    await listAssets(assets)
    if (!unstored.size) earlier.remove()
  }
}

/** Counts all files in the list, also before the database is opened for a user. */
export const countListedAssets = async (): Promise<number> => {
  await readUploadList()
  return listed().length
}
