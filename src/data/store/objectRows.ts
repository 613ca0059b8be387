import type { LockContext } from "@powersync/common"
import { headColumns, mergeRow, recordOf, sameColumn } from "#exchange/mergeRow.ts"
import {
  type BlockRow,
  keepEqualJsonText,
  msToIso,
  nowIso,
  type ObjectRow,
  objectRowFromSql,
  objectValues,
} from "#exchange/rowMappers.ts"
import { type ValueColumn, valueColumns } from "#exchange/syncedTables.ts"
import { classIds } from "#model/objects/builtinClasses.ts"
import { taskRelatedProperty } from "#model/objects/builtinProperties.ts"
import type { TaskLogChange } from "#model/tasks/taskModel.ts"
import { isRecord } from "#shared/lib/isRecord.ts"
import type { PersistentMap } from "#shared/lib/persistentMap.ts"
import { uploadQueueMaxId } from "../schema/transactionMarks.ts"
import { currentSpaceId } from "../sync/syncDatabase.ts"
import { insertBlocks } from "./blockRows.ts"
import {
  correctEditBases,
  type EditBase,
  type OvertakenEdit,
  queueEdit,
  queueOvertaken,
} from "./editBases.ts"
import { insertRow } from "./insertRow.ts"
import type { RecordedWrite } from "./recordedWrites.ts"
import { takeTurn, type WriteArgs, writeTransaction } from "./requestQueue.ts"
import { idList, inIds, readAllObjectRows, readObjectRows, readRedirects } from "./rowReads.ts"

export const listObjects = async (): Promise<{ objects: ObjectRow[] }> => ({
  objects: await readAllObjectRows(),
})

export const objectRedirects = async (): Promise<{ redirects: PersistentMap<string> }> => ({
  redirects: await readRedirects(),
})

/** With more objects than this, to read them all takes no longer. */
const mostOfDay = 1000

/**
 * The objects that the page of a day shows: the day's note, the notes that it links to, all tasks with
 * the notes that they belong to, and what was made or changed since. None if these are too many, as
 * after an import.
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
      UNION SELECT related.value FROM objects task, json_each(task.properties, ?) related
        WHERE task.class_id = ?
    )) LIMIT ${mostOfDay}`,
    [
      classIds.task,
      msToIso(since),
      classIds.dailyNote,
      day,
      `$."${taskRelatedProperty.id}"`,
      classIds.task,
    ],
  )
  return { objects: objects.length < mostOfDay ? objects : [] }
}

/**
 * The live objects that stand for a day or period: those of its class, and ordinary notes with the
 * day or period as their title.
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

const columns = valueColumns("objects")

export const insertObjects = async (tx: LockContext, rows: readonly ObjectRow[]) => {
  const spaceId = currentSpaceId()
  await tx.executeBatch(
    `INSERT INTO objects (id, space_id, ${columns.join(", ")}, version, created_at, updated_at)
    VALUES (?, ?, ${columns.map(() => "?").join(", ")}, 0, ?, ?)`,
    rows.map(row => {
      const values = objectValues(row)
      const times = [row.created_at, row.last_updated].map(msToIso)
      return [row.id, spaceId, ...columns.map(column => values[column]), ...times]
    }),
  )
}

interface NewObject {
  readonly object: ObjectRow
  readonly blocks?: readonly BlockRow[]
}

interface AskedCreation extends NewObject {
  readonly record: RecordedWrite | undefined
  readonly resolve: (answer: { existed?: true }) => void
  readonly reject: (error: unknown) => void
}

/** Returns the creations whose object didn't exist yet. */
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
    creations.flatMap(({ record }) => record ?? []),
  )

const writeCreations = async (creations: readonly AskedCreation[]): Promise<void> => {
  try {
    const added = await insertNewObjects(creations)
    for (const creation of creations) creation.resolve(added.has(creation) ? {} : { existed: true })
  } catch (error) {
    // One object that can't be written must not keep the others from being written.
    if (creations.length > 1) for (const creation of creations) await writeCreations([creation])
    else creations[0]?.reject(error)
  }
}

/** Objects that are created in the same moment, as by a paste full of links. */
let createdTogether: AskedCreation[] | null = null

/**
 * Writes a new object, unless it exists already. A transaction takes much longer than writing one
 * object, so objects that are created in the same moment share one.
 */
