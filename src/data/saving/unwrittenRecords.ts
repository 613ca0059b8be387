/**
 * A rename and the closing of the window can be one gesture, and the database is not that fast. So
 * changes of object records wait in local storage until they are written; what a closed page has left
 * there is taken up by the next one.
 */
import type { ObjectProperties, ObjectRecord } from "#model/objects/objectRecord.ts"
import { outlineStore } from "#model/store/outlineStore.ts"
import { sameValue } from "#shared/lib/sameValue.ts"
import { objectToRow } from "../rows/rowMappers.ts"
import type { OvertakenEdit } from "../store/editBases.ts"
import { isContested } from "../store/unseenValues.ts"
import { createWriteJournal } from "./leftovers.ts"

interface RecordChange {
  readonly before: ObjectRecord
  readonly after: ObjectRecord
}

export const recordJournal = createWriteJournal<RecordChange>("unwritten-records")

export interface LeftRecords {
  readonly changes: readonly RecordChange[]
  /** What was written here had changed again before it could be saved. */
  readonly overtaken: readonly OvertakenEdit[]
  /** Once both are written. */
  readonly remove: () => void
}

/** What closed pages could not write, laid over the loaded objects. */
export const readUnwrittenRecords = (): LeftRecords => {
  const { objects } = outlineStore.getState()
  const left = recordJournal.left()
  const restored = new Map<string, ObjectRecord>()
  const overtaken: OvertakenEdit[] = []
  for (const change of left.flatMap(({ value }) => value)) {
    const { id } = change.after
    const current = restored.get(id) ?? objects.get(id)
    if (!current) continue
    restored.set(id, withChange(current, change))
    if (isOvertaken(current, change)) overtaken.push(overtakenEdit(change))
  }
  const changes = [...restored].flatMap(([id, after]) => {
    const before = objects.get(id)!
    return sameValue(before, after) ? [] : [{ before, after }]
  })
  const remove = () => {
    for (const leftover of left) leftover.remove()
  }
  return { changes, overtaken, remove }
}

const propertyNames = ({ before, after }: RecordChange): string[] =>
  Object.keys({ ...before.properties, ...after.properties })

/** What has changed since, in another tab or on another device, is newer and stays. */
const withChange = (current: ObjectRecord, change: RecordChange): ObjectRecord => {
  const { before, after } = change
  const newest = <T>(was: T, is: T, now: T): T => (sameValue(was, now) ? is : now)
  const properties = propertyNames(change).map(name => [
    name,
    newest(before.properties[name], after.properties[name], current.properties[name]),
  ])
  return {
    ...current,
    title: newest(before.title, after.title, current.title),
    objectClassId: newest(before.objectClassId, after.objectClassId, current.objectClassId),
    properties: { ...current.properties, ...(Object.fromEntries(properties) as ObjectProperties) },
    lastUpdated: newest(before.lastUpdated, after.lastUpdated, current.lastUpdated),
    deletedAt: newest(before.deletedAt, after.deletedAt, current.deletedAt),
  }
}

const isOvertaken = (current: ObjectRecord, change: RecordChange): boolean => {
  const { before, after } = change
  return (
    isContested(before.title, after.title, current.title) ||
    propertyNames(change).some(name =>
      isContested(before.properties[name], after.properties[name], current.properties[name]),
    )
  )
}

const overtakenEdit = ({ before, after }: RecordChange): OvertakenEdit => {
  const valuesOf = (record: ObjectRecord) => {
    const { title, properties } = objectToRow(record)
    return { title, properties }
  }
  return { table: "objects", id: after.id, seen: valuesOf(before), edited: valuesOf(after) }
}
