/*
 * Runs the schema's statements on a real SQLite file and checks what its triggers do. Most tests
 * write plain SQL and then read the upload queue `ps_crud` or the queue of folds, where the
 * triggers have stored the resulting operations. All tests share one database: `beforeEach`
 * applies the schema again, puts back the single block `b` and empties both queues. The last test
 * needs no rows and only compares the text of the table statements with a known hash.
 */
import { mkdtempSync, rmSync } from "node:fs"
import { tmpdir } from "node:os"
import { join } from "node:path"
import { Schema } from "@powersync/common"
import { afterAll, beforeEach, expect, test } from "vitest"
import { rawTableStatements } from "#exchange/syncedTables.ts"
import { hashText } from "#shared/lib/hashText.ts"
import { openLocalDatabase } from "../../../harness/nodeDatabase.ts"
import {
  metaStatements,
  moveUntypedRows,
  schemaStatements,
  schemaVersion,
} from "./schemaStatements.ts"
import {
  markAtomicTransaction,
  markQuietTransaction,
  uploadQueueMaxId,
} from "./transactionMarks.ts"

/**
 * The database is a file in a folder of its own, so it has to be closed before `afterAll` deletes
 * that folder.
 */
const folder = mkdtempSync(join(tmpdir(), "morvi-schema-"))
const schema = new Schema([])
schema.withRawTables(rawTableStatements)
const { database } = openLocalDatabase({ schema, folder, name: "schema.sqlite" })

afterAll(async () => {
  await database.close()
  rmSync(folder, { recursive: true })
})

const run = async (statements: readonly string[]) => {
  for (const statement of statements) await database.execute(statement)
}

/**
 * Ordered by id, so the operations come in the order of the writes that queued them.
 */
const queued = async () => {
  const rows = await database.getAll<{ data: string }>("SELECT data FROM ps_crud ORDER BY id")
  return rows.map(({ data }) => JSON.parse(data))
}

const clearQueue = () => run(["DELETE FROM ps_crud", "DELETE FROM local_collapse_queue"])

const collapseQueue = () =>
  database.getAll("SELECT block_id AS id, collapsed FROM local_collapse_queue ORDER BY seq")

// Only blocks and user settings are emptied here; rows that a test adds to other synced tables
// stay for the tests after it. The queues are cleared last, because deleting and inserting blocks
// are local writes that queue operations themselves.
beforeEach(async () => {
  await run([...metaStatements, ...schemaStatements])
  await run(["DELETE FROM blocks", "DELETE FROM user_settings"])
  await run([
    `INSERT INTO blocks (id, space_id, object_id, parent_id, sort_key, part, kind, content, props, version)
    VALUES ('b', 's', 'o', NULL, 'a0', 'notes', 'text', '["old"]', NULL, 7)`,
  ])
  await clearQueue()
})

/**
 * The values of a block's small columns before an edit, which travel with each update. `content`
 * and `props` are large and join them only if they have changed, or if the block is deleted.
 */
const smallBefore = {
  space_id: "s",
  object_id: "o",
  parent_id: null,
  sort_key: "a0",
  part: "notes",
  kind: "text",
}
const patch = (data: object) => ({ op: "PATCH", type: "blocks", id: "b", data })

/**
 * Leaves out `properties`, a large column that the return from the trash doesn't change.
 */
const objectBefore = { space_id: "s", title: "T", class_id: "c", deleted_at: "2024" }

// Each case gives the statements to run and the exact operations that must be queued. An update
// counts only if a writable column gets a different value, so the first two cases queue nothing:
// one writes equal values, the other touches only columns outside the trigger's list. Cases that
// first insert a row of their own delete the PUT of that insert, so that only the update is
// compared.
test.each<[what: string, statements: string[], operations: object[]]>([
  ["the values that are there already", ["UPDATE blocks SET content = content, kind = 'text'"], []],
  ["columns that the server owns", ["UPDATE blocks SET version = 8, updated_at = 'x'"], []],
  [
    "an edit of the text",
    [`UPDATE blocks SET content = '["new"]'`],
    [
      patch({
        base_version: 7,
        __before: { ...smallBefore, content: '["old"]' },
        content: '["new"]',
      }),
    ],
  ],
  [
    "a move, without any text",
    ["UPDATE blocks SET parent_id = 'p', sort_key = 'a1'"],
    [patch({ base_version: 7, __before: smallBefore, parent_id: "p", sort_key: "a1" })],
  ],
  [
    "a return from the trash, whose null must travel",
    [
      `INSERT INTO objects (id, space_id, title, class_id, properties, deleted_at, version)
      VALUES ('o', 's', 'T', 'c', '{}', '2024', 1)`,
      "DELETE FROM ps_crud",
      "UPDATE objects SET deleted_at = NULL",
    ],
    [
      {
        op: "PATCH",
        type: "objects",
        id: "o",
        data: { base_version: 1, __before: objectBefore, deleted_at: null },
      },
    ],
  ],
  [
    "a deleted block with all that it held",
    ["DELETE FROM blocks"],
    [
      {
        op: "DELETE",
        type: "blocks",
        id: "b",
        data: { base_version: 7, __before: { ...smallBefore, content: '["old"]', props: null } },
      },
    ],
  ],
  [
    "a guide's progress with the guide's id",
    [
      "INSERT INTO user_guides (id, guide_id, steps, version) VALUES ('u', 'g', '{}', 0)",
      "DELETE FROM ps_crud",
      "UPDATE user_guides SET seen_at = 'now'",
    ],
    [
      {
        op: "PATCH",
        type: "user_guides",
        id: "u",
        data: {
          base_version: 0,
          __before: {
            guide_id: "g",
            seen_at: null,
            started_at: null,
            dismissed_at: null,
            steps: "{}",
          },
          guide_id: "g",
          seen_at: "now",
        },
      },
    ],
  ],
  [
    "rows without versions",
    [
      "INSERT INTO object_redirects (id, space_id, target_id) VALUES ('r', 's', 't')",
      "DELETE FROM object_redirects",
      "INSERT INTO task_log (id, task_id) VALUES ('l', 't')",
      "UPDATE task_log SET action = 'skip'",
    ],
    [
      {
        op: "PUT",
        type: "object_redirects",
        id: "r",
        data: { space_id: "s", target_id: "t" },
      },
      { op: "DELETE", type: "object_redirects", id: "r", data: {} },
      {
        op: "PUT",
        type: "task_log",
        id: "l",
        data: { space_id: null, task_id: "t", day: null, action: null, at: null },
      },
    ],
  ],
])("the upload holds %s", async (_, statements, operations) => {
  await run(statements)
  // `toEqual` tells null from a missing member. That matters for `deleted_at: null`, which must
  // reach the server, and for `guide_id`, which is sent although it hasn't changed. Rows without
  // versions have neither `base_version` nor `__before`, so their DELETE holds an empty object.
  // The update of `task_log` queues nothing, as that table only uploads inserts.
  expect(await queued()).toEqual(operations)
})

