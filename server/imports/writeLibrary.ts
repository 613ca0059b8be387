/** Writes the rows of an exported library, as `planLibrary` has planned them. */

import { headColumns, mergeRow, recordOf, sameStored, textColumns } from "#exchange/mergeRow.ts"
import { isDefaultHomeTitle } from "../accounts/starterSpace.ts"
import { finish, type Steps } from "../fairness/groupCommit.ts"
import { importClient } from "../history/historyPoints.ts"
import { redirectTarget } from "../links/redirects.ts"
import type { Row, SqlValue } from "../store/buckets.ts"
import { perStore, type Store } from "../store/openStore.ts"
import { accountSpaces } from "../store/ownRows.ts"
import { applyBlockOp } from "../upload/blockOps.ts"
import { bringBackLines, readBranch } from "../upload/deletedElsewhere.ts"
import { applyObjectOp } from "../upload/objectOps.ts"
import { applyPlainOp } from "../upload/plainOps.ts"
import { emptyRow, readBlocks } from "../upload/rowDraft.ts"
import { settleUpload } from "../upload/settleUpload.ts"
import { applied } from "../upload/uploadProtocol.ts"
import { createUpload, isObjectLive, pickColumns, type Upload } from "../upload/uploadSession.ts"
import { createLinePlaces } from "./mergeLines.ts"
import {
  isBlankLine,
  type LibraryChange,
  type LibraryLine,
  type LibraryObject,
  type UnsentChange,
} from "./planLibrary.ts"

interface LibraryTarget {
  readonly store: Store
  readonly userId: string
  readonly spaceId: string
  readonly jobId: string
}

const startUpload = (
  { store, userId }: LibraryTarget,
  own: Partial<Pick<Upload, "clientId" | "quiet">> = {},
): Upload =>
  createUpload({
    store,
    clientId: importClient,
    now: new Date().toISOString(),
    historyKind: "import",
    quiet: true,
    ...accountSpaces(store, userId),
    ...own,
  })

const remember = perStore(({ db }) => {
  const write = db.prepare<[string]>(
    `INSERT INTO imported_rows SELECT value ->> 0, value ->> 1 FROM json_each(?) WHERE true
     ON CONFLICT (row_id) DO UPDATE SET changed_at = max(changed_at, excluded.changed_at)`,
  )
  return (times: readonly (readonly [id: string, changedAt: SqlValue])[]) =>
    write.run(JSON.stringify(times))
})

const rememberTimes = (store: Store, rows: readonly LibraryChange[]): void => {
  const times = rows.map(({ op, times }) => [op.id, times.updated_at ?? null] as const)
  remember(store)(times.filter(([, changedAt]) => changedAt))
}

/**
 * Adds to a note what it lacks. Used for notes that exist only once, such as the home note and daily
 * notes: what was written here stays.
 */
const withAdditions = (here: Row, { op: { values } }: LibraryObject): Row => {
  const added = pickColumns(values, headColumns)
  const { row } = mergeRow<Row>(emptyRow("objects", here.id), added, here)
  return isDefaultHomeTitle(here.title) ? { ...row, title: values.title ?? null } : row
}

/** The note with the changes that were made to it in the exported library. */
const withChanges = (here: Row, { op: { values }, times }: LibraryObject, jobId: string): Row => {
  const wanted = JSON.stringify({ ...recordOf(here.properties), ...recordOf(values.properties) })
  const properties = sameStored(here.properties, wanted) ? here.properties! : wanted
  const next: Row = { ...here, ...pickColumns(values, headColumns), properties }
  const isSame = Object.keys(next).every(column => next[column] === here[column])
  const updated_at = [here, times].map(row => String(row.updated_at ?? "")).sort()[1]!
  return { ...next, updated_at, ...(!isSame && { import_job_id: jobId }) }
}

/**
 * Writes objects and returns the ids of those that are new. If the server ends in between, the import
 * begins again and writes the missing objects.
 */
