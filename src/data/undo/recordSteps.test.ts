/*
 * Performs changes as a user would and checks that undo and redo lead through the same states
 * again. The first test runs a list of deeds on one device, takes a text picture of the data with
 * `look` after each, and walks back and forth through these pictures. The other two use a second
 * device, whose edits have to survive an undo on the first: field by field in a changed note, and
 * by refusing the step for a new note.
 */
import { expect, test } from "vitest"
import { todayString } from "#model/dates/timeZone.ts"
import { classIds } from "#model/objects/builtinClasses.ts"
import { taskDateProperty, taskDeadlineProperty } from "#model/objects/builtinProperties.ts"
import { addProperty } from "#model/objects/classEditing.ts"
import { isLive, type ObjectProperties } from "#model/objects/objectRecord.ts"
import {
  createNote,
  line,
  openOn,
  shows,
  stateOf,
  topBlocks,
  write,
} from "../../../harness/openNotes.ts"
import type { TestClient } from "../../../harness/testClient.ts"
import { testDevices } from "../../../harness/testDevices.ts"
import { waitUntil } from "../../../harness/waitUntil.ts"

const { openDevice, openDevices } = testDevices()

/** What the user sees of all notes and types. Those in the trash can only be told by their text. */
const look = (client: TestClient): string => {
  const { objects, trees, favorites } = stateOf(client)
  const { stored } = client.data.storedClassesStore.getState()
  const live = [...objects.values()].filter(isLive)
  const records = live.map(({ id, title, objectClassId, properties }) => {
    // A removed property may remain as a key with the value undefined, which JSON would print as
    // null here. Without the filter it would look different from a property that was never set.
    const values = Object.entries(properties).filter(([, value]) => value !== undefined)
    return JSON.stringify([id, title, objectClassId, values.sort()])
  })
  const texts = [...trees.values()].flatMap(({ blocks }) =>
    // Empty lines also come with the loading of a text.
    [...blocks.values()].flatMap(({ id, content }) =>
      content.length ? JSON.stringify([id, content]) : [],
    ),
  )
  const others = [client.data.taskLogStore.getState(), favorites, [...stored]]
  // Sorting makes the order of the maps irrelevant. The favorites are a single line of JSON, so
  // their own order still counts and moving one shows.
  return [...records, ...texts, ...others.map(other => JSON.stringify(other))].sort().join("\n")
}

test("undo takes back each deed by hand, one at a time, and redo repeats it", async () => {
  const client = await openDevice()
  const { data } = client
  const note = await createNote(client, "Plan", line("one"))
  const below = await createNote(client, "Plan/Garden")
  await openOn([client], note)
  const now = (id: string) => stateOf(client).objects.get(id)!
  // Filled in by the deeds that create the task and the type. Later deeds read them when they run,
  // so the order of the list matters.
  let task = ""
  let type = ""
  const set = (properties: ObjectProperties) => data.updateObjectFields(note, { properties })
  const daily = { unit: "day", every: 1, basis: "calendar" } as const
  const deeds: readonly (() => unknown)[] = [
    () => write(client, note, topBlocks(client, note)[0]!, "written"),
    async () => {
      const { made } = await data.createTitled("Call", classIds.task)
      task = made!.id
    },
    () => data.setTaskStatus(now(task), "doing"),
    () => data.setTaskQuadrant(now(task), "q1"),
    () => data.setTaskProperty(now(task), taskDeadlineProperty.id, "2026-05-05"),
    () => data.toggleTasks([now(task)]),
    () => data.toggleTasks([now(task)]),
    () => data.setTaskProperty(now(task), taskDateProperty.id, "2026-05-04"),
    () => data.bulkSetTaskDate([now(task)], "today", todayString()),
    () => data.setTaskRepeat(now(task), daily, todayString()),
    () => data.toggleTasks([now(task)]),
    () => data.updateObjectFields(note, { title: "Idea" }),
    () => data.updateObjectFields(note, { objectClassId: classIds.idea }),
    () => set({ tags: ["a"] }),
    () => set({ icon: "🌱", aliases: ["Thought"] }),
    () => set({ icon: undefined }),
    () => data.writeNoteLayout(note, "document"),
    () => data.trashUndoably(below),
    () => data.restoreUndoably([below]),
    () => data.toggleFavoriteObject(note),
    () => data.toggleFavoriteObject(below),
    () => data.moveFavorite(below, [note, below]),
    async () => {
      type = (await data.createClass("Recipe"))!.id
    },
    () => data.editClass(type, now => addProperty(now, "time", "number", "Time")),
    () => data.renameClass(type, "Dish"),
    () => data.removeClass(type),
  ]
  // The look at index 0 is the state before any deed, and the one at index n follows the nth deed.
  const looks = [look(client)]
  for (const deed of deeds) {
    await deed()
    looks.push(look(client))
  }
  // Guards against deeds that do nothing, whose undo would prove nothing. The 26 deeds give 27
  // looks, of which at least 24 must differ. The rest is room for deeds that lead back to an
  // earlier look, such as restoring what was just trashed.
  expect(new Set(looks).size).toBeGreaterThan(deeds.length - 3)
  const becomes = async (index: number) => {
    // Some steps finish after the call has returned, so the look is awaited. On a timeout, the
    // comparison in the catch shows which lines differ.
    await waitUntil(() => !stateOf(client).mergeBusy && look(client) === looks[index]).catch(() => {
      expect(look(client), `after deed ${index}`).toBe(looks[index])
    })
  }
  // One undo per deed: the first has to lead to the look at index 25, the last to the one at index
  // 0.
  for (let index = deeds.length - 1; index >= 0; index--) {
    data.undo()
    await becomes(index)
  }
  for (let index = 1; index <= deeds.length; index++) {
    data.redo()
    await becomes(index)
  }
})

