import type { LockContext } from "@powersync/common"
import { mergeRow, recordOf, sameStored } from "#exchange/mergeRow.ts"
import {
  type BlockRow,
  isoToMs,
  keepEqualJsonText,
  msToIso,
  nowIso,
  type ObjectRow,
} from "#exchange/rowMappers.ts"
import { classIds } from "#model/objects/builtinClasses.ts"
import type { TaskLogChange } from "#model/tasks/taskModel.ts"
import { isRecord } from "#shared/lib/isRecord.ts"
import type { PersistentMap } from "#shared/lib/persistentMap.ts"
import { uploadQueueMaxId } from "../schema/transactionMarks.ts"
import { currentSpaceId } from "../sync/syncDatabase.ts"
import { insertBlocks } from "./blockRows.ts"
import {
  type EditBase,
  type OvertakenEdit,
  queueEdit,
  queueOvertaken,
  tellEditBases,
} from "./editBases.ts"
import {
  type NotedTurn,
  noWrites,
  takeTurn,
  type WriteArgs,
  writeTransaction,
} from "./requestQueue.ts"
import { idList, inIds, readAllObjectRows, readObjectRows, readRedirects } from "./rowReads.ts"

export const listObjects = async (): Promise<{ objects: ObjectRow[] }> => ({
  objects: await readAllObjectRows(),
})

export const objectRedirects = async (): Promise<{ redirects: PersistentMap<string> }> => ({
  redirects: await readRedirects(),
})

/** More would take as long as reading them all. */
const mostOfDay = 1000

/**
 * What the page of a day shows: its note and the ones that this links to, all tasks, and what was made or
 * changed since. None when that is much, as after an import.
 */
export const objectsOfDay = async ({
  day,
  since,
}: {
  day: string
  since: number
}): Promise<{ objects: ObjectRow[] }> => {
  const objects = await readObjectRows(
    `WHERE deleted_at IS NULL AND (class_id = ? OR updated_at >= ? OR id IN (
      WITH notes AS (
        SELECT id FROM objects WHERE class_id = ? AND json_extract(properties, '$.date') = ?
      )
      SELECT id FROM notes
      UNION SELECT r.target_object_id FROM refs r
        JOIN blocks b ON b.id = r.block_id JOIN notes n ON n.id = b.object_id
    )) LIMIT ${mostOfDay}`,
    [classIds.task, msToIso(since), classIds.dailyNote, day],
  )
  return { objects: objects.length < mostOfDay ? objects : [] }
}

/**
 * The live objects of a dated class that have the value under the property, and others that have it
 * for a title: a day may have been written as an ordinary page.
 */
export const findDated = async ({
  classId,
  key,
  value,
}: {
  classId: string
  key: string
  value: string
}): Promise<{ objects: ObjectRow[] }> => ({
  objects: await readObjectRows(
    `WHERE deleted_at IS NULL AND ((class_id = ? AND json_extract(properties, ?) = ?)
      OR (class_id <> ? AND lower(trim(title)) = lower(?)))
    ORDER BY created_at, id`,
    [classId, `$.${key}`, value, classIds.tag, value],
  ),
})

export const insertObjects = async (tx: LockContext, rows: readonly ObjectRow[]) => {
  const spaceId = currentSpaceId()
  await tx.executeBatch(
    `INSERT INTO objects
      (id, space_id, title, class_id, properties, deleted_at, version, created_at, updated_at)
    VALUES (?, ?, ?, ?, ?, ?, 0, ?, ?)`,
    rows.map(row => [
      row.id,
      spaceId,
      row.title,
      row.object_class_id,
      row.properties,
      msToIso(row.deleted_at),
      msToIso(row.created_at),
      msToIso(row.last_updated),
    ]),
  )
}

interface NewObject {
  readonly object: ObjectRow
  readonly blocks?: readonly BlockRow[]
}

interface AskedCreation extends NewObject {
  readonly writes: NotedTurn
  readonly resolve: (answer: { existed?: true }) => void
  readonly reject: (error: unknown) => void
}

/** Answers those that weren't there. */
const insertNewObjects = (creations: readonly AskedCreation[]): Promise<ReadonlySet<NewObject>> =>
  writeTransaction(
    async tx => {
      const stored = await tx.getAll<{ id: string }>(`SELECT id FROM objects WHERE id ${inIds}`, [
        idList(creations.map(({ object }) => object.id)),
      ])
      const known = new Set(stored.map(({ id }) => id))
      const added = creations.filter(({ object: { id } }) => !known.has(id) && known.add(id))
      const blocks = added.flatMap(creation => creation.blocks ?? [])
      if (added.length) {
        await insertObjects(
          tx,
          added.map(({ object }) => object),
        )
      }
      if (blocks.length) await insertBlocks(tx, blocks)
      return new Set(added)
    },
    {
      ids: creations.flatMap(({ writes }) => writes.ids),
      isLate: creations.some(({ writes }) => writes.isLate),
    },
  )

