/**
 * After a loss each device brings the state of a row that it had received, in whatever order they come.
 * What counts is the latest: here is noted which one that is so far, also where the backup says the same.
 */
import type { Steps } from "../fairness/groupCommit.ts"
import { perStore } from "../store/openStore.ts"
import type { RowOp } from "./checkRowOp.ts"
import type { Upload } from "./uploadSession.ts"

const statements = perStore(({ db }) => ({
  read: db
    .prepare<[string, string], number>(
      "SELECT version FROM told_versions WHERE user_id = ? AND row_id = ?",
    )
    .pluck(),
  note: db.prepare<[string, string, number]>(
    `INSERT INTO told_versions (user_id, row_id, version) VALUES (?, ?, ?)
     ON CONFLICT (user_id, row_id) DO UPDATE SET version = max(version, excluded.version)`,
  ),
}))

/** A deletion comes after the state that was deleted. */
export const versionTold = ({ kind, baseVersion }: RowOp): number =>
  kind === "DELETE" && baseVersion > 0 ? baseVersion + 1 : baseVersion

const latestTold = ({ store, userId }: Upload, id: string): number =>
  statements(store).read.get(userId, id) ?? 0

/** Whether a device has told as much of a row already, or more. */
export const isTold = (upload: Upload, { id }: RowOp, least: "as much" | "more" = "as much") => {
  const version = upload.oldVersions.get(id) ?? 0
  if (version <= 0) return false
  const latest = latestTold(upload, id)
  return least === "more" ? latest > version : latest >= version
}

/** Whether a note has been told of, be it in this upload, as it was when it had the line as it comes now. */
export const isNoteTold = (upload: Upload, { id }: RowOp, noteId: string): boolean => {
  const version = upload.oldVersions.get(id) ?? 0
  if (version <= 0) return false
  return (upload.oldVersions.get(noteId) ?? 0) >= version || latestTold(upload, noteId) >= version
}

export function* noteTold({ store, userId }: Upload, ops: readonly RowOp[]): Steps<void> {
  const { note } = statements(store)
  for (const op of ops) {
    const version = versionTold(op)
    if (version > 0) note.run(userId, op.id, version)
    yield
  }
}
