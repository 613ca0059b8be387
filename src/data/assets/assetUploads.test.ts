/*
 * Runs the upload queue from end to end, with two clients of one account against a test server
 * that is new for each test. The phone stores and sends files, and the laptop downloads them to
 * prove that they arrived. Tests disturb this path with replaced answers or a lost network, then
 * wait for the pending list and the upload states to settle. The last test drives the queue
 * directly, with a stubbed lock and fetch.
 */
import { Schema } from "@powersync/common"
import { afterEach, beforeEach, expect, test, vi } from "vitest"
import { openMemoryDatabase } from "../../../harness/nodeDatabase.ts"
import { createAccount, openClient, type TestClient } from "../../../harness/testClient.ts"
import { startTestServer, type TestServer } from "../../../harness/testServer.ts"
import { waitUntil } from "../../../harness/waitUntil.ts"
import { json, type Reply } from "../../../server/http/reply.ts"
import { setDatabaseFactory } from "../sync/syncDatabase.ts"
import { queueAssetUpload, startAssetUploads } from "./assetUploads.ts"
import { pendingAssetCount } from "./uploadList.ts"

let server: TestServer
/**
 * One test replaces this client after a crash, so the cleanup closes whichever is current.
 */
let phone: TestClient
let laptop: TestClient

/** Answers that replace those of the server, by the method and the end of the address. */
const spoiled = new Map<string, () => Reply>()

beforeEach(async () => {
  spoiled.clear()
  server = await startTestServer({
    intercept: async ({ url = "", method }, next) => {
      // A key of "/presign" matches "POST /api/assets/presign"; one that begins with the method
      // leaves other methods alone.
      const answer = [...spoiled].find(([request]) => `${method} ${url}`.endsWith(request))
      return answer ? answer[1]() : next()
    },
  })
  const account = await createAccount(server, "Ada")
  phone = await openClient(server, account)
  laptop = await openClient(server, account)
  // The phone sends nothing before it has a reader. The laptop gets none, as it only downloads.
  phone.data.startAssetUploads(phone.data.readLocalAsset)
})

afterEach(async () => {
  await Promise.all([phone, laptop].map(client => client.close()))
  await server.close()
})

const picture = (text: string) => new Blob([text], { type: "image/png" })

const stateOf = ({ data }: TestClient, id: string) =>
  data.assetUploadStore.getState().uploads.get(id)?.state

/**
 * Both checks are needed: a refused file leaves the pending list but stays in the store as failed,
 * and a sent one leaves the store before the list.
 */
const uploaded = ({ data }: TestClient) =>
  waitUntil(
    () => data.pendingAssetCount() === 0 && data.assetUploadStore.getState().uploads.size === 0,
    "the uploads",
  )

const textOn = async ({ data }: TestClient, id: string) => (await data.readAsset(id)).text()

test("a file reaches the other devices of its account, and nobody else", async () => {
  const id = await phone.data.storeAsset(picture("a picture"))
  expect(await phone.data.storeAsset(picture("a picture"))).toBe(id)
  await uploaded(phone)
  expect(await Promise.all([1, 2].map(() => textOn(laptop, id)))).toEqual([
    "a picture",
    "a picture",
  ])
  // The laptop has the file now.
  laptop.goOffline()
  expect(await textOn(laptop, id)).toBe("a picture")

  const stranger = await openClient(server, await createAccount(server, "Eve"))
  await expect(stranger.data.readAsset(id)).rejects.toThrow("errors.assetNotInCloud")
  // This name isn't an asset id, so it is rejected before any request is made.
  await expect(stranger.data.readAsset("../notes.sqlite")).rejects.toThrow("errors.invalidAsset")
  await stranger.close()
})

test("an upload that breaks off goes on, also in the next page", async () => {
  // Has to be in place before the file is stored, since storing starts the upload.
  const lost = phone.network.loseAnswerTo("/content")
  const id = await phone.data.storeAsset(picture("first"))
  const next = await phone.data.storeAsset(picture("second"))
  await lost
  await waitUntil(() => stateOf(phone, id) === "waiting", "the end of the attempt")
  // The first file's attempt ended the run, so the second keeps its place behind it.
  expect(stateOf(phone, next)).toBe("waiting")
  // Local storage has never heard of the files.
  phone.crash(0)
  phone = await phone.reopen()
  expect(await phone.data.countListedAssets()).toBe(2)
  // The new page has no reader yet. Starting reads the list from the database and takes up both
  // files.
  phone.data.startAssetUploads(phone.data.readLocalAsset)
  await uploaded(phone)
  expect([await textOn(laptop, id), await textOn(laptop, next)]).toEqual(["first", "second"])
})

