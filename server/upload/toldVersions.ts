/**
 * After a loss each device brings the state of a row that it had received, in whatever order they come.
 * What counts is the latest: here is noted which one that is so far, also where the backup says the same.
 */
import type { Steps } from "../fairness/groupCommit.ts"
import { countAsWritten } from "../history/journal.ts"
import { perStore } from "../store/openStore.ts"
import { isSameEra } from "../store/versionEras.ts"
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

/** The latest version of a row of which devices have told; 0 when none has. */
const toldVersion = ({ store, userId }: Upload, id: string): number =>
  statements(store).read.get(userId, id) ?? 0

/**
 * Whether a device has told as much of a row already, or more. `ofId` asks that of the note in which the
 * row stands.
 */
export const isTold = (upload: Upload, { id }: Pick<RowOp, "id">, ofId = id): boolean => {
  const version = upload.oldVersions.get(id) ?? 0
  if (version <= 0) return false
  const told = toldVersion(upload, ofId)
  return told >= version && isSameEra(told, version)
}

/** Whether a row was changed or deleted after a device had told of it. */
export const isWrittenSinceTold = (upload: Upload, { table, id }: RowOp): boolean => {
  const told = toldVersion(upload, id)
  return told > 0 && Number(upload.rows.read(table, id)?.version) > told
}

/**
 * When the server has lost its data twice, one device may know a row from before the first loss and another
 * one from after it. Neither state builds on the other, whatever their versions say. So the one that stands
 * here counts as written since, also for what the second device has yet to send, and both are kept.
 */
export const keepUnrelated = (upload: Upload, { table, id, baseVersion }: RowOp): void => {
  const told = toldVersion(upload, id)
  if (told === 0 || told > baseVersion || isSameEra(told, baseVersion)) return
  // Else it was told after an earlier loss, and this device has had the row from the server since.
  const version = Number(upload.rows.readStored(table, id)?.version)
  if (version > baseVersion) countAsWritten(upload.store, id, version)
}

/** To be called before the rows are written: their new versions are of the next era. */
export const beginEra = (
  { store, userId, spaces }: Upload,
  told: ReadonlyMap<string, number>,
): void => {
  let latest = 0
  for (const version of told.values()) latest = Math.max(latest, version)
  if (latest > 0) for (const owner of [userId, ...spaces]) store.leaveEra(owner, latest)
}

/** To be called once the rows are written: an upload that was broken off comes again. */
export function* noteTold(
  { store, userId }: Upload,
  told: Iterable<readonly [id: string, version: number]>,
): Steps<void> {
  const { note } = statements(store)
  for (const [id, version] of told) {
    if (version > 0) note.run(userId, id, version)
    yield
  }
}
