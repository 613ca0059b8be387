/*
 * Checks how a device gets, keeps and drops the blocks of notes, with two clients of one account
 * on a test server that is started anew for each test. The writer uploads the notes, then the
 * reader follows their bodies, waits for them and evicts them. Whether text is there is read from
 * the rows in the reader's own database, besides what the calls return. Limits and recent releases
 * carry over from call to call within a page, so the order of steps in a test matters.
 */
import { afterEach, beforeEach, expect, test } from "vitest"
import { pause } from "#shared/lib/pause.ts"
import { createAccount, openClient, type TestClient } from "../../../harness/testClient.ts"
import { startTestServer, type TestServer } from "../../../harness/testServer.ts"
import { waitUntil } from "../../../harness/waitUntil.ts"

let server: TestServer
let writer: TestClient
let reader: TestClient

const notes = (count: number) => Array.from({ length: count }, (_, i) => `note ${i}`)

/** Two devices, one of which has written 20 notes of one block each. */
beforeEach(async () => {
  server = await startTestServer()
  const account = await createAccount(server, "Ada")
  writer = await openClient(server, account)
  reader = await openClient(server, account)
  const { syncDatabase, currentSpaceId, pendingChangeCount } = writer.data
  await syncDatabase.writeTransaction(async tx => {
    for (const id of notes(20)) {
      await tx.execute(
        `INSERT INTO objects (id, space_id, title, class_id, properties, version)
        VALUES (?, ?, ?, 'RootNote', '{}', 0)`,
        [id, currentSpaceId(), id],
      )
      await tx.execute(
        `INSERT INTO blocks (id, space_id, object_id, part, sort_key, content, version)
        VALUES (?, ?, ?, 'notes', 'a0', '[]', 0)`,
        [`block of ${id}`, currentSpaceId(), id],
      )
    }
  })
  // The reader can only get what the server has, so no test may begin while the writer still has
  // changes to upload.
  await waitUntil(async () => (await pendingChangeCount()) === 0, "an empty upload queue")
})

afterEach(async () => {
  await Promise.all([writer, reader].map(client => client.close()))
  await server.close()
})

/**
 * Reads `reader` at each call, so it also counts correctly after a test has put a reopened client
 * there.
 */
const blockCount = async (objectId: string) => {
  const sql = "SELECT 1 FROM blocks WHERE object_id = ?"
  return (await reader.data.syncDatabase.getAll(sql, [objectId])).length
}

/** Follows other notes, so that there is no room for further ones. */
const useOthers = async (from: number, to: number) => {
  // Nobody has written notes with these ids. Their bodies complete without any blocks, but take up
  // room like others.
  const others = Array.from({ length: to - from }, (_, i) => `other ${from + i}`)
  expect(await reader.data.waitForBodies(others)).toBe(true)
}

/** Evicted notes are deleted from the device at the next change of the subscriptions. */
const evict = async (gone: string) => {
  // Evicts at once instead of after the delay of `scheduleEviction`. The subscription to "next"
  // must follow, as it is the change that makes the rows leave.
  reader.data.evictBodies()
  reader.data.subscribeBody("next")
  await waitUntil(async () => (await blockCount(gone)) === 0, "the eviction")
}

test("a body comes when it is followed, is evicted and comes back whole", async () => {
  const { subscribeBody, waitForBody, setPane } = reader.data
  expect(await blockCount("note 0")).toBe(0)
  expect(await waitForBody("note 0")).toBe(true)
  expect(await blockCount("note 0")).toBe(1)
  expect(await waitForBody("note 1")).toBe(true)
  setPane("main", { objectId: "note 1", scope: null })

  await useOthers(0, 498)
  // The page now follows 500 bodies: two notes and 498 others. That is enough to refuse a body
  // that is only read ahead, while an ordinary one still finds room.
  expect(subscribeBody("one more", { extra: true })).toBeNull()
  expect(subscribeBody("one more")).not.toBeNull()
  await evict("note 0")
  expect(await blockCount("note 1")).toBe(1)
  // The eviction has just recorded note 0 as released, which by itself rules out following it as
  // an extra.
  expect(subscribeBody("note 0", { extra: true })).toBeNull()
  expect(await waitForBody("note 0")).toBe(true)
  expect(await blockCount("note 0")).toBe(1)
})

