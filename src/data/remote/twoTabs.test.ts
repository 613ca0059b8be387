import { afterAll, afterEach, beforeAll, expect, test } from "vitest"
import {
  createNote,
  line,
  openOn,
  settle,
  shows,
  stateOf,
  topBlocks,
  write,
} from "../../../harness/openNotes.ts"
import { shareDatabase } from "../../../harness/sharedDatabase.ts"
import { createAccount, openClient, type TestClient } from "../../../harness/testClient.ts"
import { startPage } from "../../../harness/testDevices.ts"
import { startTestServer, type TestServer } from "../../../harness/testServer.ts"
import { waitUntil } from "../../../harness/waitUntil.ts"
import { conflictsOf } from "../../../server/upload/conflicts.ts"

let server: TestServer
const clients: TestClient[] = []

beforeAll(async () => {
  server = await startTestServer()
})
afterEach(async () => {
  for (const client of clients.splice(0)) await client.close()
})
afterAll(() => server.close())

/** Two tabs of one browser, and another device of the same person. */
const openTabs = async (name: string) => {
  const account = await createAccount(server, name)
  const left = await openClient(server, account, { openDatabase: shareDatabase() })
  const right = await left.reopen()
  const other = await openClient(server, account)
  clients.push(left, right, other)
  for (const client of clients) await startPage(client)
  return { left, right, other }
}

test("two tabs follow each other, offline too, and keep what both write", async () => {
  const { left, right } = await openTabs("Ada")
  const tabs = [left, right]
  const note = await createNote(left, "Plan", line("one"), line("two"))
  const old = await createNote(left, "Old", line("one"))
  await openOn(tabs, note)
  const [one, two] = topBlocks(left, note) as [string, string]

  for (const tab of tabs) tab.goOffline()
  write(left, note, one, "offline")
  await shows(right, note, "offline", "two")
  await left.data.trashObject(old)
  await waitUntil(() => stateOf(right).objects.get(old)?.deletedAt, "the note in the trash")

  // In the same moment, so that neither has seen the other's.
  write(left, note, two, "from the left")
  write(right, note, two, "from the right")
  const renaming = left.data.updateObjectFields(note, { title: "Plans" })
  await right.data.updateObjectFields(note, { properties: { icon: "🌱" } })
  await renaming
  await Promise.all([
    left.data.toggleFavoriteObject(note),
    right.data.toggleFavoriteObject("starred on the right"),
  ])
  for (const tab of tabs) await tab.data.flushSaves()
  for (const tab of tabs) await tab.goOnline()

  await waitUntil(() => conflictsOf(server.store!, note).length, "the conflict")
  for (const tab of tabs) {
    await shows(tab, note, "offline", "from the left")
    await waitUntil(() => stateOf(tab).objects.get(note)?.properties.icon, "the icon")
    expect(stateOf(tab).objects.get(note)?.title).toBe("Plans")
    await waitUntil(() => stateOf(tab).favorites.length === 2, "both favourites")
  }
  expect(JSON.stringify(conflictsOf(server.store!, note))).toContain("from the right")
})

test("a note that one tab has no more use for stays up to date in the other", async () => {
  const { left, right, other } = await openTabs("Ben")
  const note = await createNote(left, "Plan", line("one"))
  await openOn([left, right, other], note)
  await settle(left)
  const { data } = left
  await data.openNote(data.homeObjectId())
  Object.assign(data.bodyLimits, { target: 0 })
  data.evictBodies()
  const isFollowed = async () => (await data.readFollowedBodies()).includes(note)
  await waitUntil(async () => !(await isFollowed()), "the eviction")
  data.subscribeBody("another")

  write(other, note, topBlocks(other, note)[0]!, "by the other")
  await shows(right, note, "by the other")
})
