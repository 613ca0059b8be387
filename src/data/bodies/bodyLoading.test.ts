/*
 * Opens notes on test devices whose network can be cut, stalled or restored, and checks what a
 * page shows while the body of a note is missing, late or changed on both sides. Most tests start
 * from a pair in which the second device knows the note by its title alone. Uploads pass through a
 * shared list of gates, so a test can hold one back and look at the state in between. What the
 * page shows is read from its state, and what the device has kept from `readBlocks`.
 */
import { expect, test } from "vitest"
import { pause } from "#shared/lib/pause.ts"
import {
  createNote,
  line,
  linesOf,
  openOn,
  settle,
  shows,
  stateOf,
  topBlocks,
  write,
} from "../../../harness/openNotes.ts"
import type { TestClient } from "../../../harness/testClient.ts"
import { testDevices } from "../../../harness/testDevices.ts"
import { waitUntil } from "../../../harness/waitUntil.ts"

/** Each holds up one upload until it resolves. */
const uploadGates: Promise<void>[] = []

const { openDevice, openDevices, reopen } = testDevices({
  intercept: async ({ url }, next) => {
    // Takes the oldest gate, if there is one. With an empty list this awaits `undefined`, and the
    // upload goes on at once.
    if (url === "/api/sync/upload") await uploadGates.shift()
    return next()
  },
})

/** Holds up the next upload until the returned function is called. */
const holdUpload = (): (() => void) => {
  let free = () => {}
  // The promise runs its function immediately, so `free` is already the real resolver when it is
  // returned.
  uploadGates.push(new Promise(resolve => (free = resolve)))
  return free
}

/** Two devices. The second one has only the title of the note. */
const openPair = async () => {
  const [a, b] = await openDevices()
  const note = await createNote(a, "Plan", line("one"), line("two"))
  a.data.startRemoteRefresh()
  b.data.startRemoteRefresh()
  await settle(a)
  // Waits for the title only. Opening the note here would fetch its body and spoil the tests that
  // need it missing.
  await waitUntil(() => stateOf(b).objects.has(note), "the note's title")
  return { a, b, note }
}

const isTold = ({ data }: TestClient, note: string): boolean =>
  data.missingMarks.getState().ids.has(note)

test("a note that was open before is there at once, without a read", async () => {
  const client = await openDevice()
  const { data } = client
  const note = await createNote(client, "Plan", line("one"))
  await data.openNote(note)
  await data.openNote(data.homeObjectId())
  // From here on any read of blocks fails, so the note can only come from what the page still
  // holds.
  data.dataStore.readBlocks = () => {
    throw new Error("read")
  }
  const opening = data.openNote(note)
  await opening
  expect(stateOf(client).objectId).toBe(note)
})

test("a prepared note takes the place of the one before without a further wait", async () => {
  const { b, note } = await openPair()
  const { data } = b
  await data.openNote(data.homeObjectId())
  // This wait never ends, so neither preparing nor showing the note may depend on it.
  data.dataStore.waitBody = () => new Promise(() => {})
  const show = await data.prepareNote(note)
  expect(stateOf(b).objectId).toBe(data.homeObjectId())
  // Not awaited on purpose: the next line demands that the note has changed before `show` first
  // gives way.
  void show()
  expect(stateOf(b).objectId).toBe(note)
})

test("a body that isn't here yet shows an empty line, and then itself", async () => {
  const { b, note } = await openPair()
  const { data } = b
  b.goOffline()
  const opening = data.openNote(note)
  await waitUntil(() => data.loadingMarks.getState().ids.has(note), "the loading text")
  expect(stateOf(b).objectId).toBe(note)
  await opening
  expect(data.loadingMarks.getState().ids.size).toBe(0)
  expect(linesOf(b, note)).toEqual([""])
  expect(isTold(b, note)).toBe(true)
  expect(data.rereadMarks.getState().ids.has(note)).toBe(true)

  // Puts the caret into the line that stands in for the text. The blocks are looked up again after
  // the text has come, since the caret must then be in whichever line is first.
  data.setEditing({ id: topBlocks(b, note)[0]!, caret: "end" })
  await b.goOnline()
  await shows(b, note, "one", "two")
  expect(stateOf(b).editing?.id).toBe(topBlocks(b, note)[0])
  await waitUntil(() => !data.rereadMarks.getState().ids.has(note), "the mark to go")
  expect(isTold(b, note)).toBe(false)
})

test("on a silent line an empty line soon stands in for the text, and the page says so until it comes", async () => {
  const { b, note } = await openPair()
  b.network.stall()
  const opening = b.data.openNote(note)
  // After a second of silence the page must not yet call the text missing; that comes once the
  // opening has given up waiting.
  await pause(1000)
  expect(isTold(b, note)).toBe(false)
  await opening
  expect(linesOf(b, note)).toEqual([""])
  expect(isTold(b, note)).toBe(true)
  b.network.restore()
  await shows(b, note, "one", "two")
  await waitUntil(() => !isTold(b, note), "the notice to go")
})

test("of an own note without text nothing is said to be missing, also after a reload", async () => {
  const client = await openDevice()
  client.network.cut()
  const note = await createNote(client, "Plan")
  // Keeps the server from getting the new note, so it can't confirm that the note is empty. The
  // device has to know that from having made it.
  const free = holdUpload()
  const next = await reopen(client)
  next.network.stall()
  const told: string[] = []
  // Collects every mark on the way, as one that appeared and went again during the opening would
  // not show in the final state.
  next.data.missingMarks.subscribe(() => {
    told.push(...next.data.missingMarks.getState().ids)
  })
  await next.data.openNote(note)
  expect(linesOf(next, note)).toEqual([""])
  expect(told).toEqual([])
  free()
  next.network.restore()
})

