import { afterEach, beforeEach, expect, test } from "vitest"
import { createAccount, openClient, type TestAccount, type TestClient } from "./testClient.ts"
import { startTestServer, type TestServer } from "./testServer.ts"

let server: TestServer
const clients: TestClient[] = []

const openDevice = async (account: TestAccount) => {
  const client = await openClient(server, account)
  clients.push(client)
  client.data.startAssetUploads(client.data.readLocalAsset)
  return client
}

beforeEach(async () => {
  server = await startTestServer()
})
afterEach(async () => {
  await Promise.all(clients.splice(0).map(client => client.close()))
  await server.close()
})

const insertNote = async ({ data }: TestClient, id: string) => {
  const spaceId = data.currentSpaceId()
  await data.syncDatabase.writeTransaction(async tx => {
    await tx.execute(
      `INSERT INTO objects (id, space_id, title, class_id, properties, version)
      VALUES (?, ?, ?, 'RootNote', '{}', 0)`,
      [id, spaceId, `Title of ${id}`],
    )
    await tx.execute(
      `INSERT INTO blocks (id, space_id, object_id, sort_key, part, kind, content, version)
      VALUES (?, ?, ?, 'a0', 'notes', 'text', '[{"type":"text","text":"first"}]', 0)`,
      [`${id}-line`, spaceId, id],
    )
  })
}

const change = (client: TestClient, id: string, text: string) =>
  client.data.syncDatabase.writeTransaction(async tx => {
    await tx.execute("UPDATE objects SET title = ? WHERE id = ?", [text, id])
    const content = JSON.stringify([{ type: "text", text }])
    await tx.execute("UPDATE blocks SET content = ? WHERE id = ?", [content, `${id}-line`])
  })

const select = `SELECT o.id, o.title, b.content ->> '$[0].text' AS line
  FROM objects o JOIN blocks b ON b.object_id = o.id WHERE o.id LIKE 'note%' ORDER BY o.id`

/** A device that meets other rows than it knew pauses before it fetches them all again. */
const holds = (client: TestClient, expected: object[]) =>
  expect
    .poll(() => client.data.syncDatabase.getAll(select), { timeout: 30_000, interval: 50 })
    .toEqual(expected)

test("devices give a server that was restored from a backup what it has lost", async () => {
  const account = await createAccount(server, "Ada")
  const open = async () => {
    const client = await openDevice(account)
    for (const id of ["note1", "note2"]) {
      await client.data.syncDatabase.syncStream("object_body", { object_id: id }).subscribe()
    }
    return client
  }
  const [a, b, away] = [await open(), await open(), await open()]
  const first = { id: "note1", title: "Title of note1", line: "first" }
  await insertNote(a, "note1")
  await Promise.all([a, b, away].map(client => holds(client, [first])))
  away.goOffline()
  const restore = await server.backUp()

  await change(a, "note1", "Changed after the backup")
  await insertNote(a, "note2")
  const changed = {
    id: "note1",
    title: "Changed after the backup",
    line: "Changed after the backup",
  }
  const second = { id: "note2", title: "Title of note2", line: "first" }
  await holds(b, [changed, second])
  await server.stop()
  // Builds on what the backup lacks.
  await change(b, "note2", "Written without a server")
  await restore()

  await away.goOnline()
  const last = { id: "note2", title: "Written without a server", line: "Written without a server" }
  await Promise.all([a, b, away].map(client => holds(client, [changed, last])))
  const { db } = server.store!
  expect(db.prepare(select).all()).toEqual([changed, last])
  expect(db.prepare("SELECT * FROM rejected_changes").all()).toEqual([])
}, 60_000)

test("a file that was added after the backup comes back, also from a device that only looked at it", async () => {
  const account = await createAccount(server, "Ada")
  const [laptop, phone] = [await openDevice(account), await openDevice(account)]
  const restore = await server.backUp()
  const id = await laptop.data.storeAsset(new Blob(["a picture"], { type: "image/png" }))
  await expect.poll(laptop.data.pendingAssetCount).toBe(0)
  await phone.data.readAsset(id)
  laptop.goOffline()
  await restore()
  await phone.goOnline()
  const tablet = await openDevice(account)
  const read = () => tablet.data.readAsset(id).then(file => file.text(), String)
  await expect.poll(read, { timeout: 20_000 }).toBe("a picture")
}, 60_000)

test("what a server took in its last moment, and sent to nobody, comes back", async () => {
  const laptop = await openDevice(await createAccount(server, "Ada"))
  await insertNote(laptop, "note1")
  await expect.poll(laptop.data.pendingChangeCount).toBe(0)
  for (const id of ["note1", "note2"]) {
    await laptop.data.syncDatabase.syncStream("object_body", { object_id: id }).subscribe()
  }
  const restore = await server.backUp()
  laptop.network.muteSockets()
  await change(laptop, "note1", "Written last")
  await insertNote(laptop, "note2")
  await expect.poll(laptop.data.pendingChangeCount).toBe(0)
  await restore()
  await laptop.goOnline()
  const expected = [
    { id: "note1", title: "Written last", line: "Written last" },
    { id: "note2", title: "Title of note2", line: "first" },
  ]
  const onServer = () => server.store!.db.prepare(select).all()
  await expect.poll(onServer, { timeout: 20_000 }).toEqual(expected)
  await holds(laptop, expected)
}, 60_000)
