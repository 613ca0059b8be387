import { groupBy } from "#shared/lib/groupBy.ts"
import type { Row, SqlValue } from "../store/buckets.ts"
import { perStore } from "../store/perStore.ts"
import { unchanged } from "./uploadProtocol.ts"
import { isRowThere, type Upload } from "./uploadSession.ts"

/**
 * A line that one device moves stays there when another deletes the place that it came from, whichever
 * the server hears of first. All that was under it has gone along, though only the line itself says so.
 */

const deletedAt = perStore(({ db }) =>
  db
    .prepare<[string, string], string>(
      "SELECT id FROM blocks WHERE object_id = ? AND deleted_at = ?",
    )
    .pluck(),
)

/** The blocks of an object that went in one upload and have not come back. */
export const deletedTogether = ({ rows, store }: Upload, objectId: string, at: string): Row[] =>
  deletedAt(store)
    .all(objectId, at)
    .flatMap(id => {
      const row = rows.read("blocks", id)
      return row && !isRowThere(row) ? [row] : []
    })

type Children = ReadonlyMap<SqlValue | undefined, readonly Row[]>

/** Brings back what is still gone, and answers that. */
const bringBackUnder = ({ rows }: Upload, moved: Iterable<string>, deleted: Children): Row[] => {
  const goneUnder = (id: string) =>
    (deleted.get(id) ?? []).filter(row => !isRowThere(rows.read("blocks", row.id)))
  const under = [...moved].flatMap(goneUnder)
  for (const row of under) {
    rows.write("blocks", { ...row, deleted_at: null }, "server")
    under.push(...goneUnder(row.id))
  }
  return under
}

/** A thousand lines may leave one deleted branch in one upload. */
const deletedBranches = new WeakMap<Upload, Map<string, Children>>()

/** The deletion came first: `row` is what it left of the moved line. */
export const reviveBranch = (upload: Upload, { id, object_id, deleted_at }: Row): void => {
  let branches = deletedBranches.get(upload)
  if (!branches) deletedBranches.set(upload, (branches = new Map()))
  const key = `${object_id} ${deleted_at}`
  let deleted = branches.get(key)
  if (!deleted) {
    const together = deletedTogether(upload, String(object_id), String(deleted_at))
    branches.set(key, (deleted = groupBy(together, row => row.parent_id)))
  }
  bringBackUnder(upload, [id], deleted)
}

/** The move came first: the device that deletes believes the lines to be where they were. */
export const keepMovedBranches = (upload: Upload): void => {
  const { rows, outcomes, movedElsewhere, deletedBy } = upload
  if (movedElsewhere.size === 0) return
  const deleted = rows
    .changes("blocks")
    .flatMap(({ before, after }) => (isRowThere(before) && !isRowThere(after) ? [after] : []))
  const children = groupBy(deleted, row => row.parent_id)
  for (const { id } of bringBackUnder(upload, movedElsewhere, children)) {
    const op = deletedBy.get(id)
    if (op) outcomes[op.index] = unchanged
  }
}