const writeCreations = async (creations: readonly AskedCreation[]): Promise<void> => {
  try {
    const added = await insertNewObjects(creations)
    for (const creation of creations) creation.resolve(added.has(creation) ? {} : { existed: true })
  } catch (error) {
    // One that can't be written doesn't take the others along.
    if (creations.length > 1) for (const creation of creations) await writeCreations([creation])
    else creations[0]?.reject(error)
  }
}

/** What is created in the same moment, as by a paste full of links. */
let createdTogether: AskedCreation[] | null = null

/**
 * Leaves everything as it is when the object exists. Opening and closing a transaction takes the device
 * many times as long as writing an object, so the objects of one moment share one.
 */
export const createObject = (
  { object, blocks = [] }: NewObject,
  writes = noWrites,
): Promise<{ existed?: true }> =>
  new Promise((resolve, reject) => {
    const asked = { object, blocks, writes, resolve, reject }
    if (createdTogether) {
      createdTogether.push(asked)
      return
    }
    const creations = [asked]
    createdTogether = creations
    queueMicrotask(() => {
      createdTogether = null
    })
    void takeTurn(() => writeCreations(creations))
  })

type StoredRow = Pick<ObjectRow, "id" | "title" | "properties"> & {
  readonly class_id: string
  readonly deleted_at: string | null
  readonly updated_at: string | null
}

/** Objects that aren't stored are left out. `seen` are the objects as they were before the change. */
export const updateObjectRows = async (
  tx: LockContext,
  rows: readonly ObjectRow[],
  seen: readonly ObjectRow[] = [],
  { isLate = false }: { readonly isLate?: boolean } = {},
) => {
  const stored = await tx.getAll<StoredRow>(
    `SELECT id, title, class_id, properties, deleted_at, updated_at FROM objects WHERE id ${inIds}`,
    [idList(rows.map(({ id }) => id))],
  )
  const storedById = new Map(stored.map(row => [row.id, row]))
  const maxIdBefore = await uploadQueueMaxId(tx)
  const seenById = new Map(seen.map(row => [row.id, row]))
  for (const edited of rows) {
    const before = seenById.get(edited.id)
    if (before && !storedById.has(edited.id)) await uploadForGone(tx, edited, before)
  }
  const edits = rows.flatMap((edited): (ObjectEdit & { readonly old: StoredRow })[] => {
    const old = storedById.get(edited.id)
    if (!old) return []
    const before = seenById.get(edited.id)
    if (!before) return [{ old, row: edited, bases: [] }]
    const values = {
      ...old,
      object_class_id: old.class_id,
      deleted_at: isoToMs(old.deleted_at),
      last_updated: isoToMs(old.updated_at) ?? 0,
    }
    return [{ old, ...mergeObjectEdit(edited, before, values, isLate) }]
  })
  await tx.executeBatch(
    `UPDATE objects SET title = ?, class_id = ?, properties = ?, deleted_at = ?, updated_at = ?
    WHERE id = ?`,
    edits.map(({ old, row }) => {
      // What lies in the trash keeps the time at which it went there.
      const deletedAt = row.deleted_at === null ? null : old.deleted_at || msToIso(row.deleted_at)
      const properties = keepEqualJsonText(old.properties, row.properties)
      const updatedAt = msToIso(row.last_updated)
      return [row.title, row.object_class_id, properties, deletedAt, updatedAt, row.id]
    }),
  )
  for (const { overtaken } of edits) if (overtaken) await queueOvertaken(tx, overtaken)
  const bases = edits.flatMap(edit => edit.bases)
  await tellEditBases(tx, bases, maxIdBefore)
}

const writeLogChanges = async (tx: LockContext, changes: readonly TaskLogChange[]) => {
  for (const { entry, adds } of changes) {
    const { id, taskId, day, action, at } = entry
    if (adds) {
      await tx.execute(
        `INSERT INTO task_log (id, space_id, task_id, day, action, at, created_at)
        VALUES (?, ?, ?, ?, ?, ?, ?) ON CONFLICT (id) DO NOTHING`,
        [id, currentSpaceId(), taskId, day, action, at, nowIso()],
      )
    } else await tx.execute("DELETE FROM task_log WHERE id = ?", [id])
  }
}