test("a note that one opens gets its text, whatever the limits for others", async () => {
  const { subscribeBody, waitForBody, evictBodies } = reader.data
  const follow = (count: number) => {
    for (let i = 0; i < count; i++) subscribeBody(`other ${i}`)
  }
  follow(600)
  expect(subscribeBody("note 0")).toBeNull()
  expect(await waitForBody("note 0", { opened: true })).toBe(true)
  // Whoever follows many again that had just been evicted may follow no further ones for a while.
  evictBodies()
  follow(61)
  expect(subscribeBody("note 1")).toBeNull()
  expect(await waitForBody("note 1", { opened: true })).toBe(true)
})

test("a page carries on with the bodies of the one before and lets those go first", async () => {
  expect(await reader.data.waitForBodies(notes(2))).toBe(true)
  reader.kill()
  reader = await reader.reopen()
  reader.goOffline()
  // Without a connection the text can only be what the earlier page left on the device. This use
  // also takes note 1 out of the carried bodies, while note 0 remains one.
  expect(await reader.data.waitForBody("note 1")).toBe(true)
  expect(await blockCount("note 0")).toBe(1)
  await reader.goOnline()
  await useOthers(0, 450)
  await evict("note 0")
  // This page has used note 1, but before all 450 others, and the test shows it in no pane.
  expect(await blockCount("note 1")).toBe(0)
})

test("whoever waits for a body finds it complete, however often it was let go", async () => {
  const { followBody, unfollowBodies, bodyCompletes, syncDatabase } = reader.data
  let writing = true
  const write = async () => {
    // Steady changes from the other device keep sync busy while the reader follows and lets go.
    for (let i = 0; writing; i++) {
      await writer.data.syncDatabase.execute("UPDATE objects SET title = ? WHERE id = 'note 0'", [
        `Title ${i}`,
      ])
      await pause(5)
    }
  }
  const written = write()
  for (let round = 0; round < 25; round++) {
    // Steps of 7 reach all 20 notes before one repeats: 0, 7, 14, 1, 8 and so on. Rounds 20 to 24
    // take the first five again.
    const id = `note ${(round * 7) % 20}`
    const handle = followBody(id, { ttl: 1000 })
    expect(await bodyCompletes(id, handle, AbortSignal.timeout(30_000))).toBe(true)
    expect(await blockCount(id)).toBe(1)
    ;(await handle).unsubscribe()
    await unfollowBodies([id])
    // No pause in rounds 0, 4, 8 and so on, otherwise 10 ms, so that the next follow meets the
    // release at different moments.
    await pause(round % 4 && 10)
  }
  // Has to come before the wait, since the writing loop ends only when it sees this.
  writing = false
  await written
  const unending = "SELECT count(*) AS n FROM ps_stream_subscriptions WHERE ttl IS NULL"
  expect((await syncDatabase.get<{ n: number }>(unending)).n).toBeLessThan(5)
})

test("without a connection nobody waits long", async () => {
  reader.goOffline()
  // Half as long as with a connection. On a busy machine both timers are late.
  const long = pause(12_500).then(() => "long")
  // If the timer wins, the result is "long" and not false, so a slow answer fails too.
  expect(await Promise.race([reader.data.waitForBody("note 0"), long])).toBe(false)
  reader.data.watchOffline()
  const { offlineStore, isUncachedWhileOffline } = reader.data
  await waitUntil(() => offlineStore.getState().cached, "the list of bodies")
  expect(isUncachedWhileOffline(offlineStore.getState(), "note 0")).toBe(true)
  await reader.goOnline()
  expect(await reader.data.waitForBody("note 0")).toBe(true)
  expect(isUncachedWhileOffline(offlineStore.getState(), "note 0")).toBe(false)
})
