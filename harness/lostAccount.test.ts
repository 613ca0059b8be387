/*
 * Puts a server back to a backup that lacks an account or its notes, and checks what becomes of
 * the notes that devices still have. Mostly a device writes, the server is restored, the page is
 * killed and then reopened for some account. The new page stops at a question about the notes it
 * holds, which a test answers by taking them in, packing them into a file or proving a password.
 * Server and list of pages are shared by the helpers; each test gets a new server, and the pages
 * are closed before it.
 */
import { afterEach, beforeEach, expect, test } from "vitest"
import { startImport } from "./importPackages.ts"
import { createNote, line, openOn, settle, shows, topBlocks, write } from "./openNotes.ts"
import {
  createAccount,
  openClient,
  type PageOptions,
  type TestAccount,
  type TestClient,
} from "./testClient.ts"
import { startPage } from "./testDevices.ts"
import { startTestServer, type TestServer } from "./testServer.ts"
import { waitUntil } from "./waitUntil.ts"

let server: TestServer
/**
 * Pages still to be closed. Whoever reopens a device puts the new page in the place of the killed
 * one.
 */
const clients: TestClient[] = []

beforeEach(async () => {
  server = await startTestServer()
})
afterEach(async () => {
  // splice(0) also empties the list, so the next test doesn't close these pages again.
  await Promise.all(clients.splice(0).map(client => client.close()))
  await server.close()
})

const openDevice = async (account: TestAccount) => {
  const client = await openClient(server, account)
  clients.push(client)
  client.data.startAssetUploads(client.data.readLocalAsset)
  return client
}

/**
 * A device whose account and note are missing on the server. With `beginsAnew` the server is a new
 * one, which knows of no restore.
 */
const deviceOfLostAccount = async ({ beginsAnew = false } = {}) => {
  await createAccount(server, "Ada")
  // Ada is in this backup, Eve is not: her account, note and picture come later and are lost with
  // the restore.
  const restore = await server.backUp()
  const eve = await createAccount(server, "Eve")
  const laptop = await openDevice(eve)
  await startPage(laptop)
  const note = await createNote(laptop, "Novel", line("chapter one"))
  await openOn([laptop], note)
  const picture = await laptop.data.storeAsset(new Blob(["a picture"], { type: "image/png" }))
  await settle(laptop)
  // The function changes the copy of the database that the server goes on with. Without these two
  // tables it has no trace of an earlier life.
  await restore((_, copy) => beginsAnew && copy.exec("DELETE FROM meta; DELETE FROM versions"))
  laptop.kill()
  const reopen = async (options: PageOptions) => {
    const next = await laptop.reopen(options)
    clients.splice(clients.indexOf(laptop), 1, next)
    return next
  }
  return { eve, note, picture, reopen }
}

/**
 * Opens the device's next page for another account. The page asks what to do with the notes on the
 * device before it opens them.
 */
const openHeld = async (
  reopen: (options: PageOptions) => Promise<TestClient>,
  account: TestAccount,
) => {
  let page: TestClient["data"] | undefined
  // This must not be awaited here: the page opens only after the question has been answered, which
  // the caller does later.
  const opened = reopen({
    account,
    // The page's data is caught before opening, as that is the only way to reach it while the
    // question stands.
    beforeOpen: data => {
      page = data
    },
  })
  const held = await waitUntil(() => page?.accountSwitchStore.getState().held, "the question")
  // The promise is handed over inside an object. Returned by itself, it would be awaited along
  // with this function, which would then never end.
  return { page: page!, held, opened }
}

test.each([
  ["was restored from an older backup", false],
  ["begins anew", true],
])(
  "on a server that %s notes go on in the account that their owner makes anew",
  async (_, beginsAnew) => {
    const { eve, note, picture, reopen } = await deviceOfLostAccount({ beginsAnew })
    const anew = await createAccount(server, "Eve")
    // The name is the same but the account is another one, so the device can't take the notes for
    // its own without asking.
    expect(anew.id).not.toBe(eve.id)
    const phone = await openDevice(anew)
    await startPage(phone)
    const { page, held, opened } = await openHeld(reopen, anew)
    expect(held).toMatchObject({ owner: { id: eve.id }, isLost: true })
    // The server refuses damaged files.
    const damaged = "a".repeat(64)
    await (await page.openDirectory("plenk-os-assets")).write(damaged, new Blob(["damaged"]))
    const cover = "UPDATE objects SET properties = json_object('cover', json_object('assetId', ?))"
    // The cover is written straight into the device's database, so that a note needs the damaged
    // file and its absence gets noticed.
    await page.syncDatabase.execute(`${cover} WHERE title = 'Novel'`, [damaged])
    const toasts: string[] = []
    page.setToaster({ show: ({ text }) => toasts.push(text), dismiss: () => {} })
    await page.takeNotesIn(() => {})
    // Exactly one message, which counts one missing picture or file: the damaged cover. The good
    // picture must not be counted.
    expect(toasts).toEqual([expect.stringContaining("有 1 个图片或文件还缺着")])
    // Only now, with the notes taken in, can the page finish opening.
    await opened
    await waitUntil(
      () => phone.data.syncDatabase.getOptional("SELECT 1 FROM objects WHERE id = ?", [note]),
      "the note on the phone",
    )
    await openOn([phone], note)
    await shows(phone, note, "chapter one")
    expect(await (await phone.data.readAsset(picture)).text()).toBe("a picture")
  },
  60_000,
)

