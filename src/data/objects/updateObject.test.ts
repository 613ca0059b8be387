/*
 * Changes notes on a test device, singly and in a batch, and compares the result of each call with
 * the records in memory, in places also with those in the database. Two tests put a function that
 * fails at chosen calls in place of the data store's write, to see which changes are taken back
 * and which stay.
 */
import { expect, test } from "vitest"
import { classIds } from "#model/objects/builtinClasses.ts"
import { pause } from "#shared/lib/pause.ts"
import type { TestClient } from "../../../harness/testClient.ts"
import { testDevices } from "../../../harness/testDevices.ts"

const { openDevice } = testDevices()

/**
 * Writes the notes one after another and returns their ids in the order of the titles, so `ids[0]`
 * belongs to the first title.
 */
const createNotes = async ({ data }: TestClient, ...titles: string[]) => {
  const notes = titles.map(title => data.newObjectRecord(title, classIds.concept))
  for (const note of notes) await data.persistNewObject(note)
  return notes.map(({ id }) => id)
}

const titlesOf = ({ data }: TestClient, ids: readonly string[]) =>
  ids.map(id => data.outlineStore.getState().objects.get(id)?.title)

/**
 * Reads the database, while `titlesOf` sees only memory, where a change can stand before it is
 * written.
 */
const storedTitles = async ({ data }: TestClient, ids: readonly string[]) => {
  const { objects } = await data.dataStore.listObjects()
  return ids.map(id => objects.find(object => object.id === id)?.title)
}

test("what lies below a title is renamed with it, or nothing is", async () => {
  const client = await openDevice()
  const { data } = client
  const ids = await createNotes(client, "Trips", "Trips/Japan", "Trips/Japan/Food", "Travel/Japan")
  const conflicts: string[] = []
  const rename = (title: string) =>
    data.updateObjectFields(ids[0]!, { title }, found => {
      conflicts.push(...found.map(({ name }) => name))
    })
  // "Trips/Japan" would become "Travel/Japan", which another note already has, so the whole rename
  // is refused and "Trips" keeps its title, too.
  expect(await rename("Travel")).toBe(false)
  expect(conflicts).toEqual(["Travel/Japan"])
  expect(titlesOf(client, ids)[0]).toBe("Trips")
  const timesBelow = () =>
    ids.slice(1).map(id => data.outlineStore.getState().objects.get(id)?.lastUpdated)
  const before = timesBelow()
  // Lets the clock move on, so that a time set anew by the rename would differ from `before`.
  await pause(2)
  expect(await rename(" Journeys ")).toBe(true)
  // Nobody has worked on them.
  expect(timesBelow()).toEqual(before)
  const renamed = ["Journeys", "Journeys/Japan", "Journeys/Japan/Food", "Travel/Japan"]
  expect(titlesOf(client, ids)).toEqual(renamed)
  expect(await storedTitles(client, ids)).toEqual(renamed)
  // Trimmed, this title is empty, and an empty title is refused.
  expect(await rename(" ")).toBe(false)
})

test("an alias that becomes the title is no alias any more", async () => {
  const client = await openDevice()
  const { data } = client
  const [id] = await createNotes(client, "New York")
  await data.updateObjectFields(id!, { properties: { aliases: ["NYC", "Big Apple"] } })
  // Names are compared without regard to case here, so the title "nyc" uses up the alias "NYC".
  expect(await data.updateObjectFields(id!, { title: "nyc" })).toBe(true)
  expect(data.outlineStore.getState().objects.get(id!)?.properties.aliases).toEqual(["Big Apple"])
})

test("a failed change is taken back only where it still stands", async () => {
  const client = await openDevice()
  const { data } = client
  const [id] = await createNotes(client, "saved")
  const { updateObjects } = data.dataStore
  let failures = 0
  data.dataStore.updateObjects = args => {
    // Counts down with each write: 2 rejects both writes of `renameTwice`, 1 only the first.
    if (failures-- > 0) return Promise.reject(new Error("disk full"))
    return updateObjects(args)
  }
  const renameTwice = async () => {
    const results = await Promise.all([
      data.updateObjectFields(id!, { title: "first" }),
      data.updateObjectFields(id!, { properties: { description: "second" } }),
    ])
    const object = data.outlineStore.getState().objects.get(id!)!
    return [results, object.title, object.properties.description]
  }
  failures = 2
  expect(await renameTwice()).toEqual([[false, false], "saved", undefined])
  expect(data.outlineStore.getState().saveError).toMatchObject({ code: "errors.saveObject" })
  failures = 1
  // The second change contains the first one, and both were written by it.
  expect(await renameTwice()).toEqual([[false, true], "first", "second"])
  expect(await storedTitles(client, [id!])).toEqual(["first"])
})

test("a batch keeps the chunks that were written", async () => {
  const client = await openDevice()
  const { data } = client
  const notes = Array.from({ length: 501 }, (_, n) =>
    data.newObjectRecord(`note ${n}`, classIds.concept),
  )
  data.setObjects(notes)
  const { updateObjects } = data.dataStore
  let calls = 0
  data.dataStore.updateObjects = args =>
    ++calls === 2 ? Promise.reject(new Error("disk full")) : updateObjects(args)
  const ids = notes.map(({ id }) => id)
  // The first id comes twice but counts once, which leaves 501 changes: 500 in the first write,
  // and one in the second, which is rejected.
  const { ids: written } = await data.updateObjectsBatch([...ids, ids[0]!], (note, now) => ({
    ...note,
    objectClassId: classIds.idea,
    lastUpdated: now,
  }))
  expect(written).toEqual(ids.slice(0, 500))
  const { objects } = data.outlineStore.getState()
  expect(objects.get(ids[499]!)?.objectClassId).toBe(classIds.idea)
  // `toBe` asks for the very record from before the change, not an equal copy.
  expect(objects.get(ids[500]!)).toBe(notes[500])
})
