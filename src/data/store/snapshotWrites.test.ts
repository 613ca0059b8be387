/*
 * Runs merges and conversions of notes through the data store of a client, against a test server
 * that is started here. A second client of the same account shows what reaches another device. The
 * usual path is to create notes, wait for their upload, take a snapshot and then write the step,
 * often after rows were changed behind the store's back. All tests share one database, so ids must
 * differ over the whole run. Undo and redo use the same calls as each other, with the snapshots
 * swapped.
 */
import { afterAll, beforeAll, expect, test } from "vitest"
import type { BlockRow } from "#exchange/rowMappers.ts"
import { treeKey } from "#model/blocks/block.ts"
import { documentOrder } from "#model/blocks/treeReading.ts"
import type { ObjectRecord, StoreSnapshot } from "#model/objects/objectRecord.ts"
import { defaultMergeChoices } from "#model/snapshots/mergePlan.ts"
import { createAccount, openClient, type TestClient } from "../../../harness/testClient.ts"
import { startTestServer, type TestServer } from "../../../harness/testServer.ts"
import { waitUntil } from "../../../harness/waitUntil.ts"

let server: TestServer
let client: TestClient
let other: TestClient
let store: TestClient["data"]["dataStore"]

beforeAll(async () => {
  server = await startTestServer()
  const account = await createAccount(server, "Ada")
  client = await openClient(server, account)
  other = await openClient(server, account)
  store = client.data.dataStore
  await store.metaReady()
})

afterAll(async () => {
  await Promise.all([client.close(), other.close()])
  await server.close()
})

const uploaded = (on: TestClient = client) =>
  waitUntil(async () => (await on.data.pendingChangeCount()) === 0, "an empty upload queue")

/**
 * Goes past the store's own write functions, straight to the client's database. The change still
 * lands in the upload queue.
 */
const changeAsAnotherTab = (sql: string) => client.data.syncDatabase.execute(sql)

/**
 * Grows over all tests: the first note is note-1 with block-1, the next note-2 with block-2.
 */
let created = 0

/** Creates a note with one block, whose text is the title. Answers both ids. */
const createNote = async (title: string, properties: object = {}) => {
  const id = `note-${++created}`
  const blockId = `block-${created}`
  const block: BlockRow = {
    id: blockId,
    object_id: id,
    part: "notes",
    parent_id: null,
    sort_key: "a0",
    content: JSON.stringify([{ type: "text", text: title }]),
    kind: "text",
    props: null,
    collapsed: 0,
    created_at: 1,
    last_updated: 1,
  }
  await store.createObject({
    object: {
      id,
      title,
      object_class_id: "RootPage",
      properties: JSON.stringify(properties),
      created_at: 1,
      last_updated: 1,
      deleted_at: null,
    },
    blocks: [block],
  })
  return { id, blockId }
}

/**
 * The titles read `created` before createNote raises it: from 0 they are "Source 0" for note-1 and
 * "Target 1" for note-2. The merge is returned as a function, so that a test can change rows
 * between the snapshot and the write.
 */
const prepareMerge = async () => {
  const source = await createNote(`Source ${created}`)
  const target = await createNote(`Target ${created}`)
  await uploaded()
  const { snapshot: before } = await store.mergeSnapshot({ ids: [source.id, target.id] })
  const merge = () =>
    store.mergeObjects({
      before,
      sourceId: source.id,
      targetId: target.id,
      choices: defaultMergeChoices,
      branchTitle: "From the source",
    })
  return { source, target, before, merge }
}

/**
 * Null means that the snapshot has no such outline, while an empty outline counts 0.
 */
const blockCount = (snapshot: StoreSnapshot, id: string) => {
  const tree = snapshot.trees.get(treeKey(id, "notes"))
  return tree ? documentOrder(tree).length : null
}

/** The server gives an object its own creation time, and the device gets that after the upload. */
const giveServerTime = (id: string) =>
  changeAsAnotherTab(
    `UPDATE objects SET created_at = '${new Date().toISOString()}' WHERE id = '${id}'`,
  )

