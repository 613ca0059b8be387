/** Writes the rows of an exported library, which its import has read and checked. */

import { datedKeys } from "#model/objects/builtinClasses.ts"
import { isRecord } from "#shared/lib/isRecord.ts"
import { parseJsonText } from "#shared/lib/parseJsonText.ts"
import { isHomeTitle } from "../accounts/starterSpace.ts"
import { finish, type Steps } from "../fairness/groupCommit.ts"
import { textWriterOf } from "../history/journal.ts"
import { redirectTarget } from "../links/redirects.ts"
import type { Row } from "../store/buckets.ts"
import type { Store } from "../store/openStore.ts"
import { reachOf } from "../store/ownRows.ts"
import { textColumns } from "../upload/blockOps.ts"
import type { RowOp, Values } from "../upload/checkRowOp.ts"
import { applyObjectOp } from "../upload/objectOps.ts"
import { applyPlainOp } from "../upload/plainOps.ts"
import { emptyRow } from "../upload/rowDraft.ts"
import { settleUpload } from "../upload/settleUpload.ts"
import { mergeProperties } from "../upload/threeWayMerge.ts"
import { applied } from "../upload/uploadProtocol.ts"
import {
  createUpload,
  isObjectLive,
  isRowThere,
  pickColumns,
  sameStored,
  type Upload,
} from "../upload/uploadSession.ts"
import { createLinePlaces, importClient } from "./importedLines.ts"

interface LibraryTarget {
  readonly store: Store
  readonly userId: string
  readonly spaceId: string
  readonly jobId: string
}

/** A row with the times that it had. */
export interface LibraryRow {
  readonly op: RowOp
  readonly times: Values
}

export interface LibraryObjects {
  readonly objects: readonly LibraryRow[]
  /** The home note here, into which that of the package goes. */
  readonly joinedHome: string | null
  /** ISO text. */
  readonly exportedAt: string
}

const startUpload = ({ store, userId }: LibraryTarget): Upload =>
  createUpload({
    store,
    clientId: importClient,
    now: new Date().toISOString(),
    historyKind: "import",
    quiet: true,
    ...reachOf(store, userId),
  })

/** Nobody has changed it since an import brought it, so that a newer package may. */
const isUntouched = (store: Store, rowId: string): boolean =>
  textWriterOf(store, rowId) === importClient

const propertiesOf = ({ properties }: Values): Readonly<Record<string, unknown>> => {
  const read = parseJsonText(String(properties))
  return isRecord(read) ? read : {}
}

/**
 * There is one home note and one for each day. What the package says of them joins what somebody has
 * perhaps written here by now.
 */
const joinObject = ({ rows }: Upload, here: Row, { values }: RowOp): void => {
  const { merged } = mergeProperties({}, propertiesOf(here), propertiesOf(values), () => true)
  const title = (isHomeTitle(here.title) ? values : here).title ?? null
  rows.write("objects", { ...here, title, properties: JSON.stringify(merged) })
}

/** As it was changed where the package comes from. */
const updateObject = ({ rows }: Upload, here: Row, { op: { values }, times }: LibraryRow): void => {
  const wanted = JSON.stringify({ ...propertiesOf(here), ...propertiesOf(values) })
  const properties = sameStored(here.properties, wanted) ? here.properties! : wanted
  const [updated_at = null] = [here, times]
    .map(row => String(row.updated_at ?? ""))
    .sort()
    .reverse()
  const named = pickColumns(values, ["title", "class_id"])
  rows.write("objects", { ...here, ...named, properties, updated_at })
}

/**
 * Answers the objects that weren't here. Like the blocks, whatever is left out when it ends in between
 * comes when the import begins again.
 */