test("nobody signs out while the server lacks a file, even if no list has it", async () => {
  const id = await phone.data.storeAsset(picture("forgotten"), "", { upload: false })
  // A 503 isn't one of the refusals (400, 413, 415), so the file stays in the queue and still
  // counts as pending.
  spoiled.set("/presign", () => json({}, 503))
  const signOut = () => phone.data.signOutAndReload({ reload: false })
  expect(await signOut()).toEqual({ signedOut: false, pending: 1 })
  spoiled.clear()
  phone.data.retryFailedUploads()
  await uploaded(phone)
  expect(await textOn(laptop, id)).toBe("forgotten")
  expect(await signOut()).toEqual({ signedOut: true, pending: 0 })
})

test("a file that is added offline waits, which is no failure", async () => {
  phone.goOffline()
  const id = await phone.data.storeAsset(picture("from the train"))
  await waitUntil(() => stateOf(phone, id) === "waiting", "the first attempt to end")
  // No retry is requested here: the queue has to go on by itself.
  await phone.goOnline()
  await uploaded(phone)
  expect(await textOn(laptop, id)).toBe("from the train")
})

test("a refused file doesn't hold up the others and is uploaded when the user tries again", async () => {
  let asked = 0
  spoiled.set("/presign", () => {
    // The second request clears the entry but still gets the 413, so files one and two are refused
    // and the third reaches the real server.
    if (++asked > 1) spoiled.clear()
    return json({ error: "too_large" }, 413)
  })
  const ids = [
    await phone.data.storeAsset(picture("one")),
    await phone.data.storeAsset(picture("two")),
  ]
  const third = await phone.data.storeAsset(picture("three"))
  await waitUntil(() => phone.data.pendingAssetCount() === 0, "the queue to end")
  // Refused files keep their failed state, while the entry of the third is gone because it was
  // sent.
  expect([...ids, third].map(id => stateOf(phone, id))).toEqual(["failed", "failed", undefined])
  phone.data.retryFailedUploads()
  await uploaded(phone)
  expect(await textOn(laptop, ids[0]!)).toBe("one")
})

test("a busy server is given time, and the file waits at the head of the queue", async () => {
  // This step follows the sending of the bytes. A 429 counts as a busy server, so the file waits
  // instead of failing even with a connection.
  spoiled.set("/complete", () => ({ ...json({}, 429), headers: { "Retry-After": "1" } }))
  const id = await phone.data.storeAsset(picture("patient"))
  await waitUntil(() => stateOf(phone, id) === "waiting", "the first attempt to end")
  expect(phone.data.pendingAssets()).toMatchObject([{ id, mime: "image/png" }])
  spoiled.clear()
  phone.data.retryFailedUploads()
  await uploaded(phone)
})

test("a file that arrives damaged is not kept", async () => {
  const id = await phone.data.storeAsset(picture("whole"))
  await uploaded(phone)
  // Three bytes instead of five give another SHA-256, and the check comes before anything is
  // written. The later read therefore has to download again.
  spoiled.set(`GET /api/assets/${id}/content`, () => ({ status: 200, body: "who" }))
  await expect(laptop.data.readAsset(id)).rejects.toThrow("errors.assetChecksum")
  spoiled.clear()
  expect(await textOn(laptop, id)).toBe("whole")
})

test("a file that is added while the browser takes back the lock of the tabs is sent, too", async () => {
  // Queues the second file after the work is done but before the lock request resolves. The queue
  // still counts as running then, so that call starts nothing, and only the look at the list after
  // the run finds the file.
  const afterUploads: (() => void)[] = [() => queueAssetUpload("second", "image/png")]
  const request = async (_name: string, work: () => Promise<void>) => {
    await work()
    afterUploads.shift()?.()
  }
  vi.stubGlobal("navigator", { locks: { request } })
  // With `exists` true an upload ends after the presign step, without sending bytes.
  vi.stubGlobal("fetch", async () => Response.json({ exists: true }))
  try {
    const options = { schema: new Schema([]), folder: "", name: "files" }
    setDatabaseFactory(() => openMemoryDatabase(options).database)
    // The id serves as content because an empty file would be given up before any request.
    startAssetUploads(async id => new File([id], id))
    queueAssetUpload("first", "image/png")
    // The pending count alone could be zero before the second file is queued.
    await waitUntil(() => afterUploads.length === 0 && pendingAssetCount() === 0, "the uploads")
  } finally {
    vi.unstubAllGlobals()
  }
})
