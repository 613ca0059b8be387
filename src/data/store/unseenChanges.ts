/**
 * While someone writes in a block or renames a note, another device or tab may change it too, and the
 * row is then newer than what the writer saw. Such a change isn't taken back by the way. Where both
 * changed the same, the server is told what the writer started from; otherwise it would take the edit
 * for an answer to the other one, and nobody would hear of the conflict.
 */
import type { LockContext } from "@powersync/common"
import { sameValue } from "#shared/lib/sameValue.ts"
import { type BlockRow, keepEqualJsonText, type ObjectRow } from "../rows/rowMappers.ts"
import { uploadQueueTable } from "../schema/transactionMarks.ts"
import { currentSpaceId } from "../sync/currentSpace.ts"
import { syncDatabase } from "../sync/syncDatabase.ts"
import { idList, inIds, readBlockRows } from "./rowReads.ts"

/** A block belongs to all of its place or to none of it. */
const columnGroups = [
  ["object_id", "part", "parent_id", "sort_key"],
  ["kind"],
  ["content"],
  ["props"],
  ["collapsed"],
] as const satisfies readonly (readonly (keyof BlockRow)[])[]

type Column = (typeof columnGroups)[number][number]

const isEqual = (a: BlockRow, b: BlockRow, column: Column): boolean =>
  column === "content" || column === "props"
    ? keepEqualJsonText(a[column], b[column]) === a[column]
    : a[column] === b[column]

export interface UnseenChange {
  readonly seen: BlockRow
  /** Absent when the row has left the device. */
  readonly stored: BlockRow | undefined
}

/** Who writes a block that isn't there for them has seen no text in it. */
const unseenBlock = (row: BlockRow): BlockRow => ({
  ...row,
  kind: "text",
  content: "[]",
  props: null,
  collapsed: 0,
})

/** By block id; most edits meet none. */
export const findUnseenChanges = async (
  tx: LockContext,
  written: readonly BlockRow[],
  seenBefore: readonly BlockRow[],
): Promise<ReadonlyMap<string, UnseenChange>> => {
  const known = new Set(seenBefore.map(({ id }) => id))
  const added = written.filter(({ id }) => !known.has(id))
  const seen = [...seenBefore, ...added.map(unseenBlock)]
  const rows = await readBlockRows(`b.id ${inIds}`, [idList(seen.map(({ id }) => id))], tx)
  const storedById = new Map(rows.map(row => [row.id, row]))
  return new Map(
    seen.flatMap(row => {
      const stored = storedById.get(row.id)
      if (!stored && !known.has(row.id)) return []
      const isSame = stored && columnGroups.flat().every(column => isEqual(stored, row, column))
      return isSame ? [] : [[row.id, { seen: row, stored }] as const]
    }),
  )
}

/** The edited block, with the newer values wherever it wasn't edited. */
export const keepUnseenChange = (edited: BlockRow, change: UnseenChange | undefined): BlockRow => {
  if (!change?.stored) return edited
  const { seen, stored } = change
  const kept = columnGroups
    .filter(group => group.every(column => isEqual(seen, edited, column)))
    .flatMap(group => group.map(column => [column, stored[column]]))
  return { ...edited, ...Object.fromEntries(kept) }
}

/**
 * The server then holds the edit against every other one of the row, also against those that another
 * tab of this device has made.
 */
const noVersion = -1

type Columns = Readonly<Record<string, string | null>>

const tellWhatWasSeen = (
  tx: LockContext,
  table: "blocks" | "objects",
  id: string,
  seen: Columns,
  maxIdBefore: number,
) =>
  tx.execute(
    `UPDATE ${uploadQueueTable} SET data = json_set(data, '$.data.base_version', ${noVersion}
      ${Object.keys(seen)
        .map(column => `, '$.data.__before.${column}', ?`)
        .join("")})
    WHERE id > ? AND data ->> 'type' = ? AND data ->> 'id' = ?`,
    [...Object.values(seen), maxIdBefore, table, id],
  )

export interface OvertakenEdit {
  readonly table: "blocks" | "objects"
  readonly id: string
  readonly seen: Columns
  readonly edited: Columns
}

/**
 * Text that comes only now, when the row has newer one already. The row stays as it is, and the server
 * sets the text aside, where it can be found.
 */
export const uploadOvertaken = async (edit: OvertakenEdit) => {
  await queueOvertaken(syncDatabase, edit)
  return {}
}

const queueOvertaken = (
  db: Pick<LockContext, "execute">,
  { table, id, seen, edited }: OvertakenEdit,
) =>
  db.execute("INSERT INTO powersync_crud (op, id, type, data) VALUES ('PATCH', ?, ?, ?)", [
    id,
    table,
    JSON.stringify({ base_version: noVersion, __before: seen, ...edited }),
  ])

