/*
 * Runs the store's operations against a real client and test server, and checks the rows, answers
 * and upload operations that they leave behind. The suite shares one server, one account and one
 * client, which goes offline before the first test, so operations pile up in `ps_crud` where the
 * tests can read them. Before each test the objects, blocks and classes are deleted and object `o`
 * is created again with blocks `a` and `b`. The tests build on these rows, and many clear the
 * queue halfway so that the next check sees just the writes after it.
 */
import { afterAll, beforeAll, beforeEach, expect, test } from "vitest"
import type { BlockRow, ObjectRow } from "#exchange/rowMappers.ts"
import { taskRelatedProperty } from "#model/objects/builtinProperties.ts"
import { createAccount, openClient, type TestClient } from "../../../harness/testClient.ts"
import { startTestServer, type TestServer } from "../../../harness/testServer.ts"

let server: TestServer
let client: TestClient
let store: TestClient["data"]["dataStore"]

beforeAll(async () => {
  server = await startTestServer()
  client = await openClient(server, await createAccount(server, "Ada"))
  // The tests look at the upload queue, so nothing may be uploaded.
  client.goOffline()
  store = client.data.dataStore
})

afterAll(async () => {
  await client.close()
  await server.close()
})

const execute = (sql: string) => store.executeSql({ sql })

/**
 * Both tables go together, because a row of `local_quiet_tx` marks queued operations by their
 * `tx_id`; a mark left behind would belong to operations that are gone.
 */
const clearQueue = async () => {
  for (const table of ["ps_crud", "local_quiet_tx"]) await execute(`DELETE FROM ${table}`)
}

/**
 * The queued operations in the order of their writing, each parsed from JSON into its `op`,
 * `type`, `id` and `data`.
 */
const queued = async () => {
  const { rows } = await store.queryRows<{ data: string }>({
    sql: "SELECT data FROM ps_crud ORDER BY id",
  })
  return rows.map(({ data }) => JSON.parse(data))
}

/**
 * A moment in the past, so that a time which the store takes from the clock is greater than this
 * one.
 */
const time = Date.UTC(2024, 0, 1)

const objectRow = (id: string, fields: Partial<ObjectRow> = {}): ObjectRow => ({
  id,
  title: `Title of ${id}`,
  object_class_id: "RootNote",
  properties: "{}",
  created_at: time,
  last_updated: time,
  deleted_at: null,
  ...fields,
})

/**
 * The JSON text of a single text segment, with `type` before `text`; the test of moves stores the
 * same content with the keys the other way round.
 */
const text = (value: string) => JSON.stringify([{ type: "text", text: value }])

/**
 * Siblings need different sort keys: a second block beside the default `a0` has to be given its
 * own, as `b` gets `a1`.
 */
const blockRow = (id: string, fields: Partial<BlockRow> = {}): BlockRow => ({
  id,
  object_id: "o",
  part: "notes",
  parent_id: null,
  sort_key: "a0",
  content: text(id),
  kind: "text",
  props: null,
  collapsed: 0,
  created_at: time,
  last_updated: time,
  ...fields,
})

const readObject = async (id: string) =>
  (await store.listObjects()).objects.find(object => object.id === id)

beforeEach(async () => {
  for (const table of ["objects", "blocks", "object_classes"]) await execute(`DELETE FROM ${table}`)
  await store.createObject({
    object: objectRow("o"),
    blocks: [blockRow("a"), blockRow("b", { sort_key: "a1" })],
  })
  // Creating `o` queues operations as well, which would otherwise be counted in each test.
  await clearQueue()
})

test("a move uploads where the block stands, and nothing of what it says", async () => {
  // The server may write the same content as another JSON text than this device.
  await execute(`UPDATE blocks SET content = '[{"text": "b", "type": "text"}]', kind = NULL`)
  await clearQueue()
  // Compared with its stored row, `b` has a new parent but the same sort key. Its content differs
  // just in key order and its `kind` is NULL instead of "text", and neither may count as a change.
  const moved = blockRow("b", { parent_id: "a", sort_key: "a1" })
  await store.apply({ objectId: "o", upserts: [blockRow("a"), moved], deletes: [] })
  const operations = await queued()
  // The UPDATE has no WHERE, so `a` also says "b" by now. Writing it with its own text is a real
  // change, which makes the second operation.
  expect(operations).toHaveLength(2)
  expect(operations.find(({ id }) => id === "b")).toMatchObject({ op: "PATCH" })
  const { data } = operations.find(({ id }) => id === "b")!
  expect(Object.keys(data).sort()).toEqual(["__before", "base_version", "parent_id"])
  expect(Object.keys(data.__before)).not.toContain("content")
})