export function* writeLibraryObjects(
  target: LibraryTarget,
  objects: readonly LibraryObject[],
): Steps<string[]> {
  const { jobId } = target
  const upload = startUpload(target)
  const { rows, outcomes, titledBy } = upload
  const made: string[] = []
  const brought: LibraryObject[] = []
  for (const object of objects) {
    const { op, times, version, takes } = object
    const { id } = op
    const index = outcomes.length
    const here = rows.read("objects", id)
    if (isObjectLive(here) && (takes === "additions" || here.version === version)) {
      const merge = takes === "additions" ? withAdditions : withChanges
      rows.write("objects", merge(here, object, jobId))
      titledBy.set(id, { index, isNew: false })
      outcomes.push(applied)
      brought.push(object)
      continue
    }
    const outcome = applyObjectOp(upload, { ...op, index })
    outcomes.push(outcome)
    if (outcome.status !== "applied") continue
    rows.write("objects", { ...rows.read("objects", id)!, ...times, import_job_id: jobId })
    made.push(id)
    brought.push(object)
  }
  yield* settleUpload(upload)
  rememberTimes(target.store, brought)
  return made
}

export function* writeLibraryLines(
  target: LibraryTarget,
  lines: readonly LibraryLine[],
): Steps<void> {
  const upload = startUpload(target)
  const { rows, now } = upload
  const placeOf = createLinePlaces(rows)
  const joined = new Set<string>()
  const brought: LibraryLine[] = []
  for (const line of lines) {
    const { op, times, version, isPlaced, joins, above } = line
    const { id, values } = op
    const here = rows.read("blocks", id)
    if (here?.version !== version) continue
    brought.push(line)
    if (here && !isPlaced) {
      rows.write("blocks", { ...here, ...pickColumns(values, textColumns) })
      continue
    }
    // Somebody can have merged the note since the import was planned.
    const merged = redirectTarget(rows, String(values.object_id))
    const objectId = merged ?? String(values.object_id)
    if (rows.read("objects", objectId)?.space_id !== target.spaceId) continue
    const row = { ...emptyRow("blocks", id), ...values, ...times, object_id: objectId }
    if (!joins && merged === null) {
      rows.write("blocks", row)
      continue
    }
    if (!joined.has(objectId)) {
      const present = yield* readBlocks(rows, "object_id", objectId)
      const isWritten = !present.every(isBlankLine)
      if (isWritten && above === null && isBlankLine(row)) continue
      joined.add(objectId)
      for (const line of isWritten ? [] : present) {
        rows.write("blocks", { ...line, deleted_at: now })
      }
    }
    const place = {
      objectId,
      part: String(values.part),
      parentId: (values.parent_id ?? null) as string | null,
    }
    const previous = above === null ? undefined : rows.read("blocks", above)
    rows.write("blocks", { ...row, sort_key: placeOf(place, previous) })
  }
  yield* settleUpload(upload)
  rememberTimes(target.store, brought)
}

/**
 * Applies changes that a device hadn't uploaded. If others have changed the same text, their text stays,
 * and the change becomes a conflict in the note's history.
 */
export function* writeUnsent(target: LibraryTarget, changes: readonly UnsentChange[]): Steps<void> {
  // With an id of its own, so that texts from other imports count as those of another device.
  const upload = startUpload(target, { clientId: target.jobId, quiet: false })
  for (const [index, { op }] of changes.entries()) {
    yield
    yield* readBranch(upload, op)
    const apply = op.table === "objects" ? applyObjectOp : applyBlockOp
    upload.outcomes.push(apply(upload, { ...op, index }))
    yield* bringBackLines(upload)
  }
  yield* settleUpload(upload)
  remember(target.store)(changes.map(({ mark }) => [mark, upload.now]))
}

/** Writes classes, settings and the log of tasks, which no other rows depend on. */
export const writePlainRows = (target: LibraryTarget, rows: readonly LibraryChange[]): void =>
  target.store.transaction(() => {
    const upload = startUpload(target)
    for (const { op } of rows) applyPlainOp(upload, op)
    finish(settleUpload(upload))
    rememberTimes(target.store, rows)
  })
