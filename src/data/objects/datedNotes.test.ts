/*
 * Runs the lookup and creation of daily notes on test devices, from finding a note in memory to
 * creating, redirecting and replacing it. Most tests compare ids, since two notes of one day show
 * up as two ids. Creation resolves before the duplicate check of an empty note has ended, so tests
 * that depend on that check wait for its reread mark to go.
 */
import { expect, test } from "vitest"
import { textToContent } from "#model/content/contentText.ts"
import { addDays } from "#model/dates/dayMath.ts"
import { todayString } from "#model/dates/timeZone.ts"
import { classIds } from "#model/objects/builtinClasses.ts"
import { pause } from "#shared/lib/pause.ts"
import type { TestClient } from "../../../harness/testClient.ts"
import { testDevices } from "../../../harness/testDevices.ts"
import { waitUntil } from "../../../harness/waitUntil.ts"

const { openDevice, openDevices } = testDevices()

const today = todayString()
const yesterday = addDays(today, -1)

/**
 * Asks the database rather than the store in memory, so a second note of the day would appear as a
 * second id.
 */
const notesOf = async ({ data }: TestClient, date: string) => {
  const { objects } = await data.dataStore.findDated({
    classId: classIds.dailyNote,
    key: "date",
    value: date,
  })
  return objects.map(({ id }) => id)
}

const uploaded = ({ data }: TestClient) =>
  waitUntil(async () => (await data.pendingChangeCount()) === 0, "an empty upload queue")

test("today's note made on two fresh devices is one note", async () => {
  const [a, b] = await openDevices()
  // The shared id is computed from the space id and the day. Without the space id, each device
  // would give its note an id of its own.
  for (const { data } of [a, b]) await data.loadSpaceId()
  a.goOffline()
  b.goOffline()
  const ids = await Promise.all([a, b].map(({ data }) => data.ensureDailyNote()))
  expect(ids[0]).toBe(ids[1])
  expect(await a.data.ensureTodayOnceCaughtUp()).toBe(ids[0])
  for (const client of [a, b]) {
    await client.goOnline()
    await uploaded(client)
  }
  for (const client of [a, b]) expect(await notesOf(client, today)).toEqual([ids[0]])
})

test("a day asked for twice at once is created once, and its id is not used up twice", async () => {
  const { data } = await openDevice()
  await data.loadSpaceId()
  // The second call finds the first one's search still running and gets the same promise.
  const [first, second] = await Promise.all([data.ensureDailyNote(), data.ensureDailyNote()])
  expect(first).toBe(second)
  expect(data.dailyNoteIdNow()).toBe(first)
  await data.trashObject(first)
  await data.deleteTrashedObject(first)
  // The id derived from the day is refused once its note was deleted here, so the new note gets
  // another.
  const next = data.dailyNoteIdNow()
  expect(next).not.toBe(first)
  expect(data.findDailyNote(today)).toBe(next)
})

test("any note that is titled with the day is that day's note", async () => {
  const { data } = await openDevice()
  const note = data.newObjectRecord(yesterday, classIds.concept)
  await data.persistNewObject(note)
  expect(await data.ensureDailyNote(yesterday)).toBe(note.id)
  data.removeObject(note.id)
  // The note is no longer in memory, and is loaded from the database.
  expect(await data.ensureDailyNote(yesterday)).toBe(note.id)
  expect(data.outlineStore.getState().objects.get(note.id)?.title).toBe(yesterday)
})

test("an empty second note of a day leads to the first, a written one stays", async () => {
  const { data } = await openDevice()
  const dailyNote = () => data.newObjectRecord(yesterday, classIds.dailyNote, { date: yesterday })
  const first = dailyNote()
  await data.persistNewObject(first)
  // The first note's own check has to end before the others exist, or it might find one of them
  // and redirect to it.
  await waitUntil(() => !data.rereadMarks.getState().ids.has(first.id))
  const [empty, written] = [dailyNote(), dailyNote()]
  await data.persistNewObject(written, [{ content: textToContent("typed") }])
  // A note created with blocks gets no check of its own, so it is started by hand. The stored row
  // makes it return without a redirect.
  await data.checkDatedDuplicate(written)
  await data.persistNewObject(empty)
  await waitUntil(() => !data.rereadMarks.getState().ids.has(empty.id))
  const { redirects } = data.outlineStore.getState()
  expect([...redirects]).toEqual([[empty.id, first.id]])
  expect(data.findDailyNote(yesterday)).not.toBe(empty.id)
  expect((await data.dataStore.readBlocks({ objectId: empty.id })).rows).toEqual([])
})

test("of two notes of a day the written one counts", async () => {
  const { data } = await openDevice()
  for (let round = 0; round < 8; round++) {
    const note = (createdAt: number, lastUpdated: number) => ({
      ...data.newObjectRecord(yesterday, classIds.dailyNote, { date: yesterday }),
      createdAt,
      lastUpdated,
    })
    // The written note is the later one (created 2, updated 3, against 1 and 1), so being older
    // doesn't decide.
    const [written, empty] = [note(2, 3), note(1, 1)]
    data.setObjects([empty, written])
    expect(data.findDailyNote(yesterday)).toBe(written.id)
  }
})

test("a note that another device removed is not made again", async () => {
  const { data } = await openDevice()
  const id = await data.ensureTodayOnceCaughtUp()
  // Only the store forgets the note; its id stays remembered as today's answer, which is how a
  // removal elsewhere is recognised.
  data.removeObject(id!)
  await data.syncDatabase.execute("DELETE FROM objects WHERE id = ?", [id])
  expect(await data.ensureTodayOnceCaughtUp()).toBeUndefined()
})

test("while the server is away, the day's note waits until the first who needs it", async () => {
  const { data } = await openDevice()
  await data.syncDatabase.disconnect()
  const unasked = data.ensureTodayOnceCaughtUp()
  await pause(50)
  expect(data.findDailyNote(today)).toBeUndefined()
  // Joins the attempt that is already waiting, and the resolved promise ends its wait for the
  // server. Both callers therefore get one id.
  const id = await data.ensureTodayOnceCaughtUp(today, Promise.resolve())
  expect(id).toBe(data.findDailyNote(today))
  expect(await unasked).toBe(id)
})