test("a block that was deleted while it was folded comes back as it is written", async () => {
  const { flushCollapseQueue } = client.data
  const folded = blockRow("a", { collapsed: 1 })
  await store.apply({ objectId: "o", upserts: [folded], deletes: [] })
  await flushCollapseQueue()
  // The order matters: the second round deletes a block that is folded and brings it back open, so
  // a fold remembered from before the deletion would show up as 1 instead of 0.
  for (const collapsed of [1, 0] as const) {
    await store.apply({ objectId: "o", upserts: [], deletes: ["a"] })
    await store.apply({ objectId: "o", upserts: [{ ...folded, collapsed }], deletes: [] })
    await flushCollapseQueue()
    const { rows } = await store.queryRows({ sql: "SELECT collapsed FROM blocks WHERE id = 'a'" })
    expect(rows).toEqual([{ collapsed }])
  }
})

test("writing equal data uploads nothing", async () => {
  const properties = '{"tags":["t"],"iteration":[]}'
  await store.updateObject({ object: objectRow("o", { properties }) })
  await clearQueue()
  // The same properties with their keys in another order, and another `last_updated`: neither is a
  // reason to write, and the stored text keeps its first key order.
  await store.updateObject({
    object: objectRow("o", { properties: '{"iteration":[],"tags":["t"]}', last_updated: 1 }),
  })
  await store.apply({ objectId: "o", upserts: [blockRow("a")], deletes: [] })
  expect(await queued()).toEqual([])
  expect(await readObject("o")).toMatchObject({ properties })
})

test("an object keeps its first time in the trash, and comes back from it", async () => {
  await store.updateObject({ object: objectRow("o", { deleted_at: time }) })
  // Deleting again a millisecond later must not move the time at which the object went into the
  // trash.
  await store.updateObject({ object: objectRow("o", { deleted_at: time + 1 }) })
  expect(await readObject("o")).toMatchObject({ deleted_at: time })
  await clearQueue()
  await store.updateObject({ object: objectRow("o") })
  expect(await queued()).toMatchObject([
    { op: "PATCH", type: "objects", data: { deleted_at: null } },
  ])
  expect((await readObject("o"))?.deleted_at).toBe(null)
})

test("creating an object that exists leaves it and its blocks alone", async () => {
  const object = objectRow("o", { title: "Other" })
  expect(await store.createObject({ object, blocks: [blockRow("c")] })).toEqual({ existed: true })
  // An empty queue shows that neither the title "Other" nor block `c` was written.
  expect(await queued()).toEqual([])
})

test("objects of one moment are written together, but for those that can't be", async () => {
  const create = (ids: readonly string[], fields: Partial<ObjectRow> = {}) =>
    Promise.allSettled(ids.map(id => store.createObject({ object: objectRow(id, fields) })))
  const count = "SELECT count(*) AS ops, count(DISTINCT tx_id) AS uploads FROM ps_crud"
  // Three requests are made at once, the third for an id that the first already creates. It finds
  // `p` there, so two operations remain, and both share one `tx_id`.
  const [first, , again] = await create(["p", "q", "p"])
  expect([first, again]).toMatchObject([{ value: {} }, { value: { existed: true } }])
  expect((await store.queryRows({ sql: count })).rows).toEqual([{ ops: 2, uploads: 1 }])

  // NaN can't be stored as a time, so `r` fails. It is asked for in the same moment as `s`, which
  // must be saved all the same. `create` reports failures as results, so `Promise.all` doesn't
  // reject here.
  const [bad, good] = await Promise.all([create(["r"], { created_at: Number.NaN }), create(["s"])])
  expect([bad, good]).toMatchObject([[{ status: "rejected" }], [{ status: "fulfilled" }]])
  expect([await readObject("r"), await readObject("s")]).toMatchObject([undefined, { id: "s" }])
})

test("a first body is written once, and not as an edit of the user", async () => {
  const seed = { objectId: "o", blocks: [blockRow("c")] }
  // `o` still has `a` and `b`, so the seed is refused; once both are deleted it is accepted.
  expect(await store.seedBody(seed)).toEqual({ written: false })
  await store.apply({ objectId: "o", upserts: [], deletes: ["a", "b"] })
  await clearQueue()
  expect(await store.seedBody(seed)).toEqual({ written: true })
  // The join counts operations whose transaction is marked as quiet, so 1 means that block `c` is
  // queued and carries the mark.
  const marked = "SELECT count(*) AS n FROM ps_crud JOIN local_quiet_tx USING (tx_id)"
  expect((await store.queryRows({ sql: marked })).rows).toEqual([{ n: 1 }])
})

test("deletes blocks only where they still are", async () => {
  // Writing `a` with another `object_id` moves it to `p`. The deletion that `o` then asks for
  // removes `b`, but must leave `a` in its new place.
  await store.apply({ objectId: "p", upserts: [blockRow("a", { object_id: "p" })], deletes: [] })
  await store.apply({ objectId: "o", upserts: [], deletes: ["a", "b"] })
  const { rows } = await store.getBlocks({ ids: ["a", "b"] })
  expect(rows).toMatchObject([{ id: "a", object_id: "p" }])
})

test("an edit counts as one of its object, a quiet write does not", async () => {
  const write = { objectId: "o", upserts: [blockRow("a", { content: text("new") })], deletes: [] }
  expect(await store.apply({ ...write, quiet: true })).toEqual({ written: 1 })
  expect(await readObject("o")).toMatchObject({ last_updated: time })
  // The quiet write has already stored this content, yet the same write without `quiet` still
  // moves the object's time to the present.
  await store.apply(write)
  expect((await readObject("o"))!.last_updated).toBeGreaterThan(time)
})

