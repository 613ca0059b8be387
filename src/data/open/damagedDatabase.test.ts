/*
 * Damages or thins out the database file of a real client and checks that the rows found in it
 * carry over what the server lacks. Both tests let some rows reach the server, go offline, make
 * further changes, and then read the file from disk. The first fills a new database from the rows
 * and compares it with the old one, which is still open; the second looks only at the sorted rows
 * and the queue made from them.
 */
import { readFile } from "node:fs/promises"
import { Schema } from "@powersync/common"
import { afterAll, beforeAll, expect, test } from "vitest"
import { type FoundRow, readDamagedRows } from "#shared/lib/damagedSqlite.ts"
import { openMemoryDatabase } from "../../../harness/nodeDatabase.ts"
import { createAccount, openClient } from "../../../harness/testClient.ts"
import { startTestServer, type TestServer } from "../../../harness/testServer.ts"
import { waitUntil } from "../../../harness/waitUntil.ts"
import { metaStatements, schemaStatements } from "../schema/schemaStatements.ts"
import { insertFound, readWithoutSentLines, sortFoundRows } from "./damagedDatabase.ts"

let server: TestServer

beforeAll(async () => {
  server = await startTestServer()
})
afterAll(() => server.close())

/**
 * A found row begins with its row number, so 8 entries mean the 7 columns of a row from the
 * server, and 4 the 3 columns of the upload queue.
 */
const isReceived = (row: FoundRow) => row.length === 8
const isQueued = (row: FoundRow) => row.length === 4

/**
 * The pattern fits "Changed", "Changed again" and "Long", but not "Deleted", whose deletion can't
 * be known once the queue is lost. The times are left out, since a row rebuilt from its changes
 * gets new ones.
 */
const notes =
  "SELECT id, space_id, title, class_id, properties, version FROM objects WHERE title LIKE '%ng%' ORDER BY id"
const queue = "SELECT id, tx_id, data FROM ps_crud ORDER BY id"
const clientId = "SELECT value FROM ps_kv WHERE key = 'client_id'"
/**
 * A queue made anew has one change for each note, where the old one may have several, so only the
 * ids are compared.
 */
const changes = "SELECT data ->> 'id' FROM ps_crud WHERE data ->> 'op' <> 'DELETE' GROUP BY 1"

test.each([
  ["a new database gets the same notes and unsent changes", () => true, [notes, queue, clientId]],
  // The changes contain the values from before.
  [
    "changed notes come back even if only their changes can be read",
    (row: FoundRow) => !isReceived(row) && row.length < 12,
    [notes, queue, clientId],
  ],
  [
    "unsent notes and edits are sent even if the upload queue is lost",
    (row: FoundRow) => !isQueued(row),
    ["SELECT * FROM objects WHERE title LIKE '%ng%' ORDER BY id", changes, clientId],
  ],
])("%s", async (name, canBeRead, same) => {
  const page = await openClient(server, await createAccount(server, name))
  const { syncDatabase, currentSpaceId } = page.data
  const insert = (title: string) =>
    syncDatabase.execute(
      `INSERT INTO objects (id, space_id, title, class_id, properties, version)
      VALUES (?, ?, ?, 'RootNote', '{}', 0)`,
      [crypto.randomUUID(), currentSpaceId(), title],
    )
  for (const title of ["Changed", "Changed twice", "Deleted"]) await insert(title)
  // The insert gives no `created_at`, so a value there shows that the server's row has arrived.
  const arrived = "SELECT 1 FROM objects WHERE title = 'Deleted' AND created_at IS NOT NULL"
  await waitUntil(() => syncDatabase.getOptional(arrived), "the server's rows")
  page.goOffline()
  // About 55,000 characters can't fit into a page of 4096 bytes, so reading this row means
  // following it over many pages.
  await insert(`Long ${"and longer ".repeat(5000)}`)
  const edits = [
    `UPDATE objects SET properties = '{"a":"一"}' WHERE title LIKE 'Changed%'`,
    "UPDATE objects SET title = 'Changed again' WHERE title = 'Changed twice'",
    "DELETE FROM objects WHERE title = 'Deleted'",
  ]
  for (const sql of edits) await syncDatabase.execute(sql)
  // Moves everything from the write-ahead log into the main file, the only one that is read below.
  await syncDatabase.execute("PRAGMA wal_checkpoint(TRUNCATE)")
  const content = new Uint8Array(await readFile(page.databaseFile)).fill(90, 0, 4096)
  const { rows, areCurrent } = await readDamagedRows(new Blob([content]), [4096])
  // The first page is lost in this file, but not in all.
  expect(areCurrent).toBe(false)
  // Set to true by hand, as the checkpoint has brought the tables up to date. With false, the
  // tables of notes would be passed over, and a lost queue could not be made anew.
  const found = sortFoundRows({ rows: rows.filter(canBeRead), areCurrent: true })

  const schema = new Schema([])
  const { database, kill } = openMemoryDatabase({ schema, folder: "", name: "next" })
  for (const sql of [...metaStatements, ...schemaStatements]) await database.execute(sql)
  await database.writeTransaction(tx => insertFound(tx, found))
  for (const sql of same) {
    const rows = await syncDatabase.getAll(sql)
    // Two empty results would be equal, too, and prove nothing.
    expect(rows.length).toBeGreaterThan(0)
    expect(await database.getAll(sql)).toEqual(rows)
  }
  kill()
  await page.close()
})

test("of a large file, only lines that the server lacks are kept, also without their queue", async () => {
  const page = await openClient(server, await createAccount(server, "Large"))
  const { syncDatabase, currentSpaceId, homeObjectId } = page.data
  const write = (text: string) =>
    syncDatabase.execute(
      `INSERT INTO blocks (id, space_id, object_id, sort_key, part, kind, content, version)
      VALUES (?, ?, ?, 'b', 'notes', 'text', ?, 0)`,
      [crypto.randomUUID(), currentSpaceId(), homeObjectId(), JSON.stringify([{ text }])],
    )
  for (const text of ["Sent", "Sent and changed"]) await write(text)
  const sent = "SELECT count(*) AS n FROM blocks WHERE content LIKE '%Sent%' AND version > 0"
  await waitUntil(async () => (await syncDatabase.get<{ n: number }>(sent)).n === 2, "the lines")
  page.goOffline()
  // Runs over both lines, but "Sent" doesn't contain the word, so only the other text comes to
  // differ from the server's.
  await syncDatabase.execute(
    "UPDATE blocks SET content = replace(content, 'changed', 'changed here') WHERE sort_key = 'b'",
  )
  await write("Not sent")
  await syncDatabase.execute("PRAGMA wal_checkpoint(TRUNCATE)")
  const file = new Blob([new Uint8Array(await readFile(page.databaseFile))])
  const { rows, areCurrent } = await readWithoutSentLines(file)
  // Without the queue, both changes must come from comparing the device's lines with those
  // received: "Not sent" has no counterpart there, and the edited line has another content.
  const found = sortFoundRows({ rows: rows.filter(row => !isQueued(row)), areCurrent })
  const textsOf = (changes: readonly { type: string; data: { content?: unknown } }[]) =>
    changes
      .filter(({ type }) => type === "blocks")
      .map(({ data }) => String(data.content))
      .sort()
  const lacking = ['[{"text":"Not sent"}]', '[{"text":"Sent and changed here"}]']
  expect(textsOf(found.rows)).toEqual(lacking)
  expect(textsOf(found.queue.map(([, , change]) => JSON.parse(change)))).toEqual(lacking)
  await page.close()
})
