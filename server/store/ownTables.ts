/** The tables that only the server has, besides the synced ones. */
import type { Database } from "better-sqlite3"

/**
 * A table that exists stays as it is, whatever this text says, so a new column also needs a step
 * such as `upgradeSessions` to reach older databases. `name_key` is what keeps accounts apart: two
 * different names with the same key can't both be stored. No foreign key ties a session to its
 * account, so deleting an account leaves its sessions unless they are deleted too.
 */
export const accountSchema = `
  CREATE TABLE IF NOT EXISTS accounts (
    id TEXT PRIMARY KEY, name TEXT NOT NULL, name_key TEXT NOT NULL UNIQUE,
    password TEXT NOT NULL, created_at TEXT NOT NULL
  );
  -- \`origin\`: the old session that this one has replaced.
  CREATE TABLE IF NOT EXISTS sessions (
    token_hash BLOB PRIMARY KEY, account_id TEXT NOT NULL, expires_at INTEGER NOT NULL, origin BLOB
  ) WITHOUT ROWID;
`

/** Adds the origins of sessions to databases of builds before 2 January 2027. */
export const upgradeSessions = (db: Database): void => {
  const columns = db.prepare("SELECT name FROM pragma_table_info('sessions')").pluck().all()
  // An empty list means that there is no such table yet, and ALTER TABLE would fail on it. It
  // would also fail if the column were there, so the second check lets this run at every start.
  if (columns.length > 0 && !columns.includes("origin")) {
    // Sessions that exist already get NULL here, which the column must therefore allow.
    db.exec("ALTER TABLE sessions ADD COLUMN origin BLOB")
  }
}

/**
 * Shared with `upgradeConflicts`, so that new and upgraded databases get the same table. The
 * upgrade copies by position, so its SELECT must follow the order of these columns. SQLite keeps
 * the text between the parentheses, comments included: the words that `upgradeConflicts` searches
 * for must not appear there, or it would rebuild the table each time.
 */
const conflicts = `
  -- Values that gave way to another device's, until the user restores or discards them. They have row ids,
  -- since SQLite would otherwise read many long texts to find one.
  CREATE TABLE IF NOT EXISTS conflicts (
    id TEXT PRIMARY KEY, object_id TEXT NOT NULL, row_id TEXT NOT NULL, client_id TEXT NOT NULL,
    at TEXT NOT NULL, changes TEXT NOT NULL
  );
`

/** Gives row ids to the conflicts in databases of builds before 3 January 2027. */
export const upgradeConflicts = (db: Database): void => {
  const sql = db.prepare("SELECT sql FROM sqlite_schema WHERE name = 'conflicts'").pluck().get()
  // Without the table `sql` is undefined, which becomes the text "undefined" and ends here as
  // well.
  if (!String(sql).includes("WITHOUT ROWID")) return
  // The rename comes first because CREATE TABLE IF NOT EXISTS would otherwise skip the new table.
  // If this stopped halfway without a transaction, the rows could stay behind in `old_conflicts`,
  // and the next run would return early. Dropping the old table also drops its indexes, so
  // `uploadSchema` has to run afterwards to make them again.
  db.transaction(() =>
    db.exec(`
      ALTER TABLE conflicts RENAME TO old_conflicts;
      ${conflicts}
      INSERT INTO conflicts SELECT id, object_id, row_id, client_id, at, changes FROM old_conflicts;
      DROP TABLE old_conflicts;
    `),
  )()
}

/**
 * Drops the duplicates in databases of builds before 3 January 2027, which lack their spaces. The server finds
 * them again when it starts.
 */
export const upgradeDuplicates = (db: Database): void => {
  // This must run before `uploadSchema`, which would keep an old table as it is and then fail to
  // make the index on its missing `space_id`.
  const columns = db.prepare("SELECT name FROM pragma_table_info('dated_duplicates')").pluck().all()
  if (columns.length === 0) return
  // An earlier build that ran again in between leaves the space empty.
  if (columns.includes("space_id")) db.exec("DELETE FROM dated_duplicates WHERE space_id = ''")
  else db.exec("DROP TABLE dated_duplicates")
}

/**
 * The table `objects` must exist before this runs, since the last index is on it and nothing here
 * makes it. The digest is part of the key of `uploads`: if a device sends operation 7 twice with
 * different contents, there is room for both answers, and neither passes for the other.
 */
