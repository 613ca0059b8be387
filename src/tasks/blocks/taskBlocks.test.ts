/*
 * Runs drafts of tasks through their whole life on test devices: written in a note, made into
 * tasks when the caret leaves, undone, and recorded while the page closes. Each test opens a
 * device, installs the sync of task blocks, and opens a note in a pane before it moves the caret.
 * Tasks are made asynchronously, so the tests wait until the state shows a link, a title or a
 * deletion. The helpers read the current state at each call, and blocks fetched earlier don't show
 * later changes.
 */
import { expect, test } from "vitest"
import type { BlockSpec } from "#model/blocks/block.ts"
import { todayString } from "#model/dates/timeZone.ts"
import { taskDateProperty, taskRelatedProperty } from "#model/objects/builtinProperties.ts"
import { taskLinkTarget } from "#model/tasks/taskModel.ts"
import { pause } from "#shared/lib/pause.ts"
import { createNote, line, settle, stateOf, topBlocks } from "../../../harness/openNotes.ts"
import type { TestClient } from "../../../harness/testClient.ts"
import { startPage, testDevices } from "../../../harness/testDevices.ts"
import { waitUntil } from "../../../harness/waitUntil.ts"

const { openDevice, reopen } = testDevices()

/**
 * The kind comes after the spread so that it wins over one in the line. The content is plain text
 * without a link, which is what makes the block a draft.
 */
const draft = (text: string): BlockSpec => ({ ...line(text), kind: "task" })

const openNote = async (client: TestClient, objectId: string) => {
  await client.data.openNote(objectId)
  // The pane gets the id of the note as its name, which is why the tests pass the note's id
  // wherever a pane is asked for.
  client.data.setPane(objectId, { objectId, scope: null })
}

/**
 * The note must be open, since its tree is read without a check.
 */
const blocksOf = (client: TestClient, noteId: string) =>
  topBlocks(client, noteId).map(id => stateOf(client).trees.get(noteId)!.blocks.get(id)!)

/** Puts the caret into each block and takes it out again. */
const visitAll = (client: TestClient, noteId: string) => {
  for (const id of topBlocks(client, noteId)) {
    client.data.setEditing({ id, caret: "end", pane: noteId })
    // The caret is taken out after each block, so each draft is left once. Nothing is awaited
    // here: the tasks may not exist yet when this returns.
    client.data.setEditing(null)
  }
}

/**
 * Finds deleted objects as well, which isTrashed depends on.
 */
const taskNamed = (client: TestClient, title: string) =>
  [...stateOf(client).objects.values()].find(object => object.title === title)

/**
 * A title that no object has gives false, just like a live task.
 */
const isTrashed = (client: TestClient, title: string) =>
  taskNamed(client, title)?.deletedAt !== undefined

/**
 * The count has to match exactly. Of three drafts with one usable title, only one block may start
 * with a link.
 */
const areLinked = (client: TestClient, noteId: string, count: number) =>
  waitUntil(() => {
    const links = blocksOf(client, noteId).filter(({ content }) => content[0]?.type === "wikiLink")
    return links.length === count
  }, "the tasks")

test("a draft becomes a task of its note or day when the caret leaves it", async () => {
  const client = await openDevice()
  const { data } = client
  data.installTaskBlockSync()
  // Three cases at once: spaces to be collapsed, a title that the note itself already has, and no
  // text.
  const note = await createNote(client, "Garden", draft(" Buy  seeds "), draft("Garden"), draft(""))
  await openNote(client, note)
  visitAll(client, note)
  await areLinked(client, note, 1)
  expect(taskNamed(client, "Buy seeds")?.properties[taskRelatedProperty.id]).toEqual([note])
  const [, taken, empty] = blocksOf(client, note)
  // The whole map is compared, so it also shows that the empty draft left no conflict. It just
  // turns back into a plain line.
  expect(data.taskConflictStore.getState().conflicts).toEqual(new Map([[taken!.id, note]]))
  expect(empty!.kind).toBeUndefined()

  const today = await data.ensureDailyNote(todayString())
  await openNote(client, today)
  const [id = ""] = topBlocks(client, today)
  data.dispatch({ type: "setKind", ids: [id], kind: "task" }, undefined, today)
  data.dispatch({ type: "setContent", id, content: line("Call").content! }, undefined, today)
  visitAll(client, today)
  await areLinked(client, today, 1)
  // In a daily note the task gets the date of the day, where in the other note it got a relation
  // to the note.
  expect(taskNamed(client, "Call")?.properties[taskDateProperty.id]).toBe(todayString())
})

