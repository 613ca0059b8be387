/*
 * Opens stores in temporary folders to check what `openStore` makes of an older database and which
 * rights it gives its files. The first two tests turn the tables of a new store back into an older
 * form by SQL, close it and open it again, so that the upgrade meets a file with rows in it.
 */
import { chmodSync, mkdtempSync, rmSync, statSync } from "node:fs"
import { tmpdir } from "node:os"
import { join } from "node:path"
import { expect, test } from "vitest"
import { conflictsOf } from "../upload/conflicts.ts"
import { openStore } from "./openStore.ts"

test("a database of an earlier version gets the columns that have come since", () => {
  const folder = mkdtempSync(join(tmpdir(), "morvi-store-"))
  const row = { id: "t", name: "Template", user_id: "u" }
  const old = openStore(folder)
  old.writeRow("official_templates", row)
  // The stored "u" goes with the column, so the reopened store gives null until the row is written
  // again.
  old.db.exec("ALTER TABLE official_templates DROP COLUMN user_id")
  old.close()

  const store = openStore(folder)
  expect(store.readRow("official_templates", "t")).toMatchObject({
    name: "Template",
    user_id: null,
  })
  store.writeRow("official_templates", row)
  expect(store.readRow("official_templates", "t")).toMatchObject(row)
  store.close()
  rmSync(folder, { recursive: true })
})

test("conflicts of an earlier version stay in their notes", () => {
  const folder = mkdtempSync(join(tmpdir(), "morvi-store-"))
  const old = openStore(folder)
  old.db.exec(`
    DROP TABLE dated_duplicates;
    CREATE TABLE dated_duplicates (object_id TEXT PRIMARY KEY, due_at TEXT NOT NULL) WITHOUT ROWID;
    DROP TABLE conflicts;
    CREATE TABLE conflicts (
      id TEXT PRIMARY KEY, object_id TEXT NOT NULL, row_id TEXT NOT NULL, client_id TEXT NOT NULL,
      at TEXT NOT NULL, changes TEXT NOT NULL
    ) WITHOUT ROWID;
    CREATE INDEX conflicts_object ON conflicts (object_id);
    INSERT INTO conflicts VALUES ('c', 'note', 'line', 'phone', '2026', '{"content":"[]"}');
  `)
  old.close()

  // The second run opens a file that is already upgraded, and must neither lose the conflict nor
  // add it again.
  for (const run of ["first", "second"]) {
    const store = openStore(folder)
    const kept = [...conflictsOf(store, "note")]
    expect(kept, run).toMatchObject([{ id: "c", rowId: "line", changes: { content: "[]" } }])
    // A table made `WITHOUT ROWID` has no `rowid`, so this query would throw if the old table were
    // still there.
    expect(store.db.prepare("SELECT rowid FROM conflicts").all(), run).toHaveLength(1)
    store.close()
  }
  rmSync(folder, { recursive: true })
})

test.skipIf(process.platform === "win32")(
  "other users of the machine can't read the notes, also where they can open the folder",
  () => {
    const folder = mkdtempSync(join(tmpdir(), "morvi-store-"))
    chmodSync(folder, 0o755)
    const store = openStore(folder)
    // Must come before `close`, as SQLite deletes the log when the last connection closes.
    const modes = ["notes.sqlite", "notes.sqlite-wal"].map(name =>
      (statSync(join(folder, name)).mode & 0o777).toString(8),
    )
    expect(modes).toEqual(["600", "600"])
    store.close()
    rmSync(folder, { recursive: true })
  },
)