export const uploadSchema = `
  -- Answers to uploads, for devices that upload the same again because they missed the answer.
  CREATE TABLE IF NOT EXISTS uploads (
    user_id TEXT NOT NULL, operation_id TEXT NOT NULL, digest TEXT NOT NULL,
    outcomes TEXT NOT NULL, at TEXT NOT NULL,
    PRIMARY KEY (user_id, operation_id, digest)
  ) WITHOUT ROWID;
  CREATE INDEX IF NOT EXISTS uploads_at ON uploads (at);

  -- The number of the last transaction that each device has uploaded.
  CREATE TABLE IF NOT EXISTS devices (
    user_id TEXT NOT NULL, client_id TEXT NOT NULL, last_tx INTEGER NOT NULL,
    PRIMARY KEY (user_id, client_id)
  ) WITHOUT ROWID;

  -- The latest version of each row that devices have sent back after a loss of data.
  CREATE TABLE IF NOT EXISTS told_versions (
    user_id TEXT NOT NULL, row_id TEXT NOT NULL, version INTEGER NOT NULL,
    PRIMARY KEY (user_id, row_id)
  ) WITHOUT ROWID;

  ${conflicts}
  CREATE INDEX IF NOT EXISTS conflicts_object ON conflicts (object_id);
  CREATE INDEX IF NOT EXISTS conflicts_row ON conflicts (row_id);

  -- Digests of the values of lines and notes that a device sent in changes which were refused together.
  CREATE TABLE IF NOT EXISTS refused_values (
    client_id TEXT NOT NULL, row_id TEXT NOT NULL, digest BLOB NOT NULL,
    PRIMARY KEY (client_id, row_id, digest)
  ) WITHOUT ROWID;

  -- The device that put an object in the trash or deleted it.
  CREATE TABLE IF NOT EXISTS removed_objects (
    object_id TEXT PRIMARY KEY, client_id TEXT NOT NULL
  ) WITHOUT ROWID;

  -- The links that the server changed after a merge of notes, to change them back if it is undone.
  CREATE TABLE IF NOT EXISTS redirected_links (
    redirect_id TEXT NOT NULL, row_id TEXT NOT NULL, trace TEXT NOT NULL,
    PRIMARY KEY (redirect_id, row_id)
  ) WITHOUT ROWID;

  -- Further notes of a day or period, which are soon merged into the first one.
  CREATE TABLE IF NOT EXISTS dated_duplicates (
    object_id TEXT PRIMARY KEY, space_id TEXT NOT NULL DEFAULT '', due_at TEXT NOT NULL
  ) WITHOUT ROWID;
  CREATE INDEX IF NOT EXISTS dated_duplicates_due ON dated_duplicates (space_id, due_at);

  -- The keys of the titles and aliases in each space, up to a version of its objects.
  CREATE TABLE IF NOT EXISTS object_names (
    space_id TEXT NOT NULL, key TEXT NOT NULL, object_id TEXT NOT NULL,
    PRIMARY KEY (space_id, key, object_id)
  ) WITHOUT ROWID;
  CREATE INDEX IF NOT EXISTS object_names_object ON object_names (object_id);
  CREATE TABLE IF NOT EXISTS named_spaces (
    space_id TEXT PRIMARY KEY, version INTEGER NOT NULL
  ) WITHOUT ROWID;

  CREATE INDEX IF NOT EXISTS objects_version ON objects (space_id, version);
`

/**
 * `upgrade` fills this table by position, so a change to the columns needs the same change there.
 * All but `row_id` can be null, for rows that no device, or only one, has edited.
 */
const rowWriters = `
  -- The device that edited a row last, and the last other device. The server doesn't count as one.
  CREATE TABLE IF NOT EXISTS row_writers (
    row_id TEXT PRIMARY KEY, client_id TEXT, version INTEGER, other_id TEXT, other_version INTEGER,
    text_client_id TEXT
  ) WITHOUT ROWID;
`

/**
 * `lines` holds a whole file in one value, so a change to a single line means writing all of it
 * again.
 */
export const importSchema = `
  -- Imports and exports that are running, or were so when the server crashed.
  CREATE TABLE IF NOT EXISTS running_work (
    id TEXT PRIMARY KEY, is_running INTEGER NOT NULL, crashes INTEGER NOT NULL
  ) WITHOUT ROWID;

  -- The time at which an imported row was last changed before the import.
  CREATE TABLE IF NOT EXISTS imported_rows (
    row_id TEXT PRIMARY KEY, changed_at TEXT NOT NULL
  ) WITHOUT ROWID;

  -- The lines of each imported file at its last import: the id of each text, and that of its row if it has
  -- another one. A row for each folder has its pictures by their paths.
  CREATE TABLE IF NOT EXISTS imported_files (
    file_id TEXT PRIMARY KEY, lines TEXT NOT NULL
  ) WITHOUT ROWID;
`