test("finds the page of a day by its date or by its title", async () => {
  const dated = { object_class_id: "RootDailyNote", properties: '{"date":"2024-05-01"}' }
  const title = " 2024-05-01 "
  await store.createObject({ object: objectRow("day", dated) })
  // This one matches by its title, despite the spaces around it, and comes first in the answer
  // although it was created after `day`. The tag has the same title but another class, and the
  // last object is in the trash, so both are left out.
  await store.createObject({ object: objectRow("page", { title, created_at: time - 1 }) })
  await store.createObject({ object: objectRow("tag", { title, object_class_id: "RootTag" }) })
  await store.createObject({ object: objectRow("trash", { ...dated, deleted_at: time }) })
  const { objects } = await store.findDated({
    classId: "RootDailyNote",
    key: "date",
    value: "2024-05-01",
  })
  expect(objects.map(({ id }) => id)).toEqual(["page", "day"])
})

test("a day is read with all tasks and the notes that they belong to", async () => {
  const properties = JSON.stringify({ [taskRelatedProperty.id]: ["project"] })
  await store.createObject({ object: objectRow("project") })
  await store.createObject({
    object: objectRow("task", { object_class_id: "RootTask", properties }),
  })
  await store.createObject({ object: objectRow("idle", { object_class_id: "RootTask" }) })
  // `idle` has no properties and is still read, since it is a task; `project` comes along because
  // `task` names it. `o` is no task, belongs to none and was last changed before `since`, so it is
  // missing.
  const { objects } = await store.objectsOfDay({ day: "2024-05-01", since: Date.now() })
  expect(objects.map(({ id }) => id).sort()).toEqual(["idle", "project", "task"])
})

test("what uses a class keeps it from being deleted", async () => {
  const classRow = { id: "mine", definition: '{"name":"Mine"}' }
  const template = { object_class_id: "RootBlocksTemplate", properties: '{"templateFor":"mine"}' }
  const properties = '{"size":3,"kept":1}'
  await store.saveClass({ row: classRow })
  await store.createObject({ object: objectRow("t", template) })
  // The member is in the trash, but it still counts: its values are changed with the class, and it
  // keeps the class from being deleted.
  const member = objectRow("m", { object_class_id: "mine", properties, deleted_at: time })
  await store.createObject({ object: member })
  const cleanup = { type: "removeProperty", propertyId: "size" } as const
  const definition = '{"name":"Changed"}'
  // The cleanup takes `size` out of the member and leaves `kept`; the answer holds the changed
  // rows, so `t`, which is of another class, isn't among them.
  expect(await store.saveClass({ row: { ...classRow, definition }, cleanup })).toEqual({
    objects: [{ ...member, properties: '{"kept":1}' }],
  })
  expect(await store.listClasses()).toEqual({ rows: [{ id: "mine", definition }] })

  await expect(store.deleteClass({ id: "mine" })).rejects.toThrow("errors.classInUse")
  // Members are checked before databases, so `m` has to be gone for the second error to appear.
  await store.deleteObjectForever({ id: "m" })
  const database = {
    object_class_id: "RootQuery",
    properties: '{"database":{"classIds":["mine"]}}',
  }
  await store.createObject({ object: objectRow("d", database) })
  await expect(store.deleteClass({ id: "mine" })).rejects.toThrow("errors.classUsedByDatabase")
  await store.deleteObjectForever({ id: "d" })
  // A template doesn't hold up the deletion; it is deleted along with its class.
  expect(await store.deleteClass({ id: "mine" })).toEqual({ templates: ["t"] })
  expect(await readObject("t")).toBe(undefined)
  expect(await store.listClasses()).toEqual({ rows: [] })
})

test("operations run in order, and a failed one doesn't hold up the next", async () => {
  // None of the three is awaited before the next is requested, so their order comes from the queue
  // alone. The read sees "New" although it was asked for before the write had finished.
  const broken = store.executeSql({ sql: "UPDATE nothing SET x = 1" })
  const written = store.updateObject({ object: objectRow("o", { title: "New" }) })
  const read = readObject("o")
  await expect(broken).rejects.toThrow()
  await written
  expect(await read).toMatchObject({ title: "New" })
})

test("edits are saved while a note waits for its body", async () => {
  // Set when the answer arrives, so the test can tell that loading is still going on without
  // waiting for it.
  let isLoaded = false
  const loading = store.loadBlocks({ objectId: "elsewhere" }).then(answer => {
    isLoaded = true
    return answer
  })
  await store.apply({ objectId: "o", upserts: [blockRow("c")], deletes: [] })
  expect(isLoaded).toBe(false)
  // The device has no body for this object and can't fetch one while offline, so the answer says
  // that it is unknown instead of passing for an empty note.
  expect(await loading).toEqual({ rows: [], bodyUnknown: true })
  expect(await store.waitBody({ objectId: "o" })).toEqual({ bodyUnknown: false, cached: true })
})
