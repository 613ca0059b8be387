/*
 * Runs real clients against a test server and disturbs the traffic between them with lost answers,
 * killed pages, expired tokens, refused rows, size limits and a slow line. A test assigns the
 * shared `server` before it opens devices, and the hook after it closes that server and whatever
 * `clients` holds. Edits go into a device's local database by SQL, as the queue for the server is
 * filled from there. `uploaded` then waits until that queue is empty, and `arrives` polls a device
 * until the row looks as expected.
 */
import { afterEach, expect, test } from "vitest"
import { pause } from "#shared/lib/pause.ts"
import { json } from "../server/http/reply.ts"
import type { Row } from "../server/store/buckets.ts"
import { openNetwork } from "./network.ts"
import { soak } from "./soak.ts"
import { createAccount, openClient, type TestClient } from "./testClient.ts"
import { startTestServer, type TestServer } from "./testServer.ts"
import { waitUntil } from "./waitUntil.ts"

let server: TestServer
const clients: TestClient[] = []

afterEach(async () => {
  // `splice(0)` empties the list while handing over its content, so the next test starts with no
  // clients. They are closed before the server that they are connected to.
  await Promise.all(clients.splice(0).map(client => client.close()))
  await server.close()
})

/**
 * All devices share one account, which is why a row written on one is expected on the others. The
 * cast promises at least two clients, so `count` must not be lower.
 */
const openClients = async (count: number) => {
  const account = await createAccount(server, "Ada")
  const opened = await Promise.all(Array.from({ length: count }, () => openClient(server, account)))
  clients.push(...opened)
  return opened as [TestClient, TestClient, ...TestClient[]]
}

const insertNote = (client: TestClient, id: string, properties: object = {}) =>
  client.data.syncDatabase.execute(
    `INSERT INTO objects (id, space_id, title, class_id, properties, version)
    VALUES (?, ?, ?, 'RootNote', ?, 0)`,
    [id, client.data.currentSpaceId(), `Title of ${id}`, JSON.stringify(properties)],
  )

const readNote = async (client: TestClient, id: string) => {
  const row = await client.data.syncDatabase.getOptional<{ title: string; properties: string }>(
    "SELECT title, properties FROM objects WHERE id = ?",
    [id],
  )
  // A missing row comes back as null and is passed on, so a test can check for absence and
  // `arrives` can keep polling.
  return row && { title: row.title, properties: JSON.parse(row.properties) }
}

/**
 * The column becomes part of the SQL text, since a placeholder can stand only for a value. The
 * value itself is bound.
 */
const update = (client: TestClient, id: string, column: string, value: string) =>
  client.data.syncDatabase.execute(`UPDATE objects SET ${column} = ? WHERE id = ?`, [value, id])

/**
 * An empty queue means that nothing waits any longer, not that everything was accepted: refused
 * rows leave the queue too.
 */
const uploaded = (client: TestClient) =>
  waitUntil(async () => (await client.data.pendingChangeCount()) === 0, "an empty upload queue")

/**
 * Only the listed fields are compared, also inside `properties`: `{ kept: 1 }` matches a row that
 * has `left` and `right` as well.
 */
const arrives = (client: TestClient, id: string, expected: object) =>
  expect.poll(() => readNote(client, id), { timeout: 10_000, interval: 10 }).toMatchObject(expected)

test("a server that dies before it answers has applied the upload once", async () => {
  server = await startTestServer({ place: "own process" })
  const [a, b] = await openClients(2)
  // Requested before the insert, because the upload may follow the insert at once. Awaiting it
  // afterwards puts the restart behind the loss of the answer.
  const lost = a.network.loseAnswerTo("/api/sync/upload")
  await insertNote(a, "n")
  await lost
  await server.restart()
  // Another device changes the note before the upload is repeated.
  await b.goOnline()
  await arrives(b, "n", { title: "Title of n" })
  await update(b, "n", "title", "Changed since")
  await uploaded(b)
  await a.goOnline()
  await uploaded(a)
  // If the repeated upload were applied a second time, the title would go back to "Title of n" on
  // both devices.
  await arrives(a, "n", { title: "Changed since" })
  expect(a.data.noticeStore.getState().items).toEqual([])
})