export function* writeLibraryObjects(
  target: LibraryTarget,
  { objects, joinedHome, exportedAt }: LibraryObjects,
): Steps<string[]> {
  const { store } = target
  const importedAt = ({ import_job_id: jobId }: Row): string =>
    String(store.readRow("import_jobs", String(jobId))?.created_at)
  const upload = startUpload(target)
  const { rows, outcomes, titledBy } = upload
  const fresh: string[] = []
  for (const { op, times } of objects) {
    const { id, values } = op
    const index = outcomes.length
    const here = rows.read("objects", id)
    const isUnique = id === joinedHome || datedKeys.has(String(values.class_id))
    const isLive = isObjectLive(here)
    if (isLive && isUnique) {
      joinObject(upload, here, op)
      if (id === joinedHome) titledBy.set(id, { index, isNew: false })
      outcomes.push(applied)
    } else if (isLive && isUntouched(store, id) && exportedAt > importedAt(here)) {
      updateObject(upload, here, { op, times })
      titledBy.set(id, { index, isNew: false })
      outcomes.push(applied)
    } else {
      const outcome = applyObjectOp(upload, { ...op, index })
      outcomes.push(outcome)
      if (outcome.status !== "applied") continue
      const written = rows.read("objects", id)!
      rows.write("objects", { ...written, ...times, import_job_id: target.jobId })
      fresh.push(id)
    }
  }
  yield* settleUpload(upload)
  return fresh
}

export interface LibraryBlock extends LibraryRow {
  readonly objectId: string
  /** The line above, for one that joins others that were here. */
  readonly joinsBehind?: string | null
}

const isBlank = ({ kind, content }: Row): boolean =>
  (kind ?? "text") === "text" && (content ?? "[]") === "[]"

export function* writeLibraryBlocks(
  target: LibraryTarget,
  blocks: readonly LibraryBlock[],
): Steps<void> {
  const { store, spaceId } = target
  const upload = startUpload(target)
  const { rows, now } = upload
  const placeOf = createLinePlaces(rows)
  const joined = new Set<string>()
  for (const { op, times, objectId: wanted, joinsBehind } of blocks) {
    const { id, values } = op
    if (rows.isTaken("blocks", id)) continue
    // Somebody may have merged the note while the import went on.
    const merged = redirectTarget(rows, wanted)
    const objectId = merged ?? wanted
    if (rows.read("objects", objectId)?.space_id !== spaceId) continue
    const here = rows.read("blocks", id)
    const isHere = (row: Row) =>
      row.object_id === objectId || isObjectLive(rows.read("objects", String(row.object_id)))
    if (isRowThere(here) && isHere(here)) {
      if (isUntouched(store, id)) {
        const text = textColumns.map(column => [column, values[column] ?? null])
        rows.write("blocks", { ...here, ...Object.fromEntries(text) })
      }
      continue
    }
    const row = { ...emptyRow("blocks", id), ...values, ...times, object_id: objectId }
    if (joinsBehind === undefined && merged === null) {
      rows.write("blocks", row)
      continue
    }
    // A note that was only begun has an empty line, here or in the package.
    const present = joined.has(objectId) ? [] : rows.blocksBy("object_id", objectId)
    const isWritten = !present.every(isBlank)
    if (isWritten && joinsBehind === null && isBlank(row)) continue
    joined.add(objectId)
    for (const line of isWritten ? [] : present) {
      rows.write("blocks", { ...line, deleted_at: now })
    }
    const place = {
      objectId,
      part: String(values.part),
      parentId: values.parent_id === undefined ? null : (values.parent_id as string | null),
    }
    const previous = joinsBehind ? rows.read("blocks", joinsBehind) : undefined
    rows.write("blocks", { ...row, sort_key: placeOf(place, previous) })
  }
  yield* settleUpload(upload)
}

/** Classes, settings and the like, which hang on nothing. */
export const writePlainRows = (target: LibraryTarget, ops: readonly RowOp[]): void =>
  target.store.transaction(() => {
    const upload = startUpload(target)
    for (const op of ops) applyPlainOp(upload, op)
    finish(settleUpload(upload))
  })