test("a merge can be undone and redone while the server answers", async () => {
  const { source, target, before, merge } = await prepareMerge()
  // The snapshot still holds the old creation time. The merge must go through all the same, which
  // works because sameObject leaves that time out.
  await giveServerTime(source.id)
  const { snapshot: merged } = await merge()
  expect(merged.objects.has(source.id)).toBe(false)
  expect(merged.redirects?.get(source.id)).toBe(target.id)
  // Each note had one line, so the merge adds one of its own.
  expect(blockCount(merged, target.id)).toBe(3)
  await uploaded()

  // Undoing hands over the two states in reverse. The source is inserted as a new row, which is
  // why it gets another server time below.
  const { snapshot: undone } = await store.mergeHistory({ before: merged, after: before })
  expect([blockCount(undone, source.id), blockCount(undone, target.id)]).toEqual([1, 1])
  expect(undone.redirects?.has(source.id)).toBe(false)
  await uploaded()
  await giveServerTime(source.id)
  expect(client.data.noticeStore.getState().items).toEqual([])

  // The other device gets the note back, and uploads nothing because of that.
  await expect
    .poll(() => other.data.dataStore.loadBlocks({ objectId: source.id }))
    .toMatchObject({ rows: [{ id: source.blockId }] })
  expect(await other.data.pendingChangeCount()).toBe(0)

  // Starts from what the undo left. The source's creation time has changed again since that
  // snapshot, and again this must not count.
  const redone = await store.mergeHistory({ before: undone, after: merged })
  expect(blockCount(redone.snapshot, target.id)).toBe(3)
})

test("a merge gives way to what was changed since, and writes nothing", async () => {
  const { source, merge } = await prepareMerge()
  // The snapshot has the title as the text and the row now has an empty list, so isStoredAsBefore
  // answers false and the transaction ends before writeChange.
  await changeAsAnotherTab(`UPDATE blocks SET content = '[]' WHERE id = '${source.blockId}'`)
  // Without this wait, the count below would include the change above.
  await uploaded()
  await expect(merge()).rejects.toThrow("merge.changed")
  expect(await client.data.pendingChangeCount()).toBe(0)
  expect((await store.readBlocks({ objectId: source.id })).rows).toHaveLength(1)
})

test("a block whose parent never came doesn't stand in the way of a merge", async () => {
  const { source, target } = await prepareMerge()
  // Both statements share one transaction, so the new parent is out of the queue before an upload
  // can send it.
  await client.data.syncDatabase.writeTransaction(async tx => {
    await tx.execute(`UPDATE blocks SET parent_id = 'lost' WHERE id = '${source.blockId}'`)
    await tx.execute("DELETE FROM ps_crud")
  })
  // The snapshot has this block at the top, while its row names the parent 'lost'. Comparing the
  // bare row would refuse the merge, so the stored rows must pass through treesFromRows as well.
  const { snapshot: before } = await store.mergeSnapshot({ ids: [source.id, target.id] })
  const { snapshot } = await store.mergeObjects({
    before,
    sourceId: source.id,
    targetId: target.id,
    choices: defaultMergeChoices,
    branchTitle: "From the source",
  })
  expect(blockCount(snapshot, target.id)).toBe(3)
})

test("a conversion can be undone once its new note has left the device", async () => {
  const { id, blockId } = await createNote("Grown")
  await uploaded()
  const { snapshot: before } = await store.convertSnapshot({ ids: [id] })
  const note = { id: crypto.randomUUID(), title: "Grown out", classId: "RootPage", template: [] }
  const after = client.data.convertBlockToObject(before, id, blockId, note, Date.now())
  await store.convertApply({ before, after })
  await uploaded()
  // Gives up the new note's body and then polls until none of its blocks is left here. Otherwise
  // the undo could find them on the device and would not have to fetch them.
  const { subscribeBody, unfollowBodies } = client.data
  const handle = await subscribeBody(note.id)!.handle
  handle.unsubscribe()
  await unfollowBodies([note.id])
  subscribeBody("another")
  const isHere = async () => (await store.readBlocks({ objectId: note.id })).rows.length > 0
  await expect.poll(isHere).toBe(false)

  // The state to undo includes the new note, so requireBodies waits for its body before any row is
  // compared.
  await store.convertApply({ before: after, after: before })
  const { rows } = await store.readBlocks({ objectId: id })
  expect(rows).toMatchObject([{ id: blockId, content: '[{"type":"text","text":"Grown"}]' }])
})

