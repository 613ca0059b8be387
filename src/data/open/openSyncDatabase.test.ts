/*
 * Checks what a device keeps, drops or rebuilds when its database is opened again: by the same
 * user, by another one, after a sign-out, or with outdated tables. One server and two accounts
 * serve all tests, so the tests look for their own titles instead of comparing whole lists of
 * notes. Each test opens its own `page`, and the helpers read that variable at every call, so
 * after `nextPage` they look at the new page.
 */
import { afterAll, afterEach, beforeAll, expect, test } from "vitest"
import {
  createAccount,
  openClient,
  type PageOptions,
  type TestAccount,
  type TestClient,
} from "../../../harness/testClient.ts"
import { startTestServer, type TestServer } from "../../../harness/testServer.ts"
import { waitUntil } from "../../../harness/waitUntil.ts"

let server: TestServer
let ada: TestAccount
let ben: TestAccount
let page: TestClient

beforeAll(async () => {
  server = await startTestServer()
  ada = await createAccount(server, "Ada")
  ben = await createAccount(server, "Ben")
})
afterEach(() => page.close())
afterAll(() => server.close())

const insertNote = (title: string) =>
  page.data.syncDatabase.execute(
    `INSERT INTO objects (id, space_id, title, class_id, properties, version)
    VALUES (?, ?, ?, 'RootNote', '{}', 0)`,
    [crypto.randomUUID(), page.data.currentSpaceId(), title],
  )

const titles = async () => {
  const rows = await page.data.syncDatabase.getAll<{ title: string }>("SELECT title FROM objects")
  return rows.map(({ title }) => title)
}

/**
 * Kills the page before its successor opens, and puts the new one into `page`, so that `afterEach`
 * closes the right one.
 */
const nextPage = async (options?: PageOptions) => {
  page.kill()
  page = await page.reopen(options)
}

const reason = () => page.data.firstSyncStore.getState().reason

test("another user's unsent changes hold the open until they are given up", async () => {
  page = await openClient(server, ada)
  page.goOffline()
  await insertNote("Only here")
  const held: unknown[] = []
  await nextPage({
    account: ben,
    // The open waits until the switch is released, so the answer has to come from a listener that
    // is there before the open begins.
    beforeOpen: data =>
      data.accountSwitchStore.subscribe(state => {
        held.push(state.held)
        if (state.held) void data.releaseAccountSwitch(() => {})
      }),
  })
  // One note written offline makes one pending change. The closing null is the store after the
  // release.
  expect(held).toMatchObject([{ owner: { id: ada.id }, pending: 1 }, null])
  expect(reason()).toBe("otherUser")
  expect(await titles()).not.toContain("Only here")
  expect(await page.data.pendingChangeCount()).toBe(0)
})

test("after a sign-out the next user finds a new device, without the files of the last", async () => {
  page = await openClient(server, ada)
  const picture = await page.data.storeAsset(new Blob(["a picture"]), "", { upload: false })
  // Shows that the file can be read before the sign-out; otherwise the rejection further down
  // would prove nothing.
  await page.data.readLocalAsset(picture)
  // Each title has over 350 characters, so the notes fill many pages of the file, which deleting
  // alone would leave behind as free pages.
  for (let i = 0; i < 100; i++) await insertNote(`Note ${i} ${"of Ada ".repeat(50)}`)
  await page.data.resetSyncDatabase()
  // Free pages of the database file would still contain the deleted texts.
  expect(await page.data.syncDatabase.getAll("PRAGMA freelist_count")).toEqual([
    { freelist_count: 0 },
  ])
  await nextPage({ account: ben })
  await expect(page.data.readLocalAsset(picture)).rejects.toThrow()
  expect(reason()).toBe("newDevice")
  expect(page.data.currentUserId()).toBe(ben.id)
})

test("a device whose tables were made before anybody came is a new one", async () => {
  const account = await createAccount(server, "Early")
  // Leaves tables whose `local_meta` names no owner. The open ignores the schema hash when it
  // decides whether a database is new.
  page = await openClient(server, account, { beforeOpen: data => data.prepareSyncDatabase() })
  expect(reason()).toBe("newDevice")
  await insertNote("The first")
  // Now the tables have an owner, and preparing them again must not change that.
  await nextPage({ beforeOpen: data => data.prepareSyncDatabase() })
  expect(reason()).toBeNull()
  expect(await titles()).toContain("The first")
})

test("a file that is added while somebody signs out stays until the server has it", async () => {
  page = await openClient(server, ada)
  // Without `upload: false` the file still has to reach the server, so the sign-out must spare it,
  // unlike the picture above.
  const picture = await page.data.storeAsset(new Blob(["from another tab"]))
  await page.data.resetSyncDatabase()
  expect(await (await page.data.readLocalAsset(picture)).text()).toBe("from another tab")
})

