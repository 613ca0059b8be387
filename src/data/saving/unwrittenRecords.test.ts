/*
 * Closes pages in the middle of their writes and checks that a later page on the same device
 * brings those edits into the database. The edits are started without being awaited, so at
 * `closeTab` the database may not have them yet. The next page takes up what the journals kept,
 * and an entry may leave its journal only when its write is done. Since that work can go on after
 * the page has opened, the tests poll the database with `waitUntil` or call `takeUpLeftWork`
 * themselves.
 */
import { expect, test } from "vitest"
import { treeFromSpecs } from "#model/blocks/blockSpecs.ts"
import { textToContent } from "#model/content/contentText.ts"
import { classIds } from "#model/objects/builtinClasses.ts"
import type { TestClient } from "../../../harness/testClient.ts"
import { startPage, testDevices } from "../../../harness/testDevices.ts"
import { waitUntil } from "../../../harness/waitUntil.ts"

const { openDevice, reopen } = testDevices()

test("a rename in the last moment of a page is there on the next one", async () => {
  const client = await openDevice()
  const { data } = client
  const note = data.newObjectRecord("Plan", classIds.concept, { icon: "🌱" })
  await data.persistNewObject(note)
  // Two renames that build on each other. Laid over the stored "Plan" in this order, the first
  // gives "Plans", and the second then finds the very title that it started from.
  void data.updateObjectFields(note.id, { title: "Plans", properties: { icon: "🌲" } })
  void data.updateObjectFields(note.id, { title: "Plans for spring" })
  client.closeTab()

  // Another tab changes the note before the next page takes anything up.
  const otherTab = await client.reopen()
  await otherTab.data.syncDatabase.execute(
    `UPDATE objects SET properties = json_set(properties, '$.icon', '🌳') WHERE id = ?`,
    [note.id],
  )
  otherTab.kill()

  const next = await reopen(client)
  // The stored title is still the one from before the renames, so the new one is written. The icon
  // was 🌱 before the edit but is 🌳 now, so 🌳 counts as newer and 🌲 gives way.
  await waitUntil(async () => {
    const { title, icon } = await next.data.syncDatabase.get<{ title: string; icon: string }>(
      "SELECT title, properties ->> '$.icon' AS icon FROM objects WHERE id = ?",
      [note.id],
    )
    return title === "Plans for spring" && icon === "🌳"
  })
  // Needs a wait of its own, as the leftover is removed only after the write that the query above
  // can already see.
  await waitUntil(() => next.data.recordJournal.left().length === 0)
})

test("a note made, named and filled in the last moment of a page is there on the next one", async () => {
  const client = await openDevice()
  const { data } = client
  const old = data.newObjectRecord("Old plan", classIds.concept)
  await data.persistNewObject(old)
  const note = data.newObjectRecord("Untitled", classIds.concept)
  data.createInBackground(note)
  void data.updateObjectFields(note.id, { title: "Plan" })
  void data.trashObject(old.id)
  const placeholder = treeFromSpecs([{ id: "line", content: [] }], 0)
  data.memoryOnlyParts.set(note.id, placeholder)
  data.setTree(note.id, placeholder)
  const content = textToContent("typed")
  data.dispatch({ type: "setContent", id: "line", content }, undefined, { objectId: note.id })
  void data.createClass("Recipe")
  void data.toggleFavoriteObject(note.id)
  client.closeTab()

  const next = await reopen(client)
  await waitUntil(async () => {
    const { value } = await next.data.dataStore.getSetting({ key: "favorites", scope: "space" })
    return value === JSON.stringify([note.id])
  })
  // Read once, without polling: the class has to be in the database by the time the favorites are.
  const { rows: classes } = await next.data.dataStore.listClasses()
  expect(classes.map(({ definition }) => JSON.parse(definition).name)).toEqual(["Recipe"])
  // The single row shows two things: `deleted_at` filters out the old note, and the new one has
  // exactly one line. While that line is missing, the left join gives a null text and the wait
  // goes on.
  await waitUntil(async () => {
    const rows = await next.data.syncDatabase.getAll<{ title: string; text: string }>(
      `SELECT title, blocks.content ->> '$[0].text' AS text FROM objects
        LEFT JOIN blocks ON object_id = objects.id
      WHERE objects.id IN (?, ?) AND deleted_at IS NULL`,
      [note.id, old.id],
    )
    return JSON.stringify(rows) === JSON.stringify([{ title: "Plan", text: "typed" }])
  })
})

test("what can't be written yet stays for the next page, and a page in memory leaves it alone", async () => {
  const client = await openDevice()
  const { data } = client
  const note = data.newObjectRecord("Plan", classIds.concept)
  await data.persistNewObject(note)
  void data.updateObjectFields(note.id, { title: "Plans" })
  void data.createClass("Recipe")
  void data.toggleFavoriteObject(note.id)
  client.closeTab()

  const left = ({ data }: TestClient) =>
    [data.recordJournal, data.classJournal, data.favoritesJournal].map(
      journal => journal.left().length,
    )
  const failing = await client.reopen()
  const fail = () => Promise.reject(new Error("disk I/O error"))
  // Replaced before the page starts, so that nothing it does while starting can write through
  // these three.
  Object.assign(failing.data.dataStore, { updateObject: fail, saveClass: fail, setSetting: fail })
  await startPage(failing)
  await failing.data.takeUpLeftWork()
  expect(left(failing)).toEqual([1, 1, 1])

  failing.data.stopWriting()
  failing.data.setSaveState("memory")
  const { saveLeftClasses, saveLeftRecords, saveLeftFavorites } = failing.data
  for (const save of [saveLeftClasses, saveLeftRecords, saveLeftFavorites]) await save()
  expect(left(failing)).toEqual([1, 1, 1])
  failing.kill()

  const next = await reopen(failing)
  // Empty journals alone could also mean that the work was lost, so the title is looked up as
  // well.
  await next.data.takeUpLeftWork()
  expect(left(next)).toEqual([0, 0, 0])
  const titles = await next.data.syncDatabase.getAll("SELECT title FROM objects")
  expect(titles).toContainEqual({ title: "Plans" })
})
