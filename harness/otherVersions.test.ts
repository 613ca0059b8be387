/*
 * Opens pages of different app versions on one account and checks that their rows survive the
 * change of version in both directions. One server, started before all tests, serves the whole
 * file, so a change to its tables stays for the tests that follow. Pages that go through open are
 * collected in a shared list and closed after each test. Rows come either from the server's store
 * or straight from a page's local database, and the tests then poll until they have arrived on the
 * other side.
 */
import { afterAll, afterEach, beforeAll, expect, test } from "vitest"
import { shareDatabase } from "./sharedDatabase.ts"
import { createAccount, openClient, type TestClient } from "./testClient.ts"
import { startTestServer, type TestServer } from "./testServer.ts"
import { waitUntil } from "./waitUntil.ts"

let server: TestServer
const pages: TestClient[] = []

beforeAll(async () => {
  server = await startTestServer()
})
// Taking all pages out of the list while closing them keeps the next test from closing them a
// second time.
afterEach(() => Promise.all(pages.splice(0).map(page => page.close())))
afterAll(() => server.close())

const open = async (page: Promise<TestClient>): Promise<TestClient> => {
  pages.push(await page)
  return page
}

/**
 * Writes to the page's local database directly. The id doubles as the title unless values has
 * another one. The keys become the column list, so { mood: "glad" } gives id, space_id, title,
 * class_id and mood, with five placeholders.
 */
const insertNote = ({ data }: TestClient, id: string, values: Record<string, string> = {}) => {
  const row = { id, space_id: data.currentSpaceId(), title: id, class_id: "RootNote", ...values }
  return data.syncDatabase.execute(
    `INSERT INTO objects (properties, version, ${Object.keys(row).join(", ")})
    VALUES ('{}', 0, ${Object.keys(row).fill("?").join(", ")})`,
    Object.values(row),
  )
}

test("rows that an old tab stores have the new version's columns", async () => {
  const account = await createAccount(server, "Two versions")
  const old = await open(
    openClient(server, account, { openDatabase: shareDatabase(), version: "earlier" }),
  )
  // The first page is neither closed nor killed before this one opens.
  const page = await open(old.reopen())
  const { store } = server
  // Every call writes the same row id. The wait looks for the title, so each call needs a new one,
  // or it would end at once on the row from before.
  const arrives = async (title: string, job: string | null) => {
    const row = { id: "arriving", space_id: page.data.currentSpaceId(), title, import_job_id: job }
    store!.writeRow("objects", { class_id: "RootNote", properties: "{}", version: 1, ...row })
    const read = () =>
      page.data.syncDatabase.getOptional<{ import_job_id: string | null }>(
        "SELECT import_job_id FROM objects WHERE title = ?",
        [title],
      )
    await waitUntil(read, title)
    return (await read())!.import_job_id
  }
  expect(await arrives("New", "first")).toBe("first")
  expect(await arrives("Changed", "second")).toBe("second")
  // The null has to replace "second" here, not merely leave the column as it was.
  expect(await arrives("Changed again", null)).toBeNull()
  // Rows that came from the server must not count as changes to upload.
  expect(await page.data.pendingChangeCount()).toBe(0)
})

test("the version before goes on with all notes, and leaves later columns to later pages", async () => {
  server.store!.db.exec("ALTER TABLE objects ADD COLUMN mood")
  const account = await createAccount(server, "There and back")
  const later = await open(openClient(server, account, { version: "later" }))
  // Offline before the insert, so that this page can't upload the note itself and the next one
  // finds it still waiting.
  later.goOffline()
  await insertNote(later, "later", { mood: "glad" })
  later.kill()
  const page = await open(later.reopen())
  await insertNote(page, "own")
  await page.data.syncDatabase.execute("UPDATE objects SET title = 'edited' WHERE id = 'later'")
  const titles = () =>
    server
      .store!.db.prepare("SELECT title FROM objects WHERE id IN ('later', 'own') ORDER BY id")
      .pluck()
      .all()
      .join()
  // Sorted by id, "later" comes before "own", and the note "own" still has its id as title.
  await waitUntil(() => titles() === "edited,own", "both notes on the server")
  await waitUntil(async () => (await page.data.pendingChangeCount()) === 0, "the end of uploads")
  expect(await page.data.syncDatabase.getAll("SELECT * FROM rejected_changes")).toEqual([])
  page.goOffline()
  page.kill()
  // Without a connection the single update below stays pending, so the count is exactly 1. The
  // update also fails if the local table lacks the column.
  const again = await open(page.reopen({ version: "later", isOffline: true }))
  await again.data.syncDatabase.execute("UPDATE objects SET mood = 'calm' WHERE id = 'own'")
  expect(await again.data.pendingChangeCount()).toBe(1)
})