test("a title that is mended while its task is being made is that of the task", async () => {
  const client = await openDevice()
  const { data } = client
  data.installTaskBlockSync()
  const note = await createNote(client, "Garden", draft("Wter"))
  await openNote(client, note)
  const { createObject } = data.dataStore
  // The executor of a promise runs at once, so goOn is the real resolver before anything can call
  // it.
  let goOn = () => {}
  const isSlow = new Promise<void>(resolve => {
    goOn = resolve
  })
  data.dataStore.createObject = async request => {
    await isSlow
    return createObject(request)
  }
  visitAll(client, note)
  // The task is in the store although its creation is still held back, so the title can be changed
  // in between.
  await waitUntil(() => taskNamed(client, "Wter"))
  const [id = ""] = topBlocks(client, note)
  data.dispatch({ type: "setContent", id, content: line("Water").content! }, undefined, note)
  // The block is still in flight, so leaving it a second time starts no second task. The new title
  // is picked up when the first creation has ended.
  visitAll(client, note)
  await pause(20)
  goOn()
  await areLinked(client, note, 1)
  // The title no longer matched when the creation went on, so the first task went to the trash and
  // another was made for "Water".
  expect([isTrashed(client, "Wter"), isTrashed(client, "Water")]).toEqual([true, false])
})

test("a task goes with the last block that shows it, and comes back with it", async () => {
  const client = await openDevice()
  const { data } = client
  data.installTaskBlockSync()
  const note = await createNote(client, "Garden", draft("Water"), draft("Weeds"))
  await openNote(client, note)
  visitAll(client, note)
  await areLinked(client, note, 2)
  const [water, weeds] = blocksOf(client, note)
  // Another note shows the second task, too. It isn't open.
  const other = await createNote(client, "Copy", { kind: "task", content: weeds!.content })
  await settle(client)
  // Makes sure that the second place of the task is known only from saved data, not from an open
  // tree.
  expect(stateOf(client).trees.has(other)).toBe(false)
  // One step deletes both blocks, so a single undo or redo covers both. Only "Water" loses its
  // last block.
  data.dispatch({ type: "delete", ids: [water!.id, weeds!.id] }, undefined, note)
  await waitUntil(() => isTrashed(client, "Water"))
  data.undo()
  await waitUntil(() => !isTrashed(client, "Water"))
  data.redo()
  await waitUntil(() => isTrashed(client, "Water"))
  expect(isTrashed(client, "Weeds")).toBe(false)
})

test("an undo leads back to the text of a task, and leaving that brings the same task back", async () => {
  const client = await openDevice()
  const { data } = client
  data.installTaskBlockSync()
  const note = await createNote(client, "Garden", draft(""))
  await openNote(client, note)
  const [id = ""] = topBlocks(client, note)
  data.setEditing({ id, caret: "end", pane: note })
  const text = line("Water").content!
  data.dispatch({ type: "setContent", id, content: text }, undefined, note)
  // The split moves the caret to a new line. Leaving the first line this way is what makes its
  // task.
  data.dispatchAndFocus({ type: "split", id, before: text, after: [] }, undefined, note)
  const next = stateOf(client).editing!
  expect(next.id).not.toBe(id)
  data.dispatch(
    { type: "setContent", id: next.id, content: line("Rain").content! },
    undefined,
    note,
  )
  await areLinked(client, note, 1)
  const task = taskNamed(client, "Water")!
  // The first undo takes back "Rain" only. Making the task is no step of its own: the second undo
  // takes it back together with the split.
  data.undo()
  expect(blocksOf(client, note)).toHaveLength(2)
  expect(stateOf(client).editing!.id).toBe(next.id)
  data.undo()
  await waitUntil(() => isTrashed(client, "Water"))
  expect(blocksOf(client, note)).toMatchObject([{ kind: "task", content: text }])
  expect(stateOf(client).editing!.id).toBe(id)

  data.setEditing(null)
  await areLinked(client, note, 1)
  await waitUntil(() => !isTrashed(client, "Water"))
  // The text of the draft is unchanged, so the old task is linked again instead of a new one being
  // made.
  expect(taskLinkTarget(blocksOf(client, note)[0]!.content)).toBe(task.id)
  // The steps can still be redone, so linking the old task again hasn't cleared them. The three
  // undos after that take back "Rain", the split and the typing of "Water".
  data.redo()
  data.redo()
  expect(blocksOf(client, note)).toHaveLength(2)
  data.undo()
  data.undo()
  data.undo()
  expect(blocksOf(client, note)).toMatchObject([{ kind: "task", content: [] }])
})