test("a killed page uploads its queue when the device comes back", async () => {
  server = await startTestServer()
  const [a, b] = await openClients(2)
  a.goOffline()
  await insertNote(a, "n")
  await update(a, "n", "title", "Typed in the train")
  a.kill()
  // The new page can know of the edits only through the device's database file. Reopening also
  // restores the network, as `isOffline` is not set.
  const next = await a.reopen()
  clients.push(next)
  await uploaded(next)
  await arrives(b, "n", { title: "Typed in the train" })
})

test("edits of one row from two devices all count", async () => {
  server = await startTestServer()
  const [a, b] = await openClients(2)
  await insertNote(a, "n", { kept: 1, left: 1, right: 1 })
  await arrives(b, "n", { properties: { kept: 1 } })
  a.goOffline()
  b.goOffline()
  await update(a, "n", "title", "From A")
  await update(a, "n", "properties", JSON.stringify({ kept: 1, left: 2, right: 1 }))
  // The phrase `left: 1` is merely what B last saw. The merge has to take it as unchanged,
  // compared with the common start, and not as an order to undo A's `left: 2`.
  await update(b, "n", "properties", JSON.stringify({ kept: 1, left: 1, right: 2, added: true }))
  await a.goOnline()
  // A must be finished before B connects, so that B's upload meets a row that has already changed.
  await uploaded(a)
  await b.goOnline()
  const merged = { title: "From A", properties: { kept: 1, left: 2, right: 2, added: true } }
  await arrives(a, "n", merged)
  await arrives(b, "n", merged)
})

test("rows keep coming when the token has run out", async () => {
  server = await startTestServer({ tokenLifetimeMs: 1500, keepAliveMs: 300 })
  const [a, b] = await openClients(2)
  // The pause is 500 ms longer than a token's lifetime, so the insert comes after the tokens from
  // the opening have run out.
  await pause(2000)
  await insertNote(a, "n")
  await arrives(b, "n", { title: "Title of n" })
})

test("a bad row is refused by itself", async () => {
  server = await startTestServer()
  const [a, b] = await openClients(2)
  const { syncDatabase } = a.data
  // Good and bad rows share one transaction, so refusing it as a whole would also lose the row
  // `good`.
  await syncDatabase.writeTransaction(async tx => {
    const insert = "INSERT INTO objects (class_id, id, space_id, title, properties)"
    await tx.execute(`${insert} VALUES ('RootNote', 'not-json', ?, 'x', '{')`, [
      a.data.currentSpaceId(),
    ])
    await tx.execute(`${insert} VALUES ('RootNote', 'foreign', 'another-space', 'x', '{}')`)
    // These two go straight into the upload queue, without a local row: one names a table that is
    // not synced, the other sets a column that a device may not write.
    await tx.execute(`INSERT INTO powersync_crud (op, id, type, data) VALUES
      ('PUT', 'no-table', 'nothing', '{}'), ('PATCH', 'servers-own', 'objects', '{"purged_at":""}')`)
    await tx.execute(`${insert} VALUES ('RootNote', 'good', ?, 'Good', '{}')`, [
      a.data.currentSpaceId(),
    ])
  })
  await insertNote(a, "next")
  await uploaded(a)
  await arrives(b, "good", { title: "Good" })
  await arrives(b, "next", { title: "Title of next" })
  // The device deletes the refused rows, which are listed in `rejected_changes`.
  const stays = "SELECT 1 FROM objects WHERE id = 'not-json'"
  await waitUntil(async () => !(await syncDatabase.getOptional(stays)))
  const refused = await waitUntil(async () => {
    const rows = await syncDatabase.getAll<{ row_id: string }>(
      "SELECT row_id FROM rejected_changes",
    )
    // The result is false, and the wait goes on, until four rows are there. A fifth would end the
    // wait too and then fail the comparison. Sorting makes the order of arrival irrelevant.
    return rows.length >= 4 && rows.map(row => row.row_id).sort()
  }, "the refused rows")
  expect(refused).toEqual(["foreign", "no-table", "not-json", "servers-own"])
  expect(await readNote(b, "foreign")).toBeNull()
})

