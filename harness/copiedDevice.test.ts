/*
 * Tests what becomes of edits when a browser profile is copied and both the original and the copy
 * go on. A client is killed after some edits and comes back twice, through `copy` and `reopen`.
 * One of the two then writes while it is offline or its uploads are held, so that their edits to
 * the same lines meet late. Each test has its own server, and the clients that `open` collects are
 * closed after it.
 */
import { afterEach, beforeEach, expect, test } from "vitest"
import { pause } from "#shared/lib/pause.ts"
import { createNote, line, linesOf, openOn, settle, shows, topBlocks, write } from "./openNotes.ts"
import { createAccount, openClient, type TestClient } from "./testClient.ts"
import { startPage } from "./testDevices.ts"
import { startTestServer, type TestServer } from "./testServer.ts"
import { waitUntil } from "./waitUntil.ts"

let server: TestServer
const clients: TestClient[] = []
/** Uploads wait for this. */
let uploads = Promise.resolve()

beforeEach(async () => {
  server = await startTestServer({
    intercept: async ({ url }, next) => {
      // The variable is read anew at each request, so a test can hold the uploads by putting a
      // pending promise there. Other requests go on meanwhile.
      if (url === "/api/sync/upload") await uploads
      return next()
    },
  })
})
afterEach(async () => {
  // `splice(0)` empties the shared list as it hands out the clients, so the next test doesn't
  // close them again.
  await Promise.all(clients.splice(0).map(client => client.close()))
  await server.close()
})

/**
 * Adds the client to the list before its page starts, so that it is closed even if the start
 * fails.
 */
const open = async (client: TestClient) => {
  clients.push(client)
  await startPage(client)
  return client
}

test("the copy of a browser profile is another device, so that neither replaces the other's words", async () => {
  const account = await createAccount(server, "Ada")
  const first = await open(await openClient(server, account))
  const note = await createNote(first, "Plan", line("one"), line("two"))
  await openOn([first], note)
  await settle(first)
  first.kill()
  const copy = await open(await first.copy())
  const laptop = await open(await first.reopen())
  await openOn([laptop, copy], note)
  // While it is offline, the copy doesn't hear of the laptop's edit and writes over the old "one".
  copy.goOffline()
  write(laptop, note, topBlocks(laptop, note)[0]!, "one by the laptop")
  await settle(laptop)
  write(copy, note, topBlocks(copy, note)[0]!, "one by the copy")
  await copy.data.flushSaves()
  await copy.goOnline()
  await settle(copy)

  // Only one of the two texts can stand in the line. The other may have been set aside, so both
  // tables are searched as one string.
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
  // Three clients were opened but two devices are expected, as the reopened profile is still the
  // first one.
  const devices = server.store!.db.prepare("SELECT client_id FROM devices").all()
  expect(devices).toHaveLength(2)
})

test("a copy that writes on in a text which was set aside leaves the words of others", async () => {
  const account = await createAccount(server, "Eve")
  const phone = await open(await openClient(server, account))
  const note = await createNote(phone, "Plan", line("one"), line("two"))
  await openOn([phone], note)
  await settle(phone)
  const first = await openClient(server, account)
  // Asks the client's local database, which can be ahead of what its page shows.
  const sees = (client: TestClient, sql: string) =>
    waitUntil(async () => (await client.data.syncDatabase.getOptional(sql)) !== null, sql)
  await sees(first, "SELECT 1 FROM objects WHERE title = 'Plan'")
  await open(first)
  await first.data.openNote(note)
  await waitUntil(() => first.data.bodyStreamHasSynced(note), "the lines")
  const [oneId = "", twoId = ""] = topBlocks(phone, note)
  write(phone, note, twoId, "two by the phone")
  // The page writes before it shows the phone's words.
  await sees(first, "SELECT 1 FROM blocks WHERE content LIKE '%by the phone%'")
  first.goOffline()
  // This is saved but can't be uploaded before the kill, so the copy and the reopened laptop both
  // start with it.
  write(first, note, twoId, "two by the laptop")
  await first.data.flushSaves()
  first.kill()

  // The copy gets a network of its own that is cut from the start, so that the laptop can upload
  // first.
  const network = await first.network.openAnother()
  network.cut()
  const copy = await open(await first.copy({ network, isOffline: true }))
  const laptop = await open(await first.reopen())
  await laptop.data.openNote(note)
  write(laptop, note, twoId, "two by the laptop again")
  await settle(laptop)
  await copy.data.openNote(note)
  write(copy, note, oneId, "one by the copy")
  await copy.data.flushSaves()
  write(copy, note, twoId, "two by the copy")
  await copy.data.flushSaves()
  await copy.goOnline()
  await settle(copy)
  // The first line shows that the copy's uploads arrive. In the second the phone's words stay,
  // although laptop and copy both wrote there.
  await shows(phone, note, "one by the copy", "two by the phone")
})

test("words stay in a line, and a deleted line away, when the copy's lines arrive before their upload", async () => {
  const first = await open(await openClient(server, await createAccount(server, "Ben")))
  first.goOffline()
  await createNote(first, "Waiting")
  const day = await first.data.ensureDailyNote("2031-05-05")
  await first.data.openNote(day)
  const [lineId = ""] = topBlocks(first, day)
  write(first, day, lineId, "call")
  const milk = { type: "insertAfter", afterId: lineId, blocks: [line("milk")] } as const
  first.data.dispatch(milk, undefined, { objectId: day })
  const [, milkId = ""] = topBlocks(first, day)
  await first.data.flushSaves()
  first.kill()
  const copy = await open(await first.copy())
  // The copy uploads the lines first, while the original profile still has the same ones waiting
  // under the same ids.
  await settle(copy)

  const offline = await open(await first.reopen({ isOffline: true }))
  await offline.data.openNote(day)
  write(offline, day, lineId, "call Tom")
  offline.data.dispatch({ type: "delete", ids: [milkId] }, undefined, { objectId: day })
  await offline.data.flushSaves()
  offline.kill()
  let free = () => {}
  // From here on uploads hang in `intercept` until `free` is called, but the copy's lines can
  // still reach the laptop.
  uploads = new Promise(resolve => (free = resolve))
  const laptop = await open(await offline.reopen())
  laptop.data.startRemoteRefresh()
  laptop.data.watchHeldRefresh()
  await laptop.data.openNote(day)
  await waitUntil(() => laptop.data.bodyStreamHasSynced(day), "the copy's line")
  // One can't wait for something that must not happen, so this leaves half a second in which
  // "call" or the milk could wrongly come back.
  await pause(500)
  expect(linesOf(laptop, day)).toEqual(["call Tom"])
  write(laptop, day, lineId, "call Tom and Ann")
  await laptop.data.flushSaves()
  free()
  await openOn([copy], day)
  for (const client of [laptop, copy]) await shows(client, day, "call Tom and Ann")
})
