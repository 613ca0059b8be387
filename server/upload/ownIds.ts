/**
 * A note or line whose id somebody else has goes on under another one, together with everything that its owner's
 * devices send for it. Copied links contain ids, so a stranger can take one while a restored server lacks the note.
 */
import type { Steps } from "../fairness/groupCommit.ts"
import { ownRowId } from "../store/buckets.ts"
import { namedRows } from "../store/ownRows.ts"
import type { RowOp, Values } from "./checkRowOp.ts"
import { emptyRow } from "./rowDraft.ts"
import type { Upload } from "./uploadSession.ts"

export const withOwnIds = ({ rows, renamed }: Upload, op: RowOp): RowOp => {
  const { kind, table, id } = op
  const rename = (values: Values): Values => {
    const ids = namedRows(table, values).map(named => [
      named.column,
      rows.ownId(named.table, named.id),
    ])
    return { ...values, ...Object.fromEntries(ids) }
  }
  const ownId = rows.ownId(table, id)
  const own = { ...op, id: ownId, values: rename(op.values), before: rename(op.before) }
  const isTold = table === "objects" || leadsToItself(own)
  if (ownId !== id && isTold && kind === "PUT") renamed.set(id, ownId)
  return own
}

/** A restored server also gets back the way to a new id, which `tellOwnIds` writes anew. */
export const leadsToItself = ({ table, id, values }: RowOp): boolean =>
  table === "object_redirects" && values.target_id === id

/** Tells devices where their notes are now, as after a merge: tabs and links then lead there. */
export function* tellOwnIds({ store, rows, renamed, now }: Upload): Steps<void> {
  for (const [id, target_id] of renamed) {
    yield
    // No stranger can compute the new id, and so take this one, too.
    const redirectId = ownRowId(id, target_id)
    // A note that was refused, or deleted at once, isn't stored.
    const note = rows.read("objects", target_id) && store.readRow("objects", target_id)
    if (!note || store.readRow("object_redirects", redirectId)) continue
    const redirect = { ...emptyRow("object_redirects", redirectId), target_id, created_at: now }
    store.writeRow("object_redirects", { ...redirect, space_id: note.space_id ?? null })
  }
}