test("undo leaves what another device has changed since", async () => {
  const [here, there] = await openDevices()
  const note = await createNote(here, "Plan", line("one"))
  await openOn([here, there], note)
  const titled = () => stateOf(here).objects.get(note)!
  await here.data.updateObjectFields(note, { properties: { icon: "🌱", description: "mine" } })
  await waitUntil(() => stateOf(there).objects.get(note)!.properties.icon, "the change there")
  const theirs = { description: "theirs", tags: ["x"] }
  await there.data.updateObjectFields(note, { title: "Their plan", properties: theirs })
  await waitUntil(() => titled().title === "Their plan", "their change")
  // The step had set the icon and the description. The icon is still as the step left it and goes,
  // but the description is now "theirs" instead of "mine" and stays. Title and tags were not part
  // of the step. The screen changes at once, the database later.
  here.data.undo()
  expect(titled()).toMatchObject({ title: "Their plan", properties: theirs })
  expect(titled().properties.icon).toBeUndefined()
  const stored = async () => (await here.data.dataStore.listObjects()).objects
  await waitUntil(async () => {
    const { properties } = (await stored()).find(({ id }) => id === note)!
    return !properties.includes("🌱") && properties.includes("theirs")
  }, "the database")
})

test("a new note goes with its creation, unless another device has written in it", async () => {
  const [here, there] = await openDevices()
  const makeNote = async (title: string) => {
    const { id } = await here.data.findOrCreateTitled(title)
    await openOn([here, there], id)
    return id
  }
  const isHere = (id: string) => isLive(stateOf(here).objects.get(id)!)
  const untouched = await makeNote("Untouched")
  write(here, untouched, topBlocks(here, untouched)[0]!, "mine")
  // Two steps are taken back, first the written line and then the creation. The note remains among
  // the objects but is no longer live, which lets redo bring it back.
  here.data.undo()
  here.data.undo()
  await waitUntil(() => !isHere(untouched), "the undone note in the trash")
  here.data.redo()
  await waitUntil(() => isHere(untouched), "the note from the trash")

  const written = await makeNote("Written")
  write(there, written, topBlocks(there, written)[0]!, "theirs")
  await shows(here, written, "theirs")
  const failures: unknown[] = []
  here.data.setHistoryFailureHandler(({ why }) => failures.push(why))
  // Undoing the creation would put the other device's text into the trash with the note, so the
  // step is refused as a whole and the note stays.
  here.data.undo()
  await waitUntil(() => failures.length > 0, "the refusal")
  expect(failures).toEqual(["hasChanged"])
  expect(isHere(written)).toBe(true)
})