test("a paste that is too large for one upload arrives whole, and so does what is written after it", async () => {
  server = await startTestServer({
    // A request without a content length gives NaN, which is not greater than 2000, and passes.
    intercept: async ({ headers }, next) =>
      Number(headers["content-length"]) > 2000 ? json({ error: "too_large" }, 413) : next(),
  })
  const [a, b] = await openClients(2)
  await insertNote(a, "n")
  const lines = 40
  await a.data.syncDatabase.writeTransaction(async tx => {
    // The lowest line comes first, since a page may write lines before their parents.
    for (let at = lines; at > 0; at--) {
      await tx.execute(
        `INSERT INTO blocks (id, space_id, object_id, parent_id, sort_key, part, kind, content, version)
        VALUES (?, ?, 'n', ?, 'a0', 'notes', 'text', '[]', 0)`,
        [`line${at}`, a.data.currentSpaceId(), at > 1 ? `line${at - 1}` : null],
      )
    }
  })
  await update(a, "n", "title", "Written later")
  // The title was written after the lines, so its arrival shows that the queue has got past them,
  // and the count below needs no wait of its own.
  await arrives(b, "n", { title: "Written later" })
  const { db } = server.store!
  const below = db.prepare("SELECT count(*) FROM blocks WHERE object_id = 'n' AND parent_id > ''")
  // The line `line1` has no parent, so 40 lines leave 39 that have one. A smaller count would mean
  // a lost line or a lost parent.
  expect(below.pluck().get()).toBe(lines - 1)
})

test("on a slow line rows arrive by and by, and what has arrived stays", async () => {
  server = await startTestServer()
  const { store } = server
  const account = await createAccount(server, "Ada")
  // An existing row serves as the pattern: the 600 notes take over all its columns, including the
  // space, except for id and title.
  const home = store!.db.prepare("SELECT * FROM objects").get() as Row
  store!.transaction(() => {
    for (let n = 0; n < 600; n++) {
      store!.writeRow("objects", { ...home, id: crypto.randomUUID(), title: `Note ${n}` })
    }
  })
  const network = await openNetwork(server.port)
  network.narrow(80_000)
  const counts: number[] = []
  const opening = openClient(server, account, {
    network,
    // Registered before the database connects, so that the first progress is not missed.
    beforeOpen: ({ syncDatabase }) => {
      syncDatabase.registerListener({
        statusChanged: ({ downloadProgress: progress }) => {
          const count = progress?.downloadedOperations ?? 0
          // `push` returns the new length, so the line is cut exactly once, at the third different
          // count. Reports of 100, 100, 250 and 400 give [100, 250, 400] and a cut at 400.
          if (count > 0 && count !== counts.at(-1) && counts.push(count) === 3) {
            network.cut()
            network.restore()
          }
        },
      })
    },
  })
  clients.push(await opening)
  // Three counts come before the cut, so more than four prove that the download went on after it.
  expect(counts.length).toBeGreaterThan(4)
  // A download that started over would put a smaller count after a larger one. The comparator is
  // needed because `sort` otherwise compares numbers as text.
  expect(counts).toEqual([...counts].sort((a, b) => a - b))
})

test("ten devices that write at once end up equal", async () => {
  server = await startTestServer()
  expect(await soak(server, { clients: 10, operations: 1000, seed: 1 })).toBeGreaterThan(30)
})
