import { afterEach, beforeEach, expect, test } from "vitest"
import { keptAccountCookie } from "#exchange/serverTerms.ts"
import { startImport } from "./importPackages.ts"
import { createNote, line, openOn, settle, shows, topBlocks, write } from "./openNotes.ts"
import {
  accountIn,
  createAccount,
  openClient,
  type PageOptions,
  signInAt,
  type TestAccount,
  type TestClient,
} from "./testClient.ts"
import { startPage } from "./testDevices.ts"
import { startTestServer, type TestServer } from "./testServer.ts"
import { waitUntil } from "./waitUntil.ts"

let server: TestServer
const clients: TestClient[] = []

beforeEach(async () => {
  server = await startTestServer()
})
afterEach(async () => {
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
 * A device whose account and note the server no longer has, and the cookie that it keeps. There may have
 * been no backup at all.
 */
const deviceOfLostAccount = async ({ beginsAnew = false } = {}) => {
  await createAccount(server, "Ada")
  const restore = await server.backUp()
  const eve = await createAccount(server, "Eve")
  const laptop = await openDevice(eve)
  await startPage(laptop)
  const note = await createNote(laptop, "Novel", line("chapter one"))
  await openOn([laptop], note)
  const picture = await laptop.data.storeAsset(new Blob(["a picture"], { type: "image/png" }))
  await settle(laptop)
  const cookie = `${keptAccountCookie}=${laptop.data.currentAccount()!.kept}`
  await restore((_, copy) => beginsAnew && copy.exec("DELETE FROM meta; DELETE FROM versions"))
  laptop.kill()
  const reopen = async (options: PageOptions) => {
    const next = await laptop.reopen(options)
    clients.splice(clients.indexOf(laptop), 1, next)
    return next
  }
  return { eve, note, picture, cookie, reopen }
}

test.each([
  ["was restored from an older backup", false],
  ["begins anew", true],
])(
  "on a server that %s an account is there again for its password, with its notes",
  async (_, beginsAnew) => {
    const { eve, note, cookie, reopen } = await deviceOfLostAccount({ beginsAnew })
    const wrong = await signInAt(server.url, { name: "Eve", password: "guessed it" }, "en", cookie)
    expect(wrong.status).toBe(401)
    const again = await createAccount(server, "Eve", "en", cookie)
    expect(again.id).toBe(eve.id)
    await reopen({ account: again })
    const phone = await openDevice(again)
    await startPage(phone)
    await openOn([phone], note)
    await shows(phone, note, "chapter one")
    const { home_object_id } = server.store!.readRow("spaces", phone.data.currentSpaceId())!
    await openOn([phone], String(home_object_id))
    await shows(phone, String(home_object_id), "")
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
  expect(await laptop.data.signOutAndReload({ reload: false })).toMatchObject({ signedOut: false })
  const titles = laptop.data.syncDatabase.getAll("SELECT title FROM objects WHERE title = 'Novel'")
  expect(await titles).toHaveLength(1)
}, 60_000)

test("notes of an account that the server has lost wait for their owner when somebody else signs in", async () => {
  const { eve, note, cookie, reopen } = await deviceOfLostAccount()
  let page: TestClient["data"] | undefined
  void reopen({
    account: await createAccount(server, "Mallory", "en", cookie),
    beforeOpen: data => {
      page = data
    },
  })
  const held = await waitUntil(() => page?.accountSwitchStore.getState().held, "the question")
  expect(held.owner?.id).toBe(eve.id)
  expect(held.pending).toBeGreaterThan(0)
  // Whoever can't get back to the account keeps what it had.
  const files = await page!.openDirectory("plenk-os-assets")
  await files.write("a".repeat(64), new Blob(["damaged"]))
  const { file, notes } = await page!.packDeviceLibrary()
  expect(notes).toBeGreaterThan(0)
  const bea = await createAccount(server, "Bea")
  const content = Buffer.from(await file.arrayBuffer())
  await (
    await startImport(server, bea, { source: "plenk-os", fileName: "notes.zip", content })
  ).isDone()
  const lines = server.store!.db.prepare("SELECT content FROM blocks").pluck().all()
  expect(lines.join()).toContain("chapter one")
  await reopen({ account: await createAccount(server, "Eve", "en", cookie) })
  await waitUntil(() => server.store!.readRow("objects", note), "the note on the server", 20_000)
}, 60_000)

test("notes go into the account that their owner has made anew on another device", async () => {
  const { eve, picture, cookie, reopen } = await deviceOfLostAccount({ beginsAnew: true })
  const phone = await openDevice(await createAccount(server, "Eve"))
  await startPage(phone)
  const anew = await createAccount(server, "Eve", "en", cookie)
  expect(anew.id).not.toBe(eve.id)
  let page: TestClient["data"] | undefined
  const laptop = reopen({
    account: anew,
    beforeOpen: data => {
      page = data
    },
  })
  const held = await waitUntil(() => page?.accountSwitchStore.getState().held, "the question")
  expect(page!.isOwnersAccount(held)).toBe(true)
  // The server takes no file that has been damaged.
  const damaged = "a".repeat(64)
  await (await page!.openDirectory("plenk-os-assets")).write(damaged, new Blob(["damaged"]))
  const cover = "UPDATE objects SET properties = json_object('cover', json_object('assetId', ?))"
  await page!.syncDatabase.execute(`${cover} WHERE title = 'Novel'`, [damaged])
  const toasts: string[] = []
  page!.setToaster({ show: ({ text }) => toasts.push(text), dismiss: () => {} })
  await page!.takeNotesIn(() => {})
  expect(toasts).toEqual([expect.stringContaining("有 1 个图片或文件还缺着")])
  await laptop
  const find = () =>
    phone.data.syncDatabase.getOptional<{ id: string }>(
      "SELECT id FROM objects WHERE title = 'Novel'",
    )
  const { id } = await waitUntil(find, "the note on the phone")
  await openOn([phone], id)
  await shows(phone, id, "chapter one")
  expect(await (await phone.data.readAsset(picture)).text()).toBe("a picture")
}, 60_000)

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
    for (const device of devices) device.goOffline()
    const [, second, last] = topBlocks(laptop, note)
    write(tablet, note, last!, "sad end")
    await tablet.data.flushSaves()
    write(laptop, note, second!, "chapter two")
    write(laptop, note, last!, "happy end")
    await laptop.data.updateObjectFields(note, { title: "Long novel" })
    await laptop.data.flushSaves()
    await restore((_, copy) => copy.exec("DELETE FROM meta; DELETE FROM versions"))
    for (const device of devices) device.kill()
    const account = await createAccount(server, "Eve")
    for (const at of order) {
      let page: TestClient["data"] | undefined
      const opened = devices[at]!.reopen({
        account,
        beforeOpen: data => {
          page = data
        },
      })
      await waitUntil(() => page?.accountSwitchStore.getState().held, "the question")
      await page!.takeNotesIn(() => {})
      clients[clients.indexOf(devices[at]!)] = await opened
    }
    const texts = server.store!.db.prepare(
      `SELECT title, content ->> '$[0].text' AS text FROM objects JOIN blocks ON object_id = objects.id
       WHERE title LIKE '%ovel' AND blocks.deleted_at IS NULL ORDER BY sort_key`,
    )
    expect(texts.all()).toEqual([
      { title: "Long novel", text: "chapter one" },
      { title: "Long novel", text: "chapter two" },
      { title: "Long novel", text: "happy end" },
    ])
    const kept = "SELECT changes FROM conflicts UNION SELECT before FROM history_rows"
    expect(server.store!.db.prepare(kept).pluck().all().join()).toContain("sad end")
  },
  60_000,
)

test("an account whose name somebody else has taken by now is found under another one", async () => {
  const { eve, cookie, reopen } = await deviceOfLostAccount({ beginsAnew: true })
  const other = { name: "Eve", password: "of another Eve" }
  await signInAt(server.url, other)
  // Whoever that is may sign in on this device, too.
  let page: TestClient["data"] | undefined
  void reopen({
    account: await accountIn(server, await signInAt(server.url, other, "en", cookie)),
    beforeOpen: data => {
      page = data
    },
  })
  const held = await waitUntil(() => page?.accountSwitchStore.getState().held, "the question")
  expect(page!.isOwnersAccount(held)).toBe(false)
  const fields = { name: "Eve", password: "password of Eve" }
  const headers = { cookie }
  const ask = { method: "POST", headers, body: new URLSearchParams(fields) }
  expect(await (await fetch(`${server.url}/api/auth/login`, ask)).text()).toContain("Eve 2")
  for (const _ of ["at once", "on her next device"]) {
    expect((await createAccount(server, "Eve", "en", cookie)).id).toBe(eve.id)
  }
}, 60_000)
