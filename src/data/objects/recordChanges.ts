/**
 * Changes of object records show at once and are written afterwards. A change that could not be
 * written is taken back, unless a later one already stands on it.
 */

import { objectToRow } from "#exchange/rowMappers.ts"
import { makeIssue, toIssue } from "#model/errors/appError.ts"
import type { ObjectRecord } from "#model/objects/objectRecord.ts"
import { outlineStore, setSaveState, upsertObjects } from "#model/store/outlineStore.ts"
import type { TaskLogChange } from "#model/tasks/taskModel.ts"
import { dataStore } from "../store/dataStore.ts"
import { showLogChange } from "./taskLogStore.ts"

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

/**
 * Records that could not be written but have a later change on top, each with the record before it.
 */
const beforeUnwritten = new WeakMap<ObjectRecord, ObjectRecord>()

const writtenBefore = ({ before }: RecordChange): ObjectRecord => {
  let written = before
  for (let older = beforeUnwritten.get(written); older; older = beforeUnwritten.get(written)) {
    written = older
  }
  return written
}

interface WriteOptions {
  readonly log?: readonly TaskLogChange[] | undefined
  /** An earlier part of the same change: if that fails, nothing is written here. */
  readonly after?: Promise<unknown> | undefined
}

export const writeChanges = async (
  changes: readonly RecordChange[],
  { log, after }: WriteOptions = {},
): Promise<void> => {
  // The log can also change alone.
  const changed = changes.filter(change => change.after !== change.before)
  await dataStore.updateObjects({
    objects: changed.map(change => objectToRow(change.after)),
    log,
    seen: () => changed.map(change => objectToRow(writtenBefore(change))),
    after,
  })
}

/** Takes back the changes that no later one stands on. */
const revertChanges = (changes: readonly RecordChange[]): void => {
  const { objects } = outlineStore.getState()
  const reverted: ObjectRecord[] = []
  for (const change of changes) {
    const { after } = change
    const written = writtenBefore(change)
    if (objects.get(after.id) === after) reverted.push(written)
    else beforeUnwritten.set(after, written)
  }
  if (reverted.length) upsertObjects(reverted)
}

export interface SaveOptions {
  /** Entries that the task log gets or loses with the changes. */
  readonly log?: readonly TaskLogChange[] | undefined
  /** All changes are written, or none. Many are otherwise written chunk by chunk. */
  readonly isWhole?: boolean
}

/** Shows the changes and writes them. Resolves to the ids of the written objects. */
export const saveChanges = async (
  changes: readonly RecordChange[],
  { log = [], isWhole = false }: SaveOptions = {},
): Promise<string[]> => {
  const tellLog = log.map(showLogChange)
  upsertObjects(changes.map(({ after }) => after))
  const chunks = isWhole ? [changes] : chunksOf(changes)
  const writes: Promise<void>[] = []
  // All chunks are queued at once, so that a page that is being closed has recorded them.
  for (const chunk of chunks) {
    const after = writes.at(-1)
    writes.push(writeChanges(chunk, after ? { after } : { log }))
  }
  const results = await Promise.allSettled(writes)
  const failed = results.findIndex(({ status }) => status === "rejected")
  for (const tell of tellLog) tell(failed !== 0)
  if (failed < 0) return changes.map(({ after }) => after.id)
  const written = chunks.slice(0, failed).flat()
  revertChanges(changes.slice(written.length))
  showSaveFailure((results[failed] as PromiseRejectedResult).reason)
  return written.map(({ after }) => after.id)
}
