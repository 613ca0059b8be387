/*
 * Opens two clients of one account on a test server and checks that folding travels between them
 * as a user setting. Both subscribe to the body of the home object first, as there is no block to
 * fold until it has synced. The tests share the clients and run in order.
 */
import { afterAll, beforeAll, expect, test } from "vitest"
import { collapseRowIdFor } from "#exchange/deterministicIds.ts"
import { createAccount, openClient, type TestClient } from "../../../harness/testClient.ts"
import { startTestServer, type TestServer } from "../../../harness/testServer.ts"

let server: TestServer
let a: TestClient
let b: TestClient

beforeAll(async () => {
  server = await startTestServer()
  const account = await createAccount(server, "Ada")
  ;[a, b] = await Promise.all([openClient(server, account), openClient(server, account)])
  for (const { data } of [a, b]) {
    const body = data.syncDatabase.syncStream("object_body", { object_id: data.homeObjectId() })
    await (await body.subscribe()).waitForFirstSync()
    data.startCollapseSync()
  }
})
afterAll(async () => {
  await Promise.all([a.close(), b.close()])
  await server.close()
})

/**
 * The update has no WHERE and folds whatever blocks the client has. That exactly one setting is
 * expected below relies on there being one block.
 */
const fold = (client: TestClient, ...states: number[]) =>
  client.data.syncDatabase.writeTransaction(async tx => {
    // All states go into one transaction, so the running sync can't flush the queue between them.
    for (const collapsed of states) await tx.execute("UPDATE blocks SET collapsed = ?", [collapsed])
  })

const isFolded = ({ data }: TestClient) =>
  data.syncDatabase.get<{ id: string; collapsed: number }>("SELECT id, collapsed FROM blocks")

const settings = ({ data }: TestClient) =>
  data.syncDatabase.getAll("SELECT id, value FROM user_settings WHERE key = 'collapsed'")

test("a block folded on one device is folded on the other, as one setting", async () => {
  await fold(a, 1)
  await expect.poll(() => isFolded(b)).toMatchObject({ collapsed: 1 })
  const { id } = await isFolded(a)
  const row = { id: collapseRowIdFor(a.data.currentUserId(), id), value: "true" }
  expect(await settings(b)).toEqual([row])

  await fold(b, 0)
  await expect.poll(() => isFolded(a)).toMatchObject({ collapsed: 0 })
  expect(await settings(a)).toEqual([])
})

test("only the last state of a block counts", async () => {
  await fold(a, 1, 0)
  await a.data.flushCollapseQueue()
  // Of 1 and 0 only the 0 counts. It deletes a setting that isn't there, which leaves nothing to
  // upload.
  expect(await a.data.pendingChangeCount()).toBe(0)
  expect(await settings(a)).toEqual([])
})
