/** Writes the rows of an exported library, which its import has read and checked. */
import type { Store } from "../store/openStore.ts"
import { reachOf } from "../store/ownRows.ts"
import type { RowOp, Values } from "../upload/checkRowOp.ts"
import { applyObjectOp } from "../upload/objectOps.ts"
import { applyPlainOp } from "../upload/plainOps.ts"
import { emptyRow } from "../upload/rowDraft.ts"
import { settleUpload } from "../upload/settleUpload.ts"
import { applied } from "../upload/uploadProtocol.ts"
import { createUpload, type Upload } from "../upload/uploadSession.ts"
import type { Renamed } from "./writeNotes.ts"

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
  /** The home note that nobody has written in, which becomes the one of the package. */
  readonly blankHome: string | null
}

const startUpload = ({ store, userId }: LibraryTarget): Upload =>
  createUpload({
    store,
    clientId: "import",
    now: new Date().toISOString(),
    historyKind: "import",
    quiet: true,
    ...reachOf(store, userId),
  })

const takeHome = (upload: Upload, home: string, { values }: RowOp): void => {
  const { rows, now } = upload
  for (const block of rows.blocksBy("object_id", home)) {
    rows.write("blocks", { ...block, deleted_at: now })
  }
  const { title = null, properties = null } = values
  rows.write("objects", { ...rows.read("objects", home)!, title, properties })
  upload.titledBy.set(home, { index: upload.outcomes.length, isNew: false })
  upload.outcomes.push(applied)
}

/** Answers the objects that weren't here, and the titles that were taken. */
export const writeLibraryObjects = (
  target: LibraryTarget,
  { objects, blankHome }: LibraryObjects,
): { readonly fresh: readonly string[]; readonly renamed: readonly Renamed[] } =>
  target.store.transaction(() => {
    const upload = startUpload(target)
    const { rows, outcomes, titledBy } = upload
    const fresh = new Map<string, string>()
    for (const { op, times } of objects) {
      if (op.id === blankHome) takeHome(upload, op.id, op)
      else {
        const outcome = applyObjectOp(upload, { ...op, index: outcomes.length })
        outcomes.push(outcome)
        if (outcome.status !== "applied") continue
        const written = rows.read("objects", op.id)!
        rows.write("objects", { ...written, ...times, import_job_id: target.jobId })
      }
      fresh.set(op.id, String(op.values.title))
    }
    settleUpload(upload)
    const renamed = Array.from(titledBy).flatMap(([id, { index }]) => {
      const [from, to] = [fresh.get(id), outcomes[index]?.renamedTo]
      return from !== undefined && to !== undefined ? [{ from, to }] : []
    })
    return { fresh: [...fresh.keys()], renamed }
  })

export interface LibraryBlock extends LibraryRow {
  readonly objectId: string
}

export const writeLibraryBlocks = (
  target: LibraryTarget,
  blocks: readonly LibraryBlock[],
): void => {
  const { store, spaceId } = target
  store.transaction(() => {
    const upload = startUpload(target)
    const { rows } = upload
    for (const { op, times, objectId } of blocks) {
      const { id, values } = op
      if (rows.isTaken("blocks", id)) continue
      if (rows.read("objects", objectId)?.space_id !== spaceId) continue
      rows.write("blocks", { ...emptyRow("blocks", id), ...values, ...times })
    }
    settleUpload(upload)
  })
}

/** Classes, settings and the like, which hang on nothing. */
export const writePlainRows = (target: LibraryTarget, ops: readonly RowOp[]): void =>
  target.store.transaction(() => {
    const upload = startUpload(target)
    for (const op of ops) applyPlainOp(upload, op)
    settleUpload(upload)
  })
