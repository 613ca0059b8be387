/*
 * Runs the trash against devices opened by the test harness, from a single note up to a batch of
 * 501, and checks both the loaded state and the stored rows. Objects are mostly created, thrown
 * away and brought back through a client's `data`, then names, favourites and undo stacks are
 * compared. Undo and redo aren't awaited here, so the tests poll until the stored rows or the
 * stacks have the expected value.
 */
import { expect, test } from "vitest"
import { todayString } from "#model/dates/timeZone.ts"
import { classIds } from "#model/objects/builtinClasses.ts"
import { openOn, settle, shows, stateOf, topBlocks, write } from "../../../harness/openNotes.ts"
import type { TestClient } from "../../../harness/testClient.ts"
import { testDevices } from "../../../harness/testDevices.ts"
import { waitUntil } from "../../../harness/waitUntil.ts"

const { openDevice, reopen } = testDevices()

const create = async ({ data }: TestClient, title: string, classId: string = classIds.concept) => {
  const object = data.newObjectRecord(title, classId)
  await data.persistNewObject(object)
  return object.id
}

/**
 * Reads the loaded objects, not the stored rows. An id that is no longer loaded gives undefined,
 * which the last test relies on.
 */
const titlesOf = ({ data }: TestClient, ids: readonly string[]) =>
  ids.map(id => data.outlineStore.getState().objects.get(id)?.title)

/**
 * Asks the data store instead of the loaded state, so an id counts as trashed once its deletion is
 * written.
 */
const inTrash = async ({ data }: TestClient) => {
  const { objects } = await data.dataStore.listObjects()
  return objects.filter(object => object.deleted_at !== null).map(({ id }) => id)
}

test("what comes back from the trash finds its name and its place taken or free", async () => {
  const client = await openDevice()
  const { data } = client
  const first = await create(client, "Plan")
  const [a, b, c] = [
    await create(client, "A"),
    await create(client, "B"),
    await create(client, "C"),
  ]
  await data.setFavoritesList([a, b, first, c])
  const trashed = await data.trashObjects([first])
  const second = await create(client, "Plan")
  await data.trashObjects([second, b])
  expect((await inTrash(client)).sort()).toEqual([first, second, b].sort())
  // A third live "Plan" takes the name, so neither trashed note can have it back. The first gets
  // "Plan (2)", and the second has to avoid that one too and gets "Plan (3)".
  await create(client, "Plan")
  const restored = await data.restoreFromTrash([first, second], {
    favorites: trashed!.favorites,
  })
  expect(restored).toEqual([first, second])
  expect(titlesOf(client, restored)).toEqual(["Plan (2)", "Plan (3)"])
  // The earlier list was a, b, first, c. `first` returns to its place between a and c, while b
  // stays out because it wasn't among the restored ids.
  expect(data.outlineStore.getState().favorites).toEqual([a, first, c])
  // Restoring a single object leaves the favourites alone. They are loaded again to show that the
  // stored list lacks b as well.
  await data.restoreObject(b)
  await data.loadFavorites()
  expect(data.outlineStore.getState().favorites).toEqual([a, first, c])
  expect(await inTrash(client)).toEqual([])
})

test("the home note, tasks and today stay when many objects are trashed", async () => {
  const client = await openDevice()
  const { data } = client
  const today = await data.ensureDailyNote(todayString())
  const task = await create(client, "Call", classIds.task)
  // Three ids are protected and the fourth belongs to no loaded object, so nothing is left to
  // move. The count is 0 and no toast is shown, and since the toast is what adds the step, the
  // undo stack stays empty.
  expect(await data.trashWithUndo([today, task, data.homeObjectId(), "unknown"])).toBe(0)
  expect(data.outlineStore.getState().undoStack).toEqual([])
})

test("trashing is a step of undo, which the toast undoes below later steps", async () => {
  const client = await openDevice()
  const { data } = client
  const toasts: { action?: { run: () => void } }[] = []
  data.setToaster({ show: toast => toasts.push(toast), dismiss: () => {} })
  const ids = [await create(client, "A"), await create(client, "B")]
  const stacks = () => {
    const { undoStack, redoStack } = data.outlineStore.getState()
    return [undoStack.length, redoStack.length]
  }
  // Waits for the stored rows and the stack lengths together, as either can be ahead of the other.
  // Both id lists are sorted because their order doesn't matter here.
  const settles = (trashed: readonly string[], expected: readonly number[]) =>
    waitUntil(async () => {
      const isStored = (await inTrash(client)).sort().join() === [...trashed].sort().join()
      return isStored && stacks().join() === expected.join()
    })
  const trashing = data.trashWithUndo(ids)
  // Pressed while the notes are still being written.
  data.undo()
  expect(await trashing).toBe(2)
  await settles([], [0, 1])
  data.redo()
  await settles(ids, [1, 0])
  data.undo()
  await settles([], [0, 1])
  // Drops the toasts of the first round, so that `toasts[0]` below belongs to the second deletion.
  toasts.length = 0
  expect(await data.trashWithUndo(ids)).toBe(2)
  // Puts another step on top of the deletion. The toast must undo its own step underneath and
  // leave this one, hence one step to undo and none to redo at the end.
  data.addDataStep("later", { kind: { move: () => "done" }, undo: null, redo: null })
  toasts[0]?.action?.run()
  await settles([], [1, 0])
})