test("tasks keep the order of the lines that they were made of, after their upload too", async () => {
  const { id, blockId } = await createNote("Line 0")
  const lines = Array.from({ length: 9 }, (_, at) => `Line ${at}`)
  for (const at of lines.keys()) {
    // Space and object are copied from the note's first block. The keys b0 to b8 sort after its
    // a0, so the nine lines follow it in order.
    await changeAsAnotherTab(`INSERT INTO blocks (id, space_id, object_id, sort_key, content)
      SELECT 'line-${at}', space_id, object_id, 'b${at}', '[]' FROM blocks WHERE id = '${blockId}'`)
  }
  const { snapshot: before } = await store.convertSnapshot({ ids: [id] })
  const tasks = lines.map((title, at) => ({
    blockId: `line-${at}`,
    targetId: crypto.randomUUID(),
    title: `${title} of the list`,
  }))
  const after = client.data.convertBlocksToTasks(before, id, tasks, Date.now(), "2026-01-02T10:00")
  await store.convertApply({ before, after })
  await uploaded()
  // Asks the server's own database. Tasks with equal creation times would be sorted by their
  // random ids, so the order of the lines shows only if the server's times follow it.
  const made = server
    .store!.db.prepare(
      "SELECT title FROM objects WHERE title LIKE '% of the list' ORDER BY created_at, id",
    )
    .pluck()
    .all()
  expect(made).toEqual(tasks.map(({ title }) => title))
})

test("lines come back from a note that was written in since, which keeps its own", async () => {
  const { id, blockId } = await createNote("Parent")
  // Inside the SELECT, the bare id is the column of the block and not the note's id, so the child
  // hangs under "Parent".
  await changeAsAnotherTab(`INSERT INTO blocks (id, space_id, object_id, parent_id, sort_key, content)
    SELECT 'child-${id}', space_id, object_id, id, 'a1', '[{"type":"text","text":"Child"}]'
    FROM blocks WHERE id = '${blockId}'`)
  await uploaded()
  const { snapshot: before } = await store.convertSnapshot({ ids: [id] })
  const note = { id: crypto.randomUUID(), title: "Grown up", classId: "RootPage", template: [] }
  const made = client.data.convertBlockToObject(before, id, blockId, note, Date.now())
  const { change } = await store.convertApply({ before, after: made })
  const textsOf = async (objectId: string) => {
    const { rows } = await store.readBlocks({ objectId })
    // Reads only the first inline part, so each row needs at least one. A part without text counts
    // as "a link", and sorting keeps the order of the rows out of the comparison.
    return rows.map(({ content }) => JSON.parse(content)[0].text ?? "a link").sort()
  }
  expect([await textsOf(id), await textsOf(note.id)]).toEqual([["a link"], ["Child"]])
  await changeAsAnotherTab(
    `UPDATE blocks SET content = '[{"type":"text","text":"Changed"}]' WHERE id = 'child-${id}'`,
  )
  // "Child" returns as it was before the conversion. The line changed since stays in the new note,
  // which therefore goes to the trash instead of being deleted.
  const undone = await store.convertApply({ before: change.after, after: change.before })
  expect([await textsOf(id), await textsOf(note.id)]).toEqual([["Child", "Parent"], ["Changed"]])
  expect(undone.snapshot.objects.get(note.id)?.deletedAt).toBeGreaterThan(0)

  // The undo's own change, turned round: the redo starts at its after and leads to its before.
  const { before: after, after: from } = undone.change
  const redone = await store.convertApply({ before: from, after })
  expect([await textsOf(id), await textsOf(note.id)]).toEqual([["a link"], ["Changed"]])
  expect(redone.snapshot.objects.get(note.id)?.deletedAt).toBeUndefined()
})

