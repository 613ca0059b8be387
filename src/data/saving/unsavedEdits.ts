/**
 * A page that is being closed has no time left for the database, but it can still write to local
 * storage. What it could not save goes there, and the next page brings it into the database.
 */
import { outlineStore } from "#model/store/outlineStore.ts"
import { reporter } from "#shared/lib/reporter.ts"
import { type BlockColumn, sameBlockRow, sameColumn, takeColumns } from "../rows/blockVersions.ts"
import type { BlockRow } from "../rows/rowMappers.ts"
import { dataStore } from "../store/dataStore.ts"
import type { OvertakenEdit } from "../store/editBases.ts"
import { takeTurn } from "../store/requestQueue.ts"
import { idList, inIds, readBlockRows } from "../store/rowReads.ts"
import { syncDatabase } from "../sync/syncDatabase.ts"
import { deletedHere, type UnwrittenCreation, unwrittenCreations } from "./creations.ts"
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
  readonly id: string
  readonly creations: readonly UnwrittenCreation[]
  readonly objects: readonly UnsavedObject[]
}

export const leftEdits = createLeftovers<PageEdits>("unsaved-edits")
let isKept = false

export const keepUnsavedEdits = (objects: readonly UnsavedObject[]): void => {
  const creations = [...unwrittenCreations.values()]
  // What no longer fits leaves the older edits there.
  isKept = leftEdits.keep({ id: crypto.randomUUID(), creations, objects }) || isKept
}

/** Once the database has everything. */
export const forgetUnsavedEdits = (): void => {
  if (isKept) isKept = !leftEdits.forget()
}

/**
 * What was removed from local storage is back after a crash, as the browser deletes it on the disk
 * only later. The database knows what it has had.
 */
const restoredKey = "restored_edits"
const mostRestored = 20

const readRestored = async (): Promise<readonly string[]> => {
  const sql = "SELECT value FROM local_meta WHERE key = ?"
  const row = await syncDatabase.getOptional<{ value: string }>(sql, [restoredKey])
  return row ? JSON.parse(row.value) : []
}

const rememberRestored = async (id: string) => {
  const ids = [id, ...(await readRestored())].slice(0, mostRestored)
  const sql = "INSERT OR REPLACE INTO local_meta (key, value) VALUES (?, ?)"
  await syncDatabase.execute(sql, [restoredKey, JSON.stringify(ids)])
}

/** Writes what closed pages left behind; answers the objects that this changed. */
export const restoreUnsavedEdits = async (
  resumeCreation: (creation: UnwrittenCreation) => Promise<unknown>,
): Promise<string[]> => {
  const changed: string[] = []
  for (const { value, remove } of leftEdits.left()) {
    const { id, creations, objects } = value
    if ((await readRestored()).includes(id)) {
      remove()
      continue
    }
    const written = new Set(objects.map(({ objectId }) => objectId))
    for (const { object, blocks } of creations) {
      if (outlineStore.getState().objects.has(object.id) || deletedHere.has(object.id)) continue
      // What the user wrote in a new note stands in the place of a template.
      const body = blocks ?? (written.has(object.id) ? [] : undefined)
      await resumeCreation({ object, ...(body && { blocks: body }) })
    }
    changed.push(...(await restoreObjects(withWholeMoves(objects))))
    // The page has come to the end of writing meanwhile.
    if (outlineStore.getState().saveState === "memory") return changed
    remove()
    // Only a crash in the next seconds would need it, and a retry would repeat what is written.
    await rememberRestored(id).catch(error =>
      reporter.reportError(error, { op: "rememberRestored" }),
    )
  }
  return changed
}

/** A block that went from one object to another is missing in the first, but not deleted. */
const withWholeMoves = (objects: readonly UnsavedObject[]): UnsavedObject[] => {
  const all = objects.flatMap(({ blocks }) => blocks)
  const here = new Set(all.flatMap(({ id, edited }) => (edited ? [id] : [])))
  const known = new Map<string, UnsavedBlock[]>()
  for (const block of all) known.set(block.id, [...(known.get(block.id) ?? []), block])
  return objects.map(({ objectId, blocks }) => ({
    objectId,
    blocks: blocks
      .filter(({ id, edited }) => edited || !here.has(id))
      .map(block => ({ ...block, stored: known.get(block.id)!.flatMap(({ stored }) => stored) })),
  }))
}