test("a page that is closed while a task is being made leaves the task in its place, not beside a draft", async () => {
  const client = await openDevice()
  client.data.installTaskBlockSync()
  const note = await createNote(client, "Garden", draft("Water"))
  await openNote(client, note)
  const [id = ""] = topBlocks(client, note)
  client.data.setEditing({ id, caret: "end", pane: note })
  client.data.setEditing(null)
  // Waits for the moment at which the task is in the store. The block may still be a draft then,
  // and closing the page has to link it.
  await new Promise<void>(resolve =>
    client.data.outlineStore.subscribe(() => taskNamed(client, "Water") && resolve()),
  )
  client.closeTab()
  // Nothing else on the page runs after this.
  expect(taskLinkTarget(blocksOf(client, note)[0]!.content)).toBe(taskNamed(client, "Water")!.id)
  const next = await reopen(client)
  await openNote(next, note)
  expect(taskLinkTarget(blocksOf(next, note)[0]!.content)).toBe(taskNamed(next, "Water")!.id)
})

test("what is typed into the row of a task that was made meanwhile stays", async () => {
  const client = await openDevice()
  const { data } = client
  data.installTaskBlockSync()
  const note = await createNote(client, "Garden", draft("Water"))
  await openNote(client, note)
  visitAll(client, note)
  await areLinked(client, note, 1)
  const [row] = blocksOf(client, note)
  // The link stays and text follows it. As a title the link reads as the name of its task, so the
  // whole becomes "Water the roses".
  const content = [...row!.content, ...line(" the roses").content!]
  data.dispatch({ type: "setContent", id: row!.id, content }, undefined, note)
  visitAll(client, note)
  await waitUntil(() => taskNamed(client, "Water the roses"))
})

test("a task that has no room on the disk when its page is left loses no word", async () => {
  const client = await openDevice()
  client.data.installTaskBlockSync()
  const note = await createNote(client, "Garden", draft(""), draft("Water"))
  await openNote(client, note)
  const [first = "", id = ""] = topBlocks(client, note)
  client.data.setEditing({ id: first, caret: "end", pane: note })
  client.data.setEditing({ id, caret: "end", pane: note })
  // The empty first draft loses its kind only when the code for drafts has run, so that code is
  // loaded before the page is left.
  await waitUntil(() => !blocksOf(client, note)[0]!.kind, "the code that makes tasks")
  const { syncDatabase } = client.data
  // Each insert into this table now fails, as on a full disk, while the rest of the database keeps
  // working.
  await syncDatabase.execute(`CREATE TRIGGER full_disk BEFORE INSERT ON local_pages
    BEGIN SELECT RAISE(ABORT, 'disk I/O error'); END`)
  client.leave()
  await pause(200)
  client.comeBack()
  // The words are still there, and the user is told.
  await waitUntil(() => stateOf(client).saveState === "error")
  const { content } = line("Water")
  expect(blocksOf(client, note)[1]).toMatchObject({ kind: "task", content })

  client.leave()
  await pause(200)
  client.kill()
  const next = await client.reopen()
  // The trigger is stored in the database and outlives the page. It has to go before the new page
  // starts and writes what was recorded.
  await next.data.syncDatabase.execute("DROP TRIGGER full_disk")
  await startPage(next)
  await openNote(next, note)
  expect(taskLinkTarget(blocksOf(next, note)[1]!.content)).toBe(taskNamed(next, "Water")?.id)
  await next.close()
})