test("whoever signs out before the server has got back what it lost keeps the notes on the device", async () => {
  const restore = await server.backUp()
  const laptop = await openDevice(await createAccount(server, "Ada"))
  await startPage(laptop)
  await createNote(laptop, "Novel", line("chapter one"))
  await settle(laptop)
  await restore()
  // The backup is older than the account, so the device has the only copy of the novel. Signing
  // out has to be refused, and the note has to be still there afterwards.
  expect(await laptop.data.signOutAndReload({ reload: false })).toMatchObject({ signedOut: false })
  const titles = laptop.data.syncDatabase.getAll("SELECT title FROM objects WHERE title = 'Novel'")
  expect(await titles).toHaveLength(1)
})

test("notes of an account that the server has lost wait for their owner when somebody else signs in", async () => {
  const { eve, note, reopen } = await deviceOfLostAccount()
  const { page, held } = await openHeld(reopen, await createAccount(server, "Mallory"))
  expect(held).toMatchObject({ owner: { id: eve.id }, isLost: true })
  // The notes can be saved as a file, which can be imported into any account.
  const files = await page.openDirectory("plenk-os-assets")
  // A damaged file among the pictures must not keep the notes from being packed.
  await files.write("a".repeat(64), new Blob(["damaged"]))
  const { file, notes } = await page.packDeviceLibrary()
  expect(notes).toBeGreaterThan(0)
  const bea = await createAccount(server, "Bea")
  const content = Buffer.from(await file.arrayBuffer())
  // Any account can import the file, without being asked for Eve's password.
  await (
    await startImport(server, bea, { source: "plenk-os", fileName: "notes.zip", content })
  ).isDone()
  const lines = server.store!.db.prepare("SELECT content FROM blocks").pluck().all()
  expect(lines.join()).toContain("chapter one")
  // The imported notes have new ids, so the owner can still take in the old ones.
  const next = await openHeld(reopen, await createAccount(server, "Eve"))
  await next.page.takeNotesIn(() => {})
  // Taken in by the new Eve, the note keeps its old id, unlike the imported copy.
  expect(server.store!.readRow("objects", note)).toMatchObject({ title: "Novel" })
})

test("whoever signs in on a device of somebody else gets its notes only by their owner's password", async () => {
  const laptop = await openDevice(await createAccount(server, "Ada"))
  await startPage(laptop)
  // The note is written offline, so it exists on this device alone. Saving it before the page is
  // killed makes sure that it is in the device's database.
  laptop.goOffline()
  await createNote(laptop, "Never sent")
  await laptop.data.flushSaves()
  laptop.kill()
  const { held } = await openHeld(laptop.reopen, await createAccount(server, "Mallory"))
  // Ada's account still exists on the server, so here the owner can be asked for a password.
  expect(held).toMatchObject({ isLost: false })
  // The password of whoever signs in is recognised but proves nothing about the owner; only Ada's
  // gives "proven".
  expect(await held.prove("password of Mallory")).toBe("known")
  expect(await held.prove("password of Ada")).toBe("proven")
})

test.each([
  ["first", [0, 1]],
  ["last", [1, 0]],
])(
  "of the notes that two devices put into a new account the later state stands, also when it comes %s",
  async (_, order) => {
    const restore = await server.backUp()
    const eve = await createAccount(server, "Eve")
    const devices = [await openDevice(eve), await openDevice(eve)]
    for (const device of devices) await startPage(device)
    const [laptop, tablet] = devices as [TestClient, TestClient]
    const note = await createNote(laptop, "Novel", line("chapter one"), line(""), line("end"))
    await openOn(devices, note)
    await settle(laptop)
    await shows(tablet, note, "chapter one", "", "end")
    // Both go offline with the same three lines, so neither hears of what the other writes.
    for (const device of devices) device.goOffline()
    const [, second, last] = topBlocks(laptop, note)
    write(tablet, note, last!, "sad end")
    // The tablet's "sad end" is saved before the laptop writes, which makes "happy end" the later
    // text of the same line.
    await tablet.data.flushSaves()
    write(laptop, note, second!, "chapter two")
    write(laptop, note, last!, "happy end")
    await laptop.data.updateObjectFields(note, { title: "Long novel" })
    await laptop.data.flushSaves()
    await restore((_, copy) => copy.exec("DELETE FROM meta; DELETE FROM versions"))
    for (const device of devices) device.kill()
    const account = await createAccount(server, "Eve")
    // The devices come one after the other, the second only when the first page has fully opened.
    for (const at of order) {
      const { page, opened } = await openHeld(devices[at]!.reopen, account)
      await page.takeNotesIn(() => {})
      clients[clients.indexOf(devices[at]!)] = await opened
    }
    // The pattern fits both "Novel" and "Long novel", so a second copy of the note under its old
    // title would show up as extra rows.
    const texts = server.store!.db.prepare(
      `SELECT title, content ->> '$[0].text' AS text FROM objects JOIN blocks ON object_id = objects.id
       WHERE title LIKE '%ovel' AND blocks.deleted_at IS NULL ORDER BY sort_key`,
    )
    expect(texts.all()).toEqual([
      { title: "Long novel", text: "chapter one" },
      { title: "Long novel", text: "chapter two" },
      { title: "Long novel", text: "happy end" },
    ])
    // The text that lost must not vanish: it has to be found among the conflicts or in the
    // history.
    const kept = "SELECT changes FROM conflicts UNION SELECT before FROM history_rows"
    expect(server.store!.db.prepare(kept).pluck().all().join()).toContain("sad end")
  },
  60_000,
)
