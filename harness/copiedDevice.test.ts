import { afterEach, beforeEach, expect, test } from "vitest"
import { createNote, line, openOn, settle, shows, topBlocks, write } from "./openNotes.ts"
import { createAccount, openClient, type TestClient } from "./testClient.ts"
import { startPage } from "./testDevices.ts"
import { startTestServer, type TestServer } from "./testServer.ts"

let server: TestServer
const clients: TestClient[] = []

beforeEach(async () => {
  server = await startTestServer()
})
afterEach(async () => {
  await Promise.all(clients.splice(0).map(client => client.close()))
  await server.close()
})

test("the copy of a browser profile is another device, so that neither replaces the other's words", async () => {
  const open = async (client: TestClient) => {
    clients.push(client)
    await startPage(client)
    return client
  }
  const account = await createAccount(server, "Ada")
  const first = await open(await openClient(server, account))
  const note = await createNote(first, "Plan", line("one"), line("two"))
  await openOn([first], note)
  await settle(first)
  first.kill()
  const copy = await open(await first.copy())
  const laptop = await open(await first.reopen())
  await openOn([laptop, copy], note)
  copy.goOffline()
  write(laptop, note, topBlocks(laptop, note)[0]!, "one by the laptop")
  await settle(laptop)
  write(copy, note, topBlocks(copy, note)[0]!, "one by the copy")
  await copy.data.flushSaves()
  await copy.goOnline()
  await settle(copy)

  const kept = server
    .store!.db.prepare<[], string>("SELECT content FROM blocks UNION SELECT changes FROM conflicts")
    .pluck()
    .all()
    .join()
  expect(kept).toContain("by the laptop")
  expect(kept).toContain("by the copy")
  // From now on each hears of the other's edits, also in one line.
  const [lineId = ""] = topBlocks(laptop, note)
  await shows(copy, note, "one by the laptop", "two")
  write(copy, note, lineId, "first")
  await shows(laptop, note, "first", "two")
  write(laptop, note, lineId, "first of all")
  await shows(copy, note, "first of all", "two")
  const devices = server.store!.db.prepare("SELECT client_id FROM devices").all()
  expect(devices).toHaveLength(2)
}, 60_000)
