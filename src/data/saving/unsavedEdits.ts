/**
 * A page that is being closed has no time left for the database, but it can still write to local
 * storage. What it could not save goes there, and the next page brings it into the database.
 */
import { outlineStore } from "#model/store/outlineStore.ts"
import { type BlockRow, keepEqualJsonText } from "../rows/rowMappers.ts"
import { dataStore } from "../store/dataStore.ts"
import type { OvertakenEdit } from "../store/editBases.ts"
import { sameBlockRow } from "../store/snapshots.ts"
import { type UnwrittenCreation, unwrittenCreations } from "./creations.ts"
import { createLeftovers } from "./leftovers.ts"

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
  readonly creations: readonly UnwrittenCreation[]
  readonly objects: readonly UnsavedObject[]
}

export const leftEdits = createLeftovers<PageEdits>("unsaved-edits")
let isKept = false

export const keepUnsavedEdits = (objects: readonly UnsavedObject[]): void => {
  const creations = [...unwrittenCreations.values()]
  isKept = leftEdits.keep({ creations, objects })
}

/** Once the database has everything. */
export const forgetUnsavedEdits = (): void => {
  if (isKept) isKept = !leftEdits.forget()
}

/** Writes what closed pages left behind; answers the objects that this changed. */
export const restoreUnsavedEdits = async (
  resumeCreation: (creation: UnwrittenCreation) => Promise<unknown>,
): Promise<string[]> => {
  const changed: string[] = []
  for (const { value, remove } of leftEdits.left()) {
    const { creations, objects } = value
    const written = new Set(objects.map(({ objectId }) => objectId))
    for (const { object, blocks } of creations) {
      if (outlineStore.getState().objects.has(object.id)) continue
      // What the user wrote in a new note stands in the place of a template.
      const body = blocks ?? (written.has(object.id) ? [] : undefined)
      await resumeCreation({ object, ...(body && { blocks: body }) })
    }
    for (const object of objects) {
      if (await restoreObject(object)) changed.push(object.objectId)
    }
    remove()
  }
  return changed
}

const restoreObject = async ({ objectId, blocks }: UnsavedObject): Promise<boolean> => {
  const { rows } = await dataStore.readBlocks({ objectId })
  const storedById = new Map(rows.map(row => [row.id, row]))
  const upserts: BlockRow[] = []
  const deletes: string[] = []
  /** What the merge goes by. The rows may change again before it is written. */
  const bases: BlockRow[] = []
  const overtaken: OvertakenEdit[] = []
  for (const { id, stored: known, edited } of blocks) {
    const stored = storedById.get(id)
    if (!edited) {
      // What was changed since stays.
      if (!stored || !known.some(row => row && sameBlockRow(row, stored))) continue
      deletes.push(id)
      bases.push(stored)
      continue
    }
    // It was new, got into the database after all, and was changed there.
    if (stored && known.every(row => row === null)) continue
    const seen = seenBefore(known, stored)
    const merged = stored && seen ? mergeEdit(stored, seen, edited) : { row: edited, lost: [] }
    // Deleted since: a line that was only moved stays away, and text brings it back.
    const isGone = !stored && seen !== undefined
    if (isGone && textColumns.every(column => isEqual(column, seen, edited))) continue
    if (!stored || !sameBlockRow(stored, merged.row)) {
      upserts.push(merged.row)
      const base = stored ?? seen
      if (base) bases.push(base)
    }
    if (!seen || !merged.lost.length) continue
    const valuesOf = (row: BlockRow) =>
      Object.fromEntries(merged.lost.map(column => [column, row[column]]))
    overtaken.push({ table: "blocks", id, seen: valuesOf(seen), edited: valuesOf(edited) })
  }
  if (upserts.length || deletes.length) {
    await dataStore.apply({ objectId, upserts, deletes, seen: bases })
  }
  for (const edit of overtaken) await dataStore.uploadOvertaken(edit)
  return upserts.length > 0 || deletes.length > 0
}

const textColumns = ["content", "props"] as const satisfies (keyof BlockRow)[]

const columns = [
  "part",
  "parent_id",
  "sort_key",
  "kind",
  "collapsed",
  ...textColumns,
] as const satisfies (keyof BlockRow)[]

const isEqual = (column: (typeof columns)[number], a: BlockRow, b: BlockRow): boolean =>
  column === "content" || column === "props"
    ? keepEqualJsonText(a[column], b[column]) === a[column]
    : a[column] === b[column]

/**
 * The block as it was before the edit. The last write may have been done or not, so each column is
 * that of the database wherever it was ever so on the screen. Undefined for a new block.
 */
const seenBefore = (
  known: readonly (BlockRow | null)[],
  stored: BlockRow | undefined,
): BlockRow | undefined => {
  const rows = known.filter(row => row !== null)
  const newest = rows.at(-1)
  if (!newest || !stored) return newest
  const taken = columns.map(column => {
    const same = rows.find(row => isEqual(column, row, stored))
    return [column, (same ?? newest)[column]]
  })
  return { ...newest, ...Object.fromEntries(taken) }
}

/**
 * The stored row with what was edited in it. Whatever has changed since then, in another tab or on
 * another device, is newer and stays; `lost` are the texts that had to give way.
 */
const mergeEdit = (stored: BlockRow, seen: BlockRow, edited: BlockRow) => {
  const changed = columns.filter(column => !isEqual(column, seen, edited))
  const taken = changed.filter(column => isEqual(column, seen, stored))
  const values = Object.fromEntries(taken.map(column => [column, edited[column]]))
  const lost = textColumns.filter(
    column =>
      changed.includes(column) && !taken.includes(column) && !isEqual(column, edited, stored),
  )
  return { row: { ...stored, ...values }, lost }
}