test("an undo after a note was thrown away brings back the note, and not what was there before its last edit", async () => {
  const client = await openDevice()
  const { data } = client
  const note = await create(client, "Plan")
  // Stands for the note's last edit. If the undo reached this step instead of the deletion, it
  // would throw.
  const move = (): never => {
    throw new Error("an edit is undone")
  }
  data.addDataStep(note, { kind: { move }, undo: null, redo: null })
  await data.setFavoritesList([note])
  // Not awaited: the step is on the stack before the first write begins, so the undo in the same
  // tick already finds it on top.
  const trashed = data.trashUndoably(note)
  // The undo doesn't wait until the deletion is written.
  data.undo()
  await trashed
  const { getState } = data.outlineStore
  await waitUntil(async () => getState().redoStack.length === 1)
  expect(await inTrash(client)).toEqual([])
  expect(getState().favorites).toEqual([note])
  data.redo()
  await waitUntil(async () => (await inTrash(client)).join() === note)
})

test("today's note comes back with its name, and the empty day that took its place goes", async () => {
  const client = await openDevice()
  const { data } = client
  const day = todayString()
  const today = await data.ensureDailyNote(day)
  await data.openNote(today)
  await data.trashUndoably(today)
  // With the old note in the trash, the day gets a new note under another id.
  expect(await data.ensureDailyNote(day)).not.toBe(today)
  data.undo()
  const liveDays = async () => {
    const { objects } = await data.dataStore.listObjects()
    return objects
      .map(data.objectFromRow)
      .filter(({ objectClassId, deletedAt }) => objectClassId === classIds.dailyNote && !deletedAt)
      .map(({ id, title }) => `${id} ${title}`)
  }
  // The comparison needs exactly one live day with the old id and the plain date as its title. A
  // second note or a numbered title would keep it waiting.
  await waitUntil(async () => (await liveDays()).join() === `${today} ${day}`)
})

test.for(["in the same page", "in the next page"])(
  "a day that comes back %s while one is offline has at once what was written in its place",
  async where => {
    let client = await openDevice()
    const old = await client.data.ensureDailyNote()
    await openOn([client], old)
    write(client, old, topBlocks(client, old)[0]!, "old words")
    await settle(client)
    client.goOffline()
    await client.data.trashWithNotice(old)
    // Kept now, because writing in the replacement may put further steps above it.
    const deletion = stateOf(client).undoStack.at(-1)!
    const replacement = await client.data.ensureDailyNote()
    await client.data.openNote(replacement)
    write(client, replacement, topBlocks(client, replacement)[0]!, "new words")
    if (where === "in the same page") expect(client.data.undoStep(deletion)).toBe(true)
    else {
      // What was written offline must be stored before the page is killed, or the next page
      // couldn't find it.
      await client.data.flushSaves()
      client.kill()
      client = await reopen(client, { isOffline: true })
      client.data.startRemoteRefresh()
      await client.data.restoreUndoably([old])
    }
    // Checked while still offline: the words of the replacement have to be in the old note without
    // any help from a sync.
    await shows(client, old, "old words", "new words")
    const { data } = client
    expect(data.findDailyNote(todayString())).toBe(old)

    await client.goOnline()
    await settle(client)
    // After the sync the replacement must be gone, and the words of both notes must still be
    // there.
    await waitUntil(() => !stateOf(client).objects.has(replacement), "one note of the day")
    await shows(client, old, "old words", "new words")
  },
)

test("a failed chunk stays out of the trash, with its favourites", async () => {
  const client = await openDevice()
  const { data } = client
  // One note more than fits into a chunk: the first write takes 500 and the second takes the last
  // note.
  const notes = Array.from({ length: 501 }, (_, n) =>
    data.newObjectRecord(`note ${n}`, classIds.concept),
  )
  data.setObjects(notes)
  const ids = notes.map(({ id }) => id)
  data.setFavorites([ids[0]!, ids[500]!])
  const { updateObjects } = data.dataStore
  let calls = 0
  // Lets the first chunk through and fails the second.
  data.dataStore.updateObjects = args =>
    ++calls === 2 ? Promise.reject(new Error("disk full")) : updateObjects(args)
  expect((await data.trashObjects(ids))?.ids).toEqual(ids.slice(0, 500))
  const { objects, favorites, saveState } = data.outlineStore.getState()
  // Compared by identity: the loaded record is the one from before the deletion.
  expect(objects.get(ids[500]!)).toBe(notes[500])
  // Both favourites leave the list at first. The one whose chunk failed is put back, and the other
  // went to the trash with its note.
  expect(favorites).toEqual([ids[500]])
  expect(saveState).toBe("error")
})

test("only what lies in the trash is deleted for good", async () => {
  const client = await openDevice()
  const { data } = client
  const ids = [await create(client, "A"), await create(client, "B")]
  // Both notes are live, so none passes the filter and the call returns before it deletes
  // anything.
  await data.deleteForever(ids)
  expect(titlesOf(client, ids)).toEqual(["A", "B"])
  await data.trashObjects(ids)
  await data.deleteForever(ids)
  expect(titlesOf(client, ids)).toEqual([undefined, undefined])
  const { objects } = await data.dataStore.listObjects()
  expect(objects.filter(({ id }) => ids.includes(id))).toEqual([])
})
