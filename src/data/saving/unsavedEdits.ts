/**
 * A page that is being closed has no time left for the database, but it can still write to local
 * storage. What it could not save goes there, and the next page brings it into the database.
 */
import { outlineStore } from "#model/store/outlineStore.ts"
import { safeLocalStorage, storedJson } from "../prefs/localValues.ts"
import { type BlockRow, keepEqualJsonText } from "../rows/rowMappers.ts"
import { dataStore } from "../store/dataStore.ts"
import { sameBlockRow } from "../store/snapshots.ts"
import { currentUserId } from "../sync/currentSpace.ts"

export interface UnsavedBlock {
  readonly id: string
  /** What the database may hold, depending on whether the last write was still done. */
  readonly stored: readonly (BlockRow | null)[]
  /** Null for a deleted block. */
  readonly edited: BlockRow | null
}

export interface UnsavedObject {
  readonly objectId: string
  readonly blocks: readonly UnsavedBlock[]
}

interface PageEdits {
  readonly userId: string
  readonly objects: readonly UnsavedObject[]
}

const keyPrefix = "plenk-os:unsaved-edits:"

const editsIn = (key: string) => storedJson(key, value => value as PageEdits | null)

/** Each page has its own key, so that tabs which close together don't overwrite each other. */
const ownEdits = editsIn(keyPrefix + crypto.randomUUID())
let isKept = false

export const keepUnsavedEdits = (objects: readonly UnsavedObject[]): void => {
  isKept = ownEdits.write({ userId: currentUserId(), objects })
}

/** Once the database has everything. */
export const forgetUnsavedEdits = (): void => {
  if (isKept) isKept = !ownEdits.remove()
}

/** Writes what closed pages left behind; answers the objects that this changed. */
export const restoreUnsavedEdits = async (): Promise<string[]> => {
  const changed: string[] = []
  const storage = safeLocalStorage()
  const keys = Array.from({ length: storage?.length ?? 0 }, (_, index) => storage?.key(index) ?? "")
  for (const key of keys) {
    if (!key.startsWith(keyPrefix)) continue
    const page = editsIn(key)
    const edits = page.read()
    if (edits && edits.userId !== currentUserId()) continue
    for (const object of edits?.objects ?? []) {
      if (await restoreObject(object)) changed.push(object.objectId)
    }
    page.remove()
  }
  return changed
}

const restoreObject = async ({ objectId, blocks }: UnsavedObject): Promise<boolean> => {
  if (!outlineStore.getState().objects.has(objectId)) return false
  const { rows } = await dataStore.readBlocks({ objectId })
  const storedById = new Map(rows.map(row => [row.id, row]))
  const upserts: BlockRow[] = []
  const deletes: string[] = []
  for (const block of blocks) {
    const stored = storedById.get(block.id) ?? null
    const base = block.stored.find(row => sameBlockRow(row ?? undefined, stored ?? undefined))
    if (block.edited) {
      const newest = block.stored.findLast(row => row !== null) ?? null
      const row = mergeEdit(stored, base === undefined ? newest : base, block.edited)
      if (row) upserts.push(row)
    } else if (stored && base) deletes.push(block.id)
  }
  if (!upserts.length && !deletes.length) return false
  await dataStore.apply({ objectId, upserts, deletes })
  return true
}

const columns = [
  "part",
  "parent_id",
  "sort_key",
  "kind",
  "content",
  "props",
  "collapsed",
] as const satisfies (keyof BlockRow)[]

/**
 * The stored row with what was edited in it. Whatever has changed since then, in another tab or on
 * another device, is newer and stays. Null when there is nothing to write.
 */
const mergeEdit = (
  stored: BlockRow | null,
  base: BlockRow | null,
  edited: BlockRow,
): BlockRow | null => {
  if (!stored || !base) return stored === base ? edited : null
  const isEqual = (column: (typeof columns)[number], a: BlockRow, b: BlockRow) =>
    column === "content" || column === "props"
      ? keepEqualJsonText(a[column], b[column]) === a[column]
      : a[column] === b[column]
  const taken = columns.filter(
    column => !isEqual(column, base, edited) && isEqual(column, base, stored),
  )
  const values = Object.fromEntries(taken.map(column => [column, edited[column]]))
  return taken.length ? { ...stored, ...values } : null
}
