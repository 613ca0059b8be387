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

export interface RecordChange {
  readonly before: ObjectRecord
  readonly after: ObjectRecord
  readonly log?: TaskLogChange | undefined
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

/** `after` is an earlier part of the same change: if that fails, nothing is written here. */
export const writeChanges = async (
  changes: readonly RecordChange[],
  after?: Promise<unknown>,
): Promise<void> => {
  await dataStore.updateObjects({
    objects: changes.map(change => objectToRow(change.after)),
    log: changes.flatMap(({ log }) => log ?? []),
    seen: () => changes.map(change => objectToRow(writtenBefore(change))),
    after,
  })
}

export const writeChange = async (change: RecordChange): Promise<void> => {
  await dataStore.updateObject({
    object: objectToRow(change.after),
    log: change.log && [change.log],
    seen: () => [objectToRow(writtenBefore(change))],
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

/** Shows the changes and writes them, all or none. False when they were taken back. */
export const saveTogether = async (changes: readonly RecordChange[]): Promise<boolean> => {
  const [first, ...others] = changes
  upsertObjects(changes.map(({ after }) => after))
  try {
    await (first && !others.length ? writeChange(first) : writeChanges(changes))
    return true
  } catch (error) {
    revertChanges(changes)
    showSaveFailure(error)
    return false
  }
}

/** Writes changes that show already, chunk by chunk; returns the ids of the chunks that were written. */
export const saveInChunks = async (changes: readonly RecordChange[]): Promise<string[]> => {
  const chunks = chunksOf(changes)
  const writes: Promise<void>[] = []
  // All chunks are queued at once, so that a page that is being closed has them in its journal.
  for (const chunk of chunks) writes.push(writeChanges(chunk, writes.at(-1)))
  const results = await Promise.allSettled(writes)
  const failed = results.findIndex(({ status }) => status === "rejected")
  if (failed < 0) return changes.map(({ after }) => after.id)
  const written = chunks.slice(0, failed).flat()
  revertChanges(changes.slice(written.length))
  showSaveFailure((results[failed] as PromiseRejectedResult).reason)
  return written.map(({ after }) => after.id)
}