test("folding queues the fold and no row operation", async () => {
  // The second update finds the block folded already, so the trigger's condition fails and the
  // queue keeps one entry.
  await run(["UPDATE blocks SET collapsed = 1", "UPDATE blocks SET collapsed = 1"])
  expect(await queued()).toEqual([])
  expect(await collapseQueue()).toEqual([{ id: "b", collapsed: 1 }])
})

test("a block is folded as long as a setting says so, whichever comes first", async () => {
  const folded = async () =>
    (await database.getAll<{ collapsed: number }>("SELECT collapsed FROM blocks ORDER BY id")).map(
      row => row.collapsed,
    )
  const setting = (id: string, item: string) =>
    `INSERT INTO user_settings (id, key, item) VALUES ('${id}', 'collapsed', '${item}')`
  // Block `b` has two settings, and `c` has one that arrives before the block itself. So `b` is
  // folded by the trigger on settings, and `c` by the one on new blocks.
  await run([setting("1", "b"), setting("2", "b"), setting("3", "c")])
  await run(["INSERT INTO blocks (id) VALUES ('c')"])
  expect(await folded()).toEqual([1, 1])
  // Takes one of two settings from `b` and the only one from `c`. `b` stays folded because setting
  // 2 still names it, while `c` unfolds.
  await run(["DELETE FROM user_settings WHERE id IN ('1', '3')"])
  expect(await folded()).toEqual([1, 0])
})

test("a mark names the transaction that queued something", async () => {
  await database.writeTransaction(async tx => {
    const before = await uploadQueueMaxId(tx)
    await tx.execute("UPDATE blocks SET kind = 'todo'")
    await markAtomicTransaction(tx, before)
  })
  await database.writeTransaction(async tx => {
    const before = await uploadQueueMaxId(tx)
    await tx.execute("UPDATE blocks SET kind = 'todo'")
    await markQuietTransaction(tx, before)
  })
  const marked = await database.getAll("SELECT tx_id FROM local_atomic_tx")
  expect(marked).toEqual(await database.getAll("SELECT tx_id FROM ps_crud"))
  expect(marked).toHaveLength(1)
  expect(await database.getAll("SELECT * FROM local_quiet_tx")).toEqual([])
})

test("parked guides move into their tables and are not uploaded", async () => {
  // The edit of the block stands in the queue before the move. It must survive, since the move may
  // delete only operations with higher ids, which its own inserts have queued.
  await run([
    "UPDATE blocks SET kind = 'todo'",
    `INSERT INTO ps_untyped (type, id, data) VALUES
    ('guides', 'g', '{"name":"First steps","sort":2}'),
    ('user_guides', 'u', '{"guide_id":"g","steps":"{}"}'), ('other', 'o', '{}')`,
  ])
  await database.writeTransaction(moveUntypedRows)
  expect(await database.getAll("SELECT id, name, sort FROM guides")).toEqual([
    { id: "g", name: "First steps", sort: 2 },
  ])
  expect(await database.getAll("SELECT guide_id, steps FROM user_guides WHERE id = 'u'")).toEqual([
    { guide_id: "g", steps: "{}" },
  ])
  // No synced table is called `other`, so that row stays parked until there is one.
  expect(await database.getAll("SELECT type FROM ps_untyped")).toEqual([{ type: "other" }])
  expect((await queued()).map(({ type }) => type)).toEqual(["blocks"])
})

test("the synced tables of devices change only together with the version of the schema", () => {
  // Keeps the synced tables and leaves out those that begin with `local_`, as well as indexes and
  // triggers, which can change without a new version. The hash covers the joined text, so even
  // another order of columns changes it.
  const made = schemaStatements.filter(sql => /^CREATE TABLE IF NOT EXISTS (?!local_)/.test(sql))
  // If this fails because the columns have changed, raise `schemaVersion` and put both new numbers
  // here.
  expect([schemaVersion, hashText(made.join())]).toEqual([1, 2217453799])
})
