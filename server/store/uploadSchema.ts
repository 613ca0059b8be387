/** What the server notes down about uploads, beside the synced tables. */
export const uploadSchema = `
  -- Answers already given, for a device that didn't hear one.
  CREATE TABLE IF NOT EXISTS uploads (
    user_id TEXT NOT NULL, operation_id TEXT NOT NULL, digest TEXT NOT NULL,
    outcomes TEXT NOT NULL, at TEXT NOT NULL,
    PRIMARY KEY (user_id, operation_id, digest)
  ) WITHOUT ROWID;
  CREATE INDEX IF NOT EXISTS uploads_at ON uploads (at);

  -- What changed in an object within a few minutes on one device, and the rows as they were before.
  CREATE TABLE IF NOT EXISTS history_points (
    id INTEGER PRIMARY KEY, object_id TEXT NOT NULL, client_id TEXT NOT NULL, kind TEXT NOT NULL,
    started_at TEXT NOT NULL, ended_at TEXT NOT NULL
  );
  CREATE INDEX IF NOT EXISTS history_points_object ON history_points (object_id, id);
  CREATE TABLE IF NOT EXISTS history_rows (
    point_id INTEGER NOT NULL, row_id TEXT NOT NULL, version INTEGER NOT NULL,
    text_version INTEGER NOT NULL, before TEXT,
    PRIMARY KEY (point_id, row_id)
  ) WITHOUT ROWID;
  CREATE INDEX IF NOT EXISTS history_rows_row ON history_rows (row_id);

  -- Values that lost against another device's, until someone picks or drops them.
  CREATE TABLE IF NOT EXISTS conflicts (
    id TEXT PRIMARY KEY, object_id TEXT NOT NULL, row_id TEXT NOT NULL, client_id TEXT NOT NULL,
    at TEXT NOT NULL, changes TEXT NOT NULL
  ) WITHOUT ROWID;
  CREATE INDEX IF NOT EXISTS conflicts_object ON conflicts (object_id);
  CREATE INDEX IF NOT EXISTS conflicts_row ON conflicts (row_id);

  -- The device that put an object in the trash or deleted it.
  CREATE TABLE IF NOT EXISTS removed_objects (
    object_id TEXT PRIMARY KEY, client_id TEXT NOT NULL
  ) WITHOUT ROWID;

  -- What the server changed to follow a merge, as it must be known to take the merge back.
  CREATE TABLE IF NOT EXISTS redirected_links (
    redirect_id TEXT NOT NULL, row_id TEXT NOT NULL, trace TEXT NOT NULL,
    PRIMARY KEY (redirect_id, row_id)
  ) WITHOUT ROWID;

  -- Second notes of a day or period that go away again if they stay empty.
  CREATE TABLE IF NOT EXISTS dated_duplicates (
    object_id TEXT PRIMARY KEY, due_at TEXT NOT NULL
  ) WITHOUT ROWID;

  CREATE INDEX IF NOT EXISTS objects_version ON objects (space_id, version);
`
