/**
 * Changes of object records show at once and are written afterwards. A change that could not be
 * written is taken back, but never at the price of a later one.
 */
import { makeIssue, toIssue } from "#model/errors/appError.ts"
import type { ObjectRecord } from "#model/objects/objectRecord.ts"
import { outlineStore, setSaveState, upsertObjects } from "#model/store/outlineStore.ts"
import { objectToRow } from "../rows/rowMappers.ts"
import { keepUntilWritten, takeUnwrittenRecords } from "../saving/unwrittenRecords.ts"
import { dataStore } from "../store/dataStore.ts"

export interface RecordChange {
  readonly before: ObjectRecord
  readonly after: ObjectRecord
}

const chunkSize = 500

export const chunksOf = <T>(items: readonly T[]): T[][] =>
  Array.from({ length: Math.ceil(items.length / chunkSize) }, (_, index) =>
    items.slice(index * chunkSize, (index + 1) * chunkSize),
  )

export const showSaveFailure = (error: unknown): void =>
  setSaveState("error", makeIssue("errors.saveObject", { v0: toIssue(error) }))

export const writeRecords = async (records: readonly ObjectRecord[]): Promise<void> => {
  await dataStore.updateObjects({ objects: records.map(objectToRow) })
}

/** What was there before records that could not be written while a later change stood on them. */
const beforeUnwritten = new WeakMap<ObjectRecord, ObjectRecord>()

/** Takes back the changes that still stand. */
export const revertChanges = (changes: readonly RecordChange[]): void => {
  const { objects } = outlineStore.getState()
  const reverted: ObjectRecord[] = []
  for (const { before, after } of changes) {
    let written = before
    for (let older = beforeUnwritten.get(written); older; older = beforeUnwritten.get(written)) {
      written = older
    }
    if (objects.get(after.id) === after) reverted.push(written)
    else beforeUnwritten.set(after, written)
  }
  if (reverted.length) upsertObjects(reverted)
}

/** Shows the changes and writes them, all or none. False when they were taken back. */
export const saveTogether = async (changes: readonly RecordChange[]): Promise<boolean> => {
  const records = changes.map(({ after }) => after)
  upsertObjects(records)
  try {
    await keepUntilWritten(changes, () =>
      records.length === 1
        ? dataStore.updateObject({ object: objectToRow(records[0]!) })
        : writeRecords(records),
    )
    return true
  } catch (error) {
    revertChanges(changes)
    showSaveFailure(error)
    return false
  }
}

/** For the open sequence, once the objects are loaded. */
export const saveLeftRecords = async (): Promise<void> => {
  const changes = takeUnwrittenRecords()
  if (changes.length) await saveTogether(changes)
}

/** Writes changes that show already, chunk by chunk; answers the ids of the chunks that were written. */
export const saveInChunks = async (changes: readonly RecordChange[]): Promise<string[]> => {
  const written: string[] = []
  for (const chunk of chunksOf(changes)) {
    try {
      await writeRecords(chunk.map(({ after }) => after))
    } catch (error) {
      revertChanges(changes.slice(written.length))
      showSaveFailure(error)
      break
    }
    for (const { after } of chunk) written.push(after.id)
  }
  return written
}
