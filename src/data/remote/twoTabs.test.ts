import { afterAll, beforeAll, expect, test } from "vitest"
import {
  createNote,
  line,
  openOn,
  shows,
  stateOf,
  topBlocks,
  write,
} from "../../../harness/openNotes.ts"
import { shareDatabase } from "../../../harness/sharedDatabase.ts"
import { createAccount, openClient } from "../../../harness/testClient.ts"
import { startPage } from "../../../harness/testDevices.ts"
import { startTestServer, type TestServer } from "../../../harness/testServer.ts"
import { waitUntil } from "../../../harness/waitUntil.ts"
import { conflictsOf } from "../../../server/upload/conflicts.ts"

let server: TestServer

beforeAll(async () => {
  server = await startTestServer()
})
afterAll(() => server.close())

test("two tabs of one browser follow each other, offline too, and keep what both write", async () => {
  const account = await createAccount(server, "Ada")
  const left = await openClient(server, account, { openDatabase: shareDatabase() })
  const right = await left.reopen()
  const tabs = [left, right]
  try {
    for (const tab of tabs) await startPage(tab)
    const note = await createNote(left, "Plan", line("one"), line("two"))
    await openOn(tabs, note)
    const [one, two] = topBlocks(left, note) as [string, string]

    for (const tab of tabs) tab.goOffline()
    write(left, note, one, "offline")
    await shows(right, note, "offline", "two")

    // In the same moment, so that neither has seen the other's.
    write(left, note, two, "from the left")
    write(right, note, two, "from the right")
    const renaming = left.data.updateObjectFields(note, { title: "Plans" })
    await right.data.updateObjectFields(note, { properties: { icon: "🌱" } })
    await renaming
    for (const tab of tabs) await tab.data.flushSaves()
    for (const tab of tabs) await tab.goOnline()

    await waitUntil(() => conflictsOf(server.store!, note).length, "the conflict")
    for (const tab of tabs) {
      await shows(tab, note, "offline", "from the left")
      await waitUntil(() => stateOf(tab).objects.get(note)?.properties.icon, "the icon")
      expect(stateOf(tab).objects.get(note)?.title).toBe("Plans")
    }
    expect(JSON.stringify(conflictsOf(server.store!, note))).toContain("from the right")
  } finally {
    for (const tab of tabs) await tab.close()
  }
})