/** The history of all objects, and the devices that wrote their rows last. */
export const historySchema = `
  -- The edits of one object by one device within a few minutes. \`is_start\`: the oldest point of the
  -- object, which has no earlier states of its rows.
  CREATE TABLE IF NOT EXISTS history_points (
    id INTEGER PRIMARY KEY, object_id TEXT NOT NULL, client_id TEXT NOT NULL, kind TEXT NOT NULL,
    started_at TEXT NOT NULL, ended_at TEXT NOT NULL, is_start INTEGER NOT NULL DEFAULT 0,
    blocks INTEGER NOT NULL DEFAULT 0, object INTEGER NOT NULL DEFAULT 0
  );
  CREATE INDEX IF NOT EXISTS history_points_object ON history_points (object_id, id);
  CREATE INDEX IF NOT EXISTS history_points_age ON history_points (ended_at) WHERE is_start = 0;

  -- The rows that a point has changed, as they were before.
  CREATE TABLE IF NOT EXISTS history_rows (
    point_id INTEGER NOT NULL, row_id TEXT NOT NULL, version INTEGER NOT NULL, before TEXT,
    PRIMARY KEY (point_id, row_id)
  ) WITHOUT ROWID;
  ${rowWriters}
`

/**
 * Makes the table of last writers from the history, for databases of builds before 24 December 2026.
 */
export const upgradeHistory = (db: Database): void => {
  // This must run before `historySchema`, whose index on `ended_at` needs the column `is_start`
  // that older tables lack. `text_version` marks the old layout, and the upgrade drops it, so it
  // runs only once.
  const columns = db.prepare("SELECT name FROM pragma_table_info('history_rows')").pluck().all()
  // In one transaction, since ADD COLUMN fails on a column that exists: a half-finished upgrade
  // could never be repeated.
  if (columns.includes("text_version")) db.transaction(() => db.exec(upgrade))()
}

/**
 * A point of note n1 that changed n1, b1 and b2 gets `blocks` 2 and `object` 1. `edits` takes the
 * highest version for each row and device, so places 1 and 2 are different devices: if A wrote
 * versions 5 and 9 and B wrote 7, the row gets A with 9 and B with 7. The left joins keep rows
 * without such edits, with nulls. `texts` ranks by `text_version`, so that column can be dropped
 * only after the INSERT.
 */
const upgrade = `
  ALTER TABLE history_points ADD COLUMN is_start INTEGER NOT NULL DEFAULT 0;
  ALTER TABLE history_points ADD COLUMN blocks INTEGER NOT NULL DEFAULT 0;
  ALTER TABLE history_points ADD COLUMN object INTEGER NOT NULL DEFAULT 0;
  UPDATE history_points SET
    blocks = (SELECT count(*) FROM history_rows WHERE point_id = id AND row_id <> object_id),
    object = EXISTS (SELECT 1 FROM history_rows WHERE point_id = id AND row_id = object_id);
  ${rowWriters}
  WITH writers AS (
    SELECT row_id, client_id, kind, version, text_version
    FROM history_rows JOIN history_points ON id = point_id
  ), edits AS (
    SELECT row_id, client_id, max(version) AS version,
      row_number() OVER (PARTITION BY row_id ORDER BY max(version) DESC) AS place
    FROM writers WHERE client_id <> '' AND kind <> 'seed' GROUP BY row_id, client_id
  ), texts AS (
    SELECT row_id, client_id,
      row_number() OVER (PARTITION BY row_id ORDER BY text_version DESC) AS place
    FROM writers WHERE text_version > 0
  )
  INSERT INTO row_writers
    SELECT ids.row_id, last.client_id, last.version, other.client_id, other.version, texts.client_id
    FROM (SELECT DISTINCT row_id FROM history_rows) AS ids
      LEFT JOIN edits AS last ON last.row_id = ids.row_id AND last.place = 1
      LEFT JOIN edits AS other ON other.row_id = ids.row_id AND other.place = 2
      LEFT JOIN texts ON texts.row_id = ids.row_id AND texts.place = 1;
  DROP INDEX history_rows_row;
  ALTER TABLE history_rows DROP COLUMN text_version;
`
