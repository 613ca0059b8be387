/** What merged notes had in their titles, when the server is restored to a time before the merge. */
import { expect, test } from "vitest"
import { createNote, mergeNotes, openOn } from "./openNotes.ts"
import { hasAllBack, openBoth, server } from "./restoredDevices.ts"
import type { TestClient } from "./testClient.ts"

/**
 * The title goes straight into the client's own table with SQL, not through `dispatch`, and the
 * function returns only once `hasAllBack` is satisfied.
 */
const rename = async (client: TestClient, note: string, title: string) => {
  const sql = "UPDATE objects SET title = ? WHERE id = ?"
  await client.data.syncDatabase.execute(sql, [title, note])
  await hasAllBack(client)
}

/**
 * `pluck` yields the bare `changes` column, so each entry is a JSON string to compare with
 * `JSON.stringify({ title })`.
 */
const setAside = () => server.store!.db.prepare("SELECT changes FROM conflicts").pluck().all()

/**
 * A note without a row gives `undefined`, which isn't `null`, so a note that was never stored and
 * a purged one both count as gone.
 */
const isThere = (note: string) => server.store!.readRow("objects", note)?.purged_at === null

test("the title of a day's second note is still offered after the restore", async () => {
  const { laptop, phone } = await openBoth()
  phone.goOffline()
  // The phone is offline, so neither device sees the other's note for the day, and two notes with
  // different ids come about.
  const [first, second] = await Promise.all(
    [laptop, phone].map(({ data }) => data.ensureDailyNote("2031-05-05")),
  )
  await rename(laptop, first!, "Tom's birthday")
  await phone.goOnline()
  await rename(phone, second!, "Ferry at nine")
  const restore = await server.backUp()
  // This shows that the backup precedes the merge. Otherwise the restore would leave nothing to
  // merge again.
  expect(isThere(second!)).toBe(true)
  const title = JSON.stringify({ title: "Ferry at nine" })
  await expect.poll(setAside, { timeout: 10_000 }).toEqual([title])
  const merges = () => laptop.data.syncDatabase.getAll("SELECT id FROM object_redirects")
  await expect.poll(merges, { timeout: 10_000 }).toEqual([{ id: second }])

  await restore()
  await laptop.goOnline()
  await hasAllBack(laptop)
  expect([first!, second!].map(isThere)).toEqual([true, false])
  // Exactly one entry must remain, although the merge has now happened twice.
  expect(setAside()).toEqual([title])
})

test("a title that somebody writes after the restore is offered in the note into which its own was merged", async () => {
  const { laptop, phone } = await openBoth()
  const monday = await createNote(laptop, "Monday")
  const friday = await createNote(laptop, "Friday")
  for (const note of [monday, friday]) await openOn([laptop, phone], note)
  await hasAllBack(laptop)
  const restore = await server.backUp()
  phone.goOffline()
  await mergeNotes(laptop, monday, friday)
  await hasAllBack(laptop)
  laptop.goOffline()

  await restore()
  await phone.goOnline()
  // The phone missed the merge and the restored server has lost it, so this title lands in a note
  // that only the laptop knows to be merged.
  await rename(phone, monday, "Ferry at nine")
  await laptop.goOnline()
  await hasAllBack(laptop)
  expect([monday, friday].map(isThere)).toEqual([false, true])
  expect(setAside()).toEqual([JSON.stringify({ title: "Ferry at nine" })])
})