interface ObjectWriteArgs extends WriteArgs {
  readonly log?: readonly TaskLogChange[] | undefined
  /**
   * The objects as the user saw them: what has changed since then and isn't edited stays. It is asked
   * when the write's turn has come, as changes before it may have failed by then.
   */
  readonly seen?: (() => readonly ObjectRow[]) | readonly ObjectRow[]
}

export const updateObjects = async ({
  objects,
  log = [],
  seen = [],
  late,
}: { readonly objects: readonly ObjectRow[] } & ObjectWriteArgs) => {
  await writeTransaction(async tx => {
    await writeLogChanges(tx, log)
    await updateObjectRows(tx, objects, typeof seen === "function" ? seen() : seen, {
      isLate: late !== undefined,
    })
  })
  return {}
}

export const updateObject = ({
  object,
  ...args
}: { readonly object: ObjectRow } & ObjectWriteArgs) =>
  updateObjects({ objects: [object], ...args })

/** The server removes the blocks of a deleted object. Late, one that was restored since stays. */
export const deleteObjectsForever = async ({
  ids,
  late,
}: { readonly ids: readonly string[] } & WriteArgs) => {
  const restored = late === undefined ? "" : "AND deleted_at IS NOT NULL"
  await writeTransaction(tx =>
    tx.execute(`DELETE FROM objects WHERE id ${inIds} ${restored}`, [idList(ids)]),
  )
  return {}
}

export const deleteObjectForever = ({ id, ...args }: { readonly id: string } & WriteArgs) =>
  deleteObjectsForever({ ids: [id], ...args })

// Edits of an object that others have changed since it was seen

type StoredObject = Pick<
  ObjectRow,
  "title" | "object_class_id" | "properties" | "deleted_at" | "last_updated"
>

interface ObjectEdit {
  /** The edited object, with the newer values wherever it wasn't edited. */
  readonly row: ObjectRow
  /** What the edit was made from, where it writes over something that it hadn't seen. */
  readonly bases: readonly EditBase[]
  /** Text that had to give way to a newer one. */
  readonly overtaken?: OvertakenEdit
}

const textsOf = ({ title, properties }: ObjectRow) => ({ title, properties })

type StoredData = ReturnType<typeof dataOf>

const dataOf = ({ title, object_class_id, properties, deleted_at }: StoredObject) => ({
  title,
  object_class_id,
  properties,
  deleted_at,
})

/**
 * Joins an edit with what others have written since it was begun. What only one side changed holds; of
 * what both did, the edit, unless it comes late, from a page that was closed before it was written.
 */
const mergeObjectEdit = (
  edited: ObjectRow,
  seen: ObjectRow,
  stored: StoredObject,
  isLate: boolean,
): ObjectEdit => {
  const { id } = edited
  const [was, is, now] = [seen, edited, stored].map(dataOf) as [StoredData, StoredData, StoredData]
  if (isLate) {
    const { row, aside } = mergeRow(was, is, now)
    const last_updated = Math.max(edited.last_updated, stored.last_updated)
    return {
      row: { ...edited, ...row, last_updated },
      bases: [],
      ...(("title" in aside || "properties" in aside) && {
        overtaken: { table: "objects", id, seen: textsOf(seen), edited: textsOf(edited) },
      }),
    }
  }
  const { row, aside } = mergeRow(was, now, is)
  const before = {
    ...("title" in aside && { title: seen.title }),
    ...("object_class_id" in aside && { class_id: seen.object_class_id }),
    ...(isRecord(aside.properties) && {
      properties: withValuesOf(stored.properties, seen.properties, Object.keys(aside.properties)),
    }),
    // An edit of a note that someone has put in the trash meanwhile brings it back.
    ...(seen.deleted_at === null && stored.deleted_at !== null && { deleted_at: null }),
  }
  return {
    row: { ...edited, ...row },
    bases: Object.keys(before).length > 0 ? [{ table: "objects", id, seen: before }] : [],
  }
}

/** The properties with those of this name from another version. */
const withValuesOf = (properties: string, other: string, names: readonly string[]): string => {
  const values = recordOf(other)
  return JSON.stringify({
    ...recordOf(properties),
    ...Object.fromEntries(names.map(name => [name, values[name]])),
  })
}

/** The object has left the device. What was edited in it goes where the object went. */
const uploadForGone = async (tx: LockContext, edited: ObjectRow, seen: ObjectRow) => {
  if (edited.title === seen.title && sameStored(seen.properties, edited.properties)) return
  const base = { table: "objects", id: edited.id, seen: textsOf(seen) } as const
  await queueEdit(tx, "PATCH", base, textsOf(edited))
}