/** In one transaction: a retry must not bring back what went since from those that were written. */
const restoreObjects = async (objects: readonly UnsavedObject[]): Promise<string[]> => {
  const ids = idList(objects.flatMap(({ blocks }) => blocks.map(({ id }) => id)))
  const rows = await takeTurn(() => readBlockRows(`b.id ${inIds}`, [ids]))
  const storedById = new Map(rows.map(row => [row.id, row]))
  const writes = objects.map(({ objectId, blocks }) => {
    const outcomes = blocks.map(block => restoredBlock(block, storedById.get(block.id)))
    const all = <Key extends keyof Outcome>(key: Key): NonNullable<Outcome[Key]>[] =>
      outcomes.flatMap(outcome => outcome[key] ?? [])
    const [upserts, deletes] = [all("written"), all("deleted")]
    return { objectId, upserts, deletes, seen: all("base"), overtaken: all("overtaken") }
  })
  const changed = writes.filter(({ upserts, deletes }) => upserts.length || deletes.length)
  const [first, ...others] = changed
  const overtaken = writes.flatMap(write => write.overtaken)
  if (first) {
    await dataStore.apply({
      objectId: first.objectId,
      deletes: first.deletes,
      upserts: changed.flatMap(({ upserts }) => upserts),
      seen: changed.flatMap(({ seen }) => seen),
      overtaken,
      others,
    })
  } else {
    for (const edit of overtaken) await dataStore.uploadOvertaken(edit)
  }
  return changed.map(({ objectId }) => objectId)
}

/** What is to be done about a block. Nothing is when it has come to the same without that. */
interface Outcome {
  readonly written?: BlockRow
  readonly deleted?: string
  /** What that goes by. The row may change again before it is written. */
  readonly base?: BlockRow
  /** Text that had to give way to a newer one. */
  readonly overtaken?: OvertakenEdit
}

const textColumns = ["content", "props"] as const

/** Whatever has changed since then, in another tab or on another device, is newer and stays. */
const restoredBlock = (
  { id, stored: known, edited }: UnsavedBlock,
  stored: BlockRow | undefined,
): Outcome => {
  if (!edited) {
    const isSameText = (row: BlockRow | null) =>
      row && stored && textColumns.every(column => sameColumn(row, stored, column))
    const isKnown = stored && known.some(isSameText)
    return isKnown ? { deleted: id, base: stored } : {}
  }
  const seen = seenBefore(known, stored)
  // A new block may have got into the database after all.
  if (!seen) return stored ? {} : { written: edited }
  const isEdited = (column: BlockColumn) => !sameColumn(seen, edited, column)
  if (!stored) {
    // This page was about to write it anew, or had itself taken it away and brought it back.
    if (known.includes(null)) return { written: edited }
    // Deleted since: a line that was only moved stays away, and text brings it back.
    return textColumns.some(isEdited) ? { written: edited, base: seen } : {}
  }

  const merged = takeColumns(stored, edited, same => !same(seen, edited) && same(seen, stored))
  const lost = textColumns.filter(
    column =>
      isEdited(column) && !sameColumn(seen, stored, column) && !sameColumn(edited, stored, column),
  )
  const valuesOf = (row: BlockRow) => Object.fromEntries(lost.map(column => [column, row[column]]))
  return {
    ...(!sameBlockRow(stored, merged) && { written: merged, base: stored }),
    ...(lost.length > 0 && {
      overtaken: { table: "blocks", id, seen: valuesOf(seen), edited: valuesOf(edited) },
    }),
  }
}

/**
 * The block as it was before the edit. The last write may have been done or not, so wherever the
 * database has what was ever on the screen, it was that. Undefined for a new block.
 */
const seenBefore = (
  known: readonly (BlockRow | null)[],
  stored: BlockRow | undefined,
): BlockRow | undefined => {
  const rows = known.filter(row => row !== null)
  const newest = rows.at(-1)
  if (!newest || !stored) return newest
  return takeColumns(newest, stored, same => rows.some(row => same(row, stored)))
}
