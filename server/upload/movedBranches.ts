import { groupBy } from "#shared/lib/groupBy.ts"
import type { Row } from "../store/buckets.ts"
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

const bringBackUnder = (
  { rows }: Upload,
  moved: Iterable<string>,
  deleted: readonly Row[],
): Row[] => {
  const byParent = groupBy(deleted, row => row.parent_id)
  const under = [...moved].flatMap(id => byParent.get(id) ?? [])
  for (const row of under) {
    rows.write("blocks", { ...row, deleted_at: null }, "server")
    under.push(...(byParent.get(row.id) ?? []))
  }
  return under
}

/** The deletion came first: `row` is what it left of the moved line. */
export const reviveBranch = (upload: Upload, row: Row): void => {
  const deleted = deletedTogether(upload, String(row.object_id), String(row.deleted_at))
  bringBackUnder(upload, [row.id], deleted)
}

/** The move came first: the device that deletes believes the lines to be where they were. */
export const keepMovedBranches = (upload: Upload): void => {
  const { rows, outcomes, movedElsewhere, deletedBy } = upload
  if (movedElsewhere.size === 0) return
  const deleted = rows
    .changes("blocks")
    .flatMap(({ before, after }) => (isRowThere(before) && !isRowThere(after) ? [after] : []))
  for (const { id } of bringBackUnder(upload, movedElsewhere, deleted)) {
    const op = deletedBy.get(id)
    if (op) outcomes[op.index] = unchanged
  }
}
