/** What the server notes down about uploads, beside the synced tables. */
export const uploadSchema = `
  -- Answers already given, for a device that didn't hear one.
  CREATE TABLE IF NOT EXISTS uploads (
    user_id TEXT NOT NULL, operation_id TEXT NOT NULL, digest TEXT NOT NULL,
    outcomes TEXT NOT NULL, at TEXT NOT NULL,
    PRIMARY KEY (user_id, operation_id, digest)
  ) WITHOUT ROWID;
  CREATE INDEX IF NOT EXISTS uploads_at ON uploads (at);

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