test.each(["text", "h2"])(
  "a note goes to the trash with the %s that was written into it since, and not for good",
  async kind => {
    const note = await createNote(`Converted before a ${kind}`)
    await uploaded()
    const { snapshot: before } = await store.convertSnapshot({ ids: [note.id] })
    await changeAsAnotherTab(`INSERT INTO blocks (id, space_id, object_id, sort_key, kind, content)
    SELECT 'late-${kind}', space_id, object_id, 'a1', '${kind}', '[{"type":"text","text":"Late"}]'
    FROM blocks WHERE id = '${note.blockId}'`)
    // The delete answers a new map and leaves `before` with the note, so the missing note is what
    // the step changes.
    const after = { trees: new Map(), objects: before.objects.delete(note.id) }
    const { snapshot } = await store.convertApply({ before, after })
    // Deleting the note would take the late line with it, so the row stays and gets a deletion
    // time.
    expect(snapshot.objects.get(note.id)?.deletedAt).toBeGreaterThan(0)
    expect((await store.readBlocks({ objectId: note.id })).rows.map(({ id }) => id)).toEqual([
      note.blockId,
      `late-${kind}`,
    ])
  },
)

test.each(["text", "properties"])(
  "a note that others link to in their %s by now goes to the trash, and its name stays readable",
  async place => {
    const note = await createNote(`Linked in ${place}`)
    const { id, blockId } = await createNote(`Linking in ${place}`)
    await uploaded()
    await store.convertSnapshot({ ids: [id] })
    const { snapshot: before } = await store.convertSnapshot({ ids: [note.id] })
    const link = JSON.stringify([{ type: "wikiLink", attrs: { id: note.id } }])
    // linkedElsewhere searches both places for the id. `before` holds only the linked note, so the
    // linking one counts as elsewhere.
    await changeAsAnotherTab(
      place === "text"
        ? `UPDATE blocks SET content = '${link}' WHERE id = '${blockId}'`
        : `UPDATE objects SET properties = '{"tags":["${note.id}"]}' WHERE id = '${id}'`,
    )
    const after = { trees: new Map(), objects: before.objects.delete(note.id) }
    const { snapshot } = await store.convertApply({ before, after })
    expect(snapshot.objects.get(note.id)?.deletedAt).toBeGreaterThan(0)
  },
)

test("a conversion is refused when a title was taken, and a favourite is not deleted", async () => {
  const note = await createNote("Taken", { aliases: ["Also taken"] })
  await uploaded()
  const { snapshot: before } = await store.convertSnapshot({ ids: [note.id] })
  // Clashes with the alias "Also taken", although the case differs. As `before` doesn't know this
  // object, convertGuard checks its title.
  const added: ObjectRecord = {
    id: "added",
    title: "also taken",
    objectClassId: "RootPage",
    properties: {},
    createdAt: 1,
    lastUpdated: 1,
  }
  const withAdded = { ...before, objects: before.objects.set(added.id, added) }
  const convert = (after: StoreSnapshot) => store.convertApply({ before, after })
  await expect(convert(withAdded)).rejects.toThrow("convert.conflict")

  const favorites = { key: "favorites", scope: "space" } as const
  await store.setSetting({ ...favorites, value: JSON.stringify([note.id]) })
  const without = { trees: new Map(), objects: before.objects.delete(note.id) }
  // convertGuard would refuse a step that still deletes a favourite. This one passes because the
  // deletion has become a move to the trash.
  const { snapshot } = await convert(without)
  expect(snapshot.objects.get(note.id)?.deletedAt).toBeGreaterThan(0)
})