export const createObject = (
  { object, blocks = [] }: NewObject,
  record?: RecordedWrite,
): Promise<{ existed?: true }> =>
  new Promise((resolve, reject) => {
    const asked = { object, blocks, record, resolve, reject }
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

type Values = Readonly<Record<ValueColumn<"objects">, string | null>>

type StoredRow = Values & { readonly id: string; readonly updated_at: string | null }

/** Writes the objects that exist. `seen` are the objects as they were before the change. */
export const updateObjectRows = async (
  tx: LockContext,
  rows: readonly ObjectRow[],
  seen: readonly ObjectRow[] = [],
  { isLate = false }: { readonly isLate?: boolean } = {},
) => {
  const stored = await tx.getAll<StoredRow>(
    `SELECT id, ${columns.join(", ")}, updated_at FROM objects WHERE id ${inIds}`,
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
    const edit = before
      ? mergeObjectEdit(edited, before, objectRowFromSql(old), isLate)
      : { values: objectValues(edited), changedAt: edited.last_updated, bases: [] }
    return [{ old, ...edit }]
  })
  await tx.executeBatch(
    `UPDATE objects SET ${columns.map(column => `${column} = ?`).join(", ")}, updated_at = ?
    WHERE id = ?`,
    edits.map(({ old, values, changedAt }) => {
      const next: Values = {
        ...values,
        properties: keepEqualJsonText(old.properties, values.properties),
        // An object that is in the trash already keeps the time at which it went there.
        deleted_at: values.deleted_at && (old.deleted_at || values.deleted_at),
      }
      return [...columns.map(column => next[column]), msToIso(changedAt), old.id]
    }),
  )
  for (const { overtaken } of edits) if (overtaken) await queueOvertaken(tx, overtaken)
  const bases = edits.flatMap(edit => edit.bases)
  await correctEditBases(tx, bases, maxIdBefore)
}

const writeLogChanges = async (tx: LockContext, changes: readonly TaskLogChange[]) => {
  for (const { entry, adds } of changes) {
    const { id, taskId, day, action, at } = entry
    if (adds) {
      const made = { id, space_id: currentSpaceId(), created_at: nowIso() }
      const row = { ...made, task_id: taskId, day, action, at }
      await insertRow(tx, "task_log", row, "ON CONFLICT (id) DO NOTHING")
    } else await tx.execute("DELETE FROM task_log WHERE id = ?", [id])
  }
}

interface ObjectWriteArgs extends WriteArgs {
  readonly log?: readonly TaskLogChange[] | undefined
  /**
   * The objects as the user saw them: what others have changed since then, and the user didn't
   * edit, stays. A function is called when the write's turn has come, since earlier changes may
   * have failed by then.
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

/** Only repeats writes that pages before 2027 have left behind. */
export const updateObject = ({
  object,
  ...args
}: { readonly object: ObjectRow } & ObjectWriteArgs) =>
  updateObjects({ objects: [object], ...args })

/**
 * The server removes the blocks of a deleted object. A late deletion spares objects that were
 * restored since.
 */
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

interface ObjectEdit {
  /** The edited values, with the stored ones wherever the user didn't edit them. */
  readonly values: Values
  readonly changedAt: number
  /**
   * The values that the edit was made from, where it replaces something that the user hasn't seen.
   */
  readonly bases: readonly EditBase[]
  /** Text of the edit that gives way to a newer text. */
  readonly overtaken?: OvertakenEdit
}

/** What is kept as a conflict when it gives way to others: all but the class. */
const keptColumns = headColumns.filter(column => column !== "class_id")

const pick = (values: Values, names: readonly ValueColumn<"objects">[]) =>
  Object.fromEntries(names.map(name => [name, values[name]]))

/**
 * Merges an edit with what others have written since the user saw the object. Where both changed
 * the same, the edit wins, unless it comes late, from a page that was closed before it was written.
 */
const mergeObjectEdit = (
  edited: ObjectRow,
  seen: ObjectRow,
  stored: ObjectRow,
  isLate: boolean,
): ObjectEdit => {
  const { id } = edited
  const seenValues = objectValues(seen)
  const editedValues = objectValues(edited)
  const storedValues = objectValues(stored)
  if (isLate) {
    const { row, aside } = mergeRow(seenValues, editedValues, storedValues)
    return {
      values: row,
      changedAt: Math.max(edited.last_updated, stored.last_updated),
      bases: [],
      ...(keptColumns.some(column => column in aside) && {
        overtaken: {
          table: "objects",
          id,
          seen: pick(seenValues, keptColumns),
          edited: pick(editedValues, keptColumns),
        },
      }),
    }
  }
  const { row, aside } = mergeRow(seenValues, storedValues, editedValues)
  const replaced = headColumns.filter(column => column in aside)
  const before = {
    ...pick(seenValues, replaced),
    ...(isRecord(aside.properties) && {
      properties: withValuesOf(stored.properties, seen.properties, Object.keys(aside.properties)),
    }),
    // When someone has put the note in the trash meanwhile, the edit brings it back.
    ...(seenValues.deleted_at === null && storedValues.deleted_at !== null && { deleted_at: null }),
  }
  return {
    values: row,
    changedAt: edited.last_updated,
    bases: Object.keys(before).length > 0 ? [{ table: "objects", id, seen: before }] : [],
  }
}

/** The properties, with the named ones replaced by those of another version. */
const withValuesOf = (properties: string, other: string, names: readonly string[]): string => {
  const values = recordOf(other)
  return JSON.stringify({
    ...recordOf(properties),
    ...Object.fromEntries(names.map(name => [name, values[name]])),
  })
}

/**
 * For an object that is no longer on this device: the server gets the edited texts, and puts them
 * where the object went.
 */
const uploadForGone = async (tx: LockContext, edited: ObjectRow, seen: ObjectRow) => {
  const [was, is] = [seen, edited].map(objectValues) as [Values, Values]
  if (keptColumns.every(column => sameColumn(column, was[column], is[column]))) return
  const base = { table: "objects", id: edited.id, seen: pick(was, keptColumns) } as const
  await queueEdit(tx, "PATCH", base, pick(is, keptColumns))
}
