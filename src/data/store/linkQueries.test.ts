/*
 * Checks the link queries against the local database of a client that is offline, with hand-made
 * rows for objects, blocks and refs. The setup builds one small graph that the tests share, with
 * awkward cases such as a trashed source, a missing parent and two blocks under each other. The
 * tests depend on their order: a later one adds another linking note, which would change the
 * counts and lists expected before it.
 */
import { afterAll, beforeAll, expect, test } from "vitest"
import { groupBy } from "#shared/lib/groupBy.ts"
import { createAccount, openClient, type TestClient } from "../../../harness/testClient.ts"
import { startTestServer, type TestServer } from "../../../harness/testServer.ts"

let server: TestServer
let client: TestClient
let store: TestClient["data"]["dataStore"]

beforeAll(async () => {
  server = await startTestServer()
  client = await openClient(server, await createAccount(server, "Ada"))
  client.goOffline()
  store = client.data.dataStore
  // Objects that the new account already has would otherwise turn up in the results.
  await client.data.syncDatabase.execute("DELETE FROM objects")
  await insert(
    "objects",
    ["id", "class_id", "deleted_at"],
    [
      ["target", "RootPage", null],
      ["tag", "RootTag", null],
      ["live", "RootPage", null],
      ["trashed", "RootPage", "2024-01-01T00:00:00.000Z"],
    ],
  )
  // "deep" has two blocks above it, the chain of "orphan" breaks off at a parent that doesn't
  // exist, and the two rings are each other's parent.
  await insert(
    "blocks",
    ["id", "object_id", "parent_id", "sort_key"],
    [
      ["grandparent", "live", null, "a0"],
      ["parent", "live", "grandparent", "a0"],
      ["deep", "live", "parent", "a0"],
      ["orphan parent", "live", "missing", "a0"],
      ["orphan", "live", "orphan parent", "a0"],
      ["ring 1", "live", "ring 2", "a0"],
      ["ring 2", "live", "ring 1", "a0"],
      ["shown", "target", null, "a0"],
    ],
  )
  // For a link to an object, the target is its own owner. For a link to a block, the owner has to
  // be given, as the object that holds the block.
  const ref = (source: string, block: string, type: string, target: string, owner = target) => [
    `${block} ${target}`,
    source,
    block,
    type,
    target,
    owner,
    "notes",
  ]
  await insert(
    "refs",
    ["id", "object_id", "block_id", "target_type", "target_id", "target_object_id", "part"],
    [
      ref("live", "deep", "object", "target"),
      ref("live", "orphan", "object", "target"),
      ref("live", "ring 1", "object", "target"),
      ref("live", "deep", "object", "tag"),
      ref("live", "parent", "object", "tag"),
      ref("live", "deep", "block", "shown", "target"),
      ref("trashed", "gone", "object", "target"),
      ref("trashed", "gone", "object", "tag"),
      ref("trashed", "gone", "block", "shown", "target"),
      ref("target", "shown", "object", "target"),
    ],
  )
})

afterAll(async () => {
  await client.close()
  await server.close()
})

/**
 * Values are bound by position, so each row has to follow the order of `columns`.
 */
const insert = (table: string, columns: string[], rows: (string | null)[][]) =>
  client.data.syncDatabase.executeBatch(
    `INSERT INTO ${table} (${columns.join(", ")}) VALUES (${columns.map(() => "?").join(", ")})`,
    rows,
  )

test("links from the trash count only in the graph", async () => {
  // The trashed source is dropped by the join with live objects, and the link of "target" to
  // itself because sources within the given set don't count.
  expect(await store.incomingLinkSources({ ids: ["target"] })).toEqual({ ids: ["live"] })
  expect(await store.linkingObjects({ targets: ["target", "tag"] })).toEqual({
    pairs: [
      { target_id: "tag", object_id: "live" },
      { target_id: "target", object_id: "live" },
    ],
  })
  expect(await store.blockRefCounts({ objectId: "target" })).toEqual({
    counts: [{ target_id: "shown", n: 1 }],
  })
  // The tag is used in two blocks of the live note, "deep" and "parent"; the use in the trash
  // isn't counted.
  expect(await store.tagRefs()).toEqual({ rows: [{ target_id: "tag", object_id: "live", n: 2 }] })
  const { connections } = await store.graphConnections()
  // Ten refs give seven connections, because equal source, target and kind count once: the three
  // object links from "live" to "target" become one, and so do its two links to the tag.
  expect(connections).toHaveLength(7)
  expect(connections).toContainEqual({ source: "trashed", target: "target", kind: "block" })
  // A second read yields the same text, so the list parsed before is handed out again. Views rely
  // on this identity to see that no link has changed.
  expect((await store.graphConnections()).connections).toBe(connections)
})

// A hit is the linking block, and its chain runs upwards from there. "missing" has no row and
// falls out of the join, while the path stops "ring 1" after "ring 2". Unlike the query for link
// sources, this one keeps the link of "target" to itself.
test("backlinks come with the blocks above them, as far as those are here", async () => {
  const { rows } = await store.backlinks({ objectId: "target" })
  const chains = groupBy(rows, ({ hit }) => hit)
  expect(
    Object.fromEntries([...chains].map(([hit, chain]) => [hit, chain.map(({ id }) => id)])),
  ).toEqual({
    deep: ["deep", "parent", "grandparent"],
    orphan: ["orphan", "orphan parent"],
    "ring 1": ["ring 1", "ring 2"],
    shown: ["shown"],
  })
  expect(rows.filter(({ hit }) => hit === "deep").map(({ depth }) => depth)).toEqual([0, 1, 2])
  const ofBlock = await store.blockBacklinks({ blockId: "shown" })
  expect(ofBlock.rows.map(({ id }) => id)).toEqual(["deep", "parent", "grandparent"])
})

test("which notes link is known while their texts are still on their way", async () => {
  // This note has a ref but no blocks, like one whose text hasn't arrived yet.
  await insert("objects", ["id", "class_id"], [["far", "RootPage"]])
  await insert(
    "refs",
    ["id", "object_id", "block_id", "target_type", "target_id"],
    [["far", "far", "somewhere", "object", "target"]],
  )
  const order: string[] = []
  const question = { objectId: "target" }
  // The slower question is asked first, so the order shows that `atOnce` really skips the wait for
  // texts and doesn't just win by its place.
  await Promise.all([
    store.backlinks(question).then(() => order.push("with texts")),
    store.backlinks({ ...question, atOnce: true }).then(({ absent }) => {
      order.push("at once")
      expect(absent).toEqual([{ id: "far", n: 1 }])
    }),
  ])
  expect(order).toEqual(["at once", "with texts"])
})

test("blocks that are shown by reference reach the outline store", async () => {
  await client.data.loadRefBlocks(["shown", "nowhere"])
  const { refBlocks } = client.data.outlineStore.getState()
  expect(refBlocks.get("shown")).toMatchObject({ objectId: "target", content: [] })
  // An id without a block is stored as null, which differs from the undefined of an id that was
  // never loaded.
  expect(refBlocks.get("nowhere")).toBe(null)
})

test("views share one read of the graph until the data change", async () => {
  const { loadGraphConnections } = client.data
  const first = loadGraphConnections(1)
  expect(loadGraphConnections(1)).toBe(first)
  // The cache holds one version only, so asking for another replaces the promise.
  expect(loadGraphConnections(2)).not.toBe(first)
})