test("the next page opens without a network and keeps what was written", async () => {
  page = await openClient(server, ada)
  page.goOffline()
  await insertNote("Written offline")
  // The network is cut before the open starts, so the open has to manage with what the device has
  // stored.
  await nextPage({ beforeOpen: () => page.network.cut() })
  expect(reason()).toBeNull()
  expect(await titles()).toContain("Written offline")
})

/** Gives the device the tables of an earlier version of the application. */
const makeOutdated = async () => {
  const { syncDatabase } = page.data
  await syncDatabase.execute("ALTER TABLE objects DROP COLUMN created_at")
  await syncDatabase.execute("DROP TABLE official_templates")
  await syncDatabase.execute("DROP TABLE local_deletions")
  await syncDatabase.execute(
    `CREATE TABLE local_deletions (row_id TEXT PRIMARY KEY, type TEXT NOT NULL,
      version INTEGER, op INTEGER NOT NULL)`,
  )
  await syncDatabase.execute(
    "INSERT INTO local_deletions VALUES ('gone', 'blocks', 1, 1), ('long gone', 'blocks', 1, 1)",
  )
  // With another hash and a version that isn't higher than the current one, `hasOurTables` is
  // false, and the next open rewrites the schema. The owner stays, so the database isn't emptied.
  await syncDatabase.execute(
    "UPDATE local_meta SET value = '0' WHERE key IN ('schema_version', 'schema_hash')",
  )
}

test("a new version opens without the server, with every note that the earlier one had", async () => {
  page = await openClient(server, ada)
  await insertNote("Long there")
  // `insertNote` sets no `created_at`, so a value there shows that the server's row has arrived.
  const cameBack = "SELECT 1 FROM objects WHERE title = 'Long there' AND created_at IS NOT NULL"
  await waitUntil(() => page.data.syncDatabase.getOptional(cameBack), "the server's row")
  page.goOffline()
  await insertNote("Written before the upgrade")
  const notes = "SELECT title, created_at FROM objects ORDER BY id"
  const before = await page.data.syncDatabase.getAll(notes)
  await makeOutdated()
  await nextPage({ beforeOpen: () => page.network.cut() })
  expect(reason()).toBeNull()
  // The outdated table had lost `created_at`, so with the network cut its values must come from
  // elsewhere on the device.
  expect(await page.data.syncDatabase.getAll(notes)).toEqual(before)
  await page.goOnline()
  const arrived = () =>
    server.store!.db.prepare("SELECT 1 FROM objects WHERE title LIKE 'Written before%'").get()
  await waitUntil(arrived, "what was written before the upgrade")
  expect(await page.data.pendingChangeCount()).toBe(0)
})

test("a deletion is remembered for 90 days, also when an earlier version knew of it", async () => {
  page = await openClient(server, ada)
  await makeOutdated()
  await nextPage()
  const { syncDatabase, tidyMetaTables } = page.data
  await tidyMetaTables()
  // Moves a deletion into the past. `at` counts seconds: 89 days are 7,689,600 of them, just
  // within the limit, and 91 days are just beyond it.
  const age = async (id: string, days: number) =>
    syncDatabase.execute("UPDATE local_deletions SET at = at - ? WHERE row_id = ?", [
      days * 86_400,
      id,
    ])
  await age("gone", 89)
  await age("long gone", 91)
  await tidyMetaTables()
  expect(await syncDatabase.getAll("SELECT row_id FROM local_deletions")).toEqual([
    { row_id: "gone" },
  ])
})

test("a new version brings back what a restored server has lost", async () => {
  // Taken before the note exists, so restoring it makes the server lose the note.
  const restore = await server.backUp()
  page = await openClient(server, ada)
  await insertNote("The last copy")
  const copies = () =>
    server.store!.db.prepare("SELECT 1 FROM objects WHERE title = 'The last copy'").all().length
  await waitUntil(copies, "the upload")
  await page.data.waitCaughtUp()
  await makeOutdated()
  await restore()
  // The server has really lost the note, so a copy found later can only come from the device.
  expect(copies()).toBe(0)
  await nextPage()
  await waitUntil(copies, "the note on the server")
  expect(await titles()).toContain("The last copy")
})

test("a database serves its owner, and after the sign-out nobody finds anything of theirs", async () => {
  page = await openClient(server, ada)
  const { data } = page
  const serves = (userId: string) => data.canDatabaseServeAccount(data.databaseProbe, userId)
  expect([await serves(ada.id), await serves("someone else")]).toEqual([true, false])

  // A notice can quote a title, so signing out has to empty this store as well as the database.
  data.addNotices([{ code: "cloud.renamed", params: { v0: "A private title" }, at: Date.now() }])
  await data.resetSyncDatabase()
  expect(data.noticeStore.getState().items).toEqual([])
  // With the owner forgotten and nothing left to send, the database may serve anyone.
  expect(await serves("someone else")).toBe(true)
})