const uploadedColumns = columnGroups.flat().filter(column => column !== "collapsed")

/**
 * Corrects what this transaction has queued, which begins after `maxIdBefore`. `written` are the rows
 * that it wrote; it deleted the others.
 */
export const uploadWhatWasSeen = async (
  tx: LockContext,
  changes: ReadonlyMap<string, UnseenChange>,
  written: readonly BlockRow[],
  maxIdBefore: number,
): Promise<void> => {
  for (const [id, { seen, stored }] of changes) {
    const row = written.find(other => other.id === id)
    if (stored) {
      const overwritten = uploadedColumns.filter(
        column => !isEqual(seen, stored, column) && !(row && isEqual(row, stored, column)),
      )
      const before = Object.fromEntries(overwritten.map(column => [column, seen[column]]))
      if (overwritten.length > 0) await tellWhatWasSeen(tx, "blocks", id, before, maxIdBefore)
      continue
    }
    const values = uploadedColumns.map(column => [column, seen[column]])
    const before = { space_id: currentSpaceId(), ...Object.fromEntries(values) }
    if (row) {
      // To the triggers it is a new block.
      await tx.execute(
        `UPDATE ${uploadQueueTable} SET data = json_set(data, '$.data.base_version', ${noVersion},
          '$.data.__before', json(?))
        WHERE id > ? AND data ->> 'type' = 'blocks' AND data ->> 'id' = ?`,
        [JSON.stringify(before), maxIdBefore, id],
      )
    } else {
      // No row, no trigger: without this the block would come back with the rest of its note.
      const data = { base_version: noVersion, __before: before }
      await tx.execute(
        "INSERT INTO powersync_crud (op, id, type, data) VALUES ('DELETE', ?, 'blocks', ?)",
        [id, JSON.stringify(data)],
      )
    }
  }
}

// Objects

type StoredObject = Pick<ObjectRow, "title" | "object_class_id" | "properties" | "deleted_at">

export interface ObjectEdit {
  /** The edited object, with the newer values wherever it wasn't edited. */
  readonly row: ObjectRow
  /** Tells the server of what the edit writes over without having seen it. */
  readonly uploadWhatWasSeen: (tx: LockContext, maxIdBefore: number) => Promise<unknown>
}

/** The object has left the device. What was edited in it goes where the object went. */
export const uploadForGone = async (tx: LockContext, edited: ObjectRow, seen: ObjectRow) => {
  const isRenamed = edited.title !== seen.title
  const isChanged = keepEqualJsonText(seen.properties, edited.properties) !== seen.properties
  const valuesOf = ({ title, properties }: ObjectRow) => ({
    ...(isRenamed && { title }),
    ...(isChanged && { properties }),
  })
  if (!isRenamed && !isChanged) return
  const edit = { table: "objects", id: edited.id, seen: valuesOf(seen), edited: valuesOf(edited) }
  await queueOvertaken(tx, edit as OvertakenEdit)
}

type Properties = Readonly<Record<string, unknown>>

export const keepUnseenValues = (
  edited: ObjectRow,
  seen: ObjectRow,
  stored: StoredObject,
): ObjectEdit => {
  const before: Record<string, string | null> = {}
  const take = <T extends string | number | null>(was: T, is: T, now: T, tell: () => void): T => {
    if (was === is) return now
    if (was !== now && is !== now) tell()
    return is
  }
  const title = take(seen.title, edited.title, stored.title, () => {
    before.title = seen.title
  })
  const classId = take(seen.object_class_id, edited.object_class_id, stored.object_class_id, () => {
    before.class_id = seen.object_class_id
  })
  const [was, is, now] = [seen, edited, stored].map(
    ({ properties }) => JSON.parse(properties) as Properties,
  ) as [Properties, Properties, Properties]
  const properties = { ...now }
  const known = { ...now }
  for (const key of new Set([...Object.keys(was), ...Object.keys(is)])) {
    if (sameValue(was[key], is[key])) continue
    if (!sameValue(was[key], now[key]) && !sameValue(is[key], now[key])) {
      known[key] = was[key]
      before.properties = JSON.stringify(known)
    }
    properties[key] = is[key]
  }
  // An edit of a note that someone has put in the trash meanwhile brings it back.
  if (seen.deleted_at === null && stored.deleted_at !== null) before.deleted_at = null
  return {
    row: {
      ...edited,
      title,
      object_class_id: classId,
      properties: JSON.stringify(properties),
      deleted_at: seen.deleted_at === edited.deleted_at ? stored.deleted_at : edited.deleted_at,
    },
    uploadWhatWasSeen: async (tx, maxIdBefore) => {
      if (Object.keys(before).length === 0) return
      await tellWhatWasSeen(tx, "objects", edited.id, before, maxIdBefore)
    },
  }
}