test("a text comes before the uploads of this device, and later changes of it come after", async () => {
  const { a, b, note } = await openPair()
  await openOn([a], note)
  const free = holdUpload()
  await createNote(b, "Pending")
  // An empty list means that the upload has taken its gate and is now being held. Without this
  // wait the note might be opened before any upload was under way.
  await waitUntil(() => uploadGates.length === 0, "the upload")
  await b.data.openNote(note)
  expect(linesOf(b, note)).toEqual(["one", "two"])
  free()
  await settle(b)

  const freeEdit = holdUpload()
  write(b, note, topBlocks(b, note)[0]!, "one by B")
  await b.data.flushSaves()
  await waitUntil(() => uploadGates.length === 0, "the upload")
  write(a, note, topBlocks(a, note)[0]!, "one by A")
  write(a, note, topBlocks(a, note)[1]!, "two by A")
  await settle(a)
  // Gives A's changes time to reach B. The check after it would prove little if they were still on
  // their way.
  await pause(500)
  const { rows } = await b.data.dataStore.readBlocks({ objectId: note })
  expect(JSON.stringify(rows)).toContain("one by B")
  freeEdit()
  // Only the second line is waited for, because both devices wrote the first one and this test
  // leaves open whose text stays.
  await waitUntil(() => linesOf(b, note)[1] === "two by A", "A's line")
})

test("what was written in place of a missing body stays, behind it", async () => {
  const { a, b, note } = await openPair()
  b.goOffline()
  await b.data.openNote(note)
  const [first] = topBlocks(b, note)
  b.data.dispatch({ type: "insertAfter", afterId: first!, blocks: [line("typed")] }, undefined, {
    objectId: note,
  })
  await b.data.flushSaves()
  // Two rows, because the empty line that stood in is stored along with the typed one. Both are
  // expected behind the real text later.
  expect((await b.data.dataStore.readBlocks({ objectId: note })).rows).toHaveLength(2)
  await b.goOnline()
  await waitUntil(() => linesOf(b, note).length === 4, "all lines")
  expect(linesOf(b, note)).toEqual(["one", "two", "", "typed"])
  await openOn([a], note)
  await shows(a, note, ...linesOf(b, note))
})

test("without a network a note that was last read long ago is still known to be here", async () => {
  const { b, note } = await openPair()
  await openOn([b], note)
  // Sets the expiry to a moment long past, as if the note had not been read for a long time.
  await b.data.syncDatabase.execute("UPDATE ps_stream_subscriptions SET expires_at = 1")
  b.kill()
  // During the first page the sync client forgets the note, so that the next page starts without
  // it.
  const before = await reopen(b, { isOffline: true })
  await before.data.openNote(note)
  before.kill()
  const page = await reopen(before, { isOffline: true })
  const { data } = page
  data.watchOffline()
  await data.openNote(note)
  expect(linesOf(page, note)).toEqual(["one", "two"])
  await waitUntil(() => data.offlineStore.getState().cached !== null, "the notes that are here")
  // The checks below are partly for things that must not happen, so they have to wait until no
  // load is running.
  await data.bodyLoadsEnd()
  // The sync client no longer vouches for the note, yet its rows are here. The page must neither
  // mark it for another read nor leave it out of the notes available offline.
  expect(data.bodyStreamHasSynced(note)).toBe(false)
  expect(data.rereadMarks.getState().ids.has(note)).toBe(false)
  expect(data.offlineStore.getState().cached?.has(note)).toBe(true)
})

test("a part begins with the same blocks on every device, and is written once", async () => {
  const { a, b, note } = await openPair()
  const key = `${note}#agency`
  const blocksOf = (client: TestClient) => [...stateOf(client).trees.get(key)!.blocks.keys()]
  const storedIn = async ({ data }: TestClient) => {
    const { rows } = await data.dataStore.readBlocks({ objectId: note })
    return rows.filter(({ part }) => part === "agency").map(({ id }) => id)
  }
  b.goOffline()
  // B is offline, so equal ids can't have come from A; each device must arrive at them by itself.
  await Promise.all([a.data.loadPart(note, "agency"), b.data.loadPart(note, "agency")])
  expect(blocksOf(a)).toEqual(blocksOf(b))
  await waitUntil(async () => (await storedIn(a)).length === 1, "the part to be written")
  // B shows the first block but doesn't store it while it can't know whether the part already
  // exists elsewhere.
  expect(await storedIn(b)).toEqual([])

  const [id] = blocksOf(a)
  a.data.dispatch(
    { type: "setContent", id: id!, content: [{ type: "text", text: "by A" }] },
    undefined,
    { objectId: note, part: "agency" },
  )
  await settle(a)
  await b.goOnline()
  await waitUntil(() => stateOf(b).trees.get(key)!.blocks.get(id!)?.content.length, "A's line")
  await settle(b)
  // A single row with the same id: B has taken over A's block and added none of its own.
  expect(await storedIn(b)).toEqual([id])
  // A's text is still there after B has synced, so B's empty beginning has not replaced it.
  expect(stateOf(a).trees.get(key)!.blocks.get(id!)?.content).toHaveLength(1)
})
