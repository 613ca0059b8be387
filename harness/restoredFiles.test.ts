/*
 * Puts a server back to an earlier backup and checks that files, late changes, imports and exports
 * are there again afterwards. Calling `server.backUp()` resolves to a function that restores
 * exactly that state, so the place of that call decides what the server loses. Devices then come
 * online and hand over what they still hold. Queries go through `server.store!` at the moment they
 * run, not through a handle kept from before the restore.
 */
import { expect, test } from "vitest"
import { startImport } from "./importPackages.ts"
import {
  change,
  holds,
  insertNote,
  openDevice,
  picture,
  readPicture,
  select,
  server,
  tripWithPicture,
} from "./restoredDevices.ts"
import { createAccount } from "./testClient.ts"

test("a file that was added after the backup comes back, also from a device that only looked at it", async () => {
  const account = await createAccount(server, "Ada")
  const [laptop, phone] = [await openDevice(account), await openDevice(account)]
  const restore = await server.backUp()
  const id = await laptop.data.storeAsset(new Blob(["a picture"], { type: "image/png" }))
  await expect.poll(laptop.data.pendingAssetCount).toBe(0)
  // Reading the file gives the phone its own copy. With the laptop offline from here on, the phone
  // is what the tablet's file has to come from.
  await phone.data.readAsset(id)
  laptop.goOffline()
  await restore()
  await phone.goOnline()
  const tablet = await openDevice(account)
  // A failed `readAsset` turns into the error's text, so the poll sees just another value and
  // tries again until the file has arrived.
  const read = () => tablet.data.readAsset(id).then(file => file.text(), String)
  await expect.poll(read, { timeout: 20_000 }).toBe("a picture")
})

test("what a server took in its last moment, and sent to nobody, comes back", async () => {
  const laptop = await openDevice(await createAccount(server, "Ada"))
  for (const id of ["note1", "note2"]) {
    await laptop.data.syncDatabase.syncStream("object_body", { object_id: id }).subscribe()
  }
  await insertNote(laptop, "note1")
  await expect.poll(laptop.data.pendingChangeCount).toBe(0)
  const restore = await server.backUp()
  // Uploads still reach the server, but nothing comes back. A pending count of 0 below therefore
  // means that the server took the changes, not that the laptop has received them again.
  laptop.network.muteSockets()
  await change(laptop, "note1", "Written last")
  await insertNote(laptop, "note2")
  await expect.poll(laptop.data.pendingChangeCount).toBe(0)
  await restore()
  await laptop.goOnline()
  const expected = [
    { id: "note1", title: "Written last", line: "Written last" },
    { id: "note2", title: "Title of note2", line: "first" },
  ]
  const onServer = () => server.store!.db.prepare(select).all()
  await expect.poll(onServer, { timeout: 20_000 }).toEqual(expected)
  await holds(laptop, expected)
})

test("a server that is restored twice gets back what it had got back after the first time", async () => {
  const laptop = await openDevice(await createAccount(server, "Ada"))
  const { syncDatabase, pendingChangeCount } = laptop.data
  await syncDatabase.syncStream("object_body", { object_id: "note1" }).subscribe()
  await insertNote(laptop, "note1")
  await expect.poll(pendingChangeCount).toBe(0)
  const restore = await server.backUp()
  await change(laptop, "note1", "Written later")
  // `ps_oplog` holds the rows that the sync client has received. Two of them contain the new text,
  // the note with its title and the line.
  const received = () => syncDatabase.getAll("SELECT 1 FROM ps_oplog WHERE data LIKE '%later%'")
  await expect.poll(received).toHaveLength(2)
  // The device can upload, but receives nothing from the server.
  laptop.network.muteSockets()
  await restore()
  const expected = [{ id: "note1", title: "Written later", line: "Written later" }]
  const onServer = () => server.store!.db.prepare(select).all()
  await expect.poll(onServer, { timeout: 20_000 }).toEqual(expected)
  await expect.poll(pendingChangeCount).toBe(0)
  // The same backup is put back again, so the text is lost a second time and the laptop has to
  // give it once more.
  await restore()
  await laptop.goOnline()
  await expect.poll(onServer, { timeout: 20_000 }).toEqual(expected)
  await holds(laptop, expected)
})

test("an import that was going on in the backup goes on, and brings the pictures that nobody has seen", async () => {
  const account = await createAccount(server, "Ada")
  const laptop = await openDevice(account)
  const { isDone } = await startImport(server, account, await tripWithPicture())
  const restore = await server.backUp()
  // The import runs to its end once before the loss. The wait after the restore is for the job in
  // the state that the backup has of it.
  await isDone()
  await restore()
  await isDone()
  await laptop.goOnline()
  expect(await readPicture(laptop)).toBe(picture.toString())
})

test("an import that the backup lacks brings its pictures again, and nothing twice", async () => {
  const account = await createAccount(server, "Ada")
  const laptop = await openDevice(account)
  const restore = await server.backUp()
  await (await startImport(server, account, await tripWithPicture())).isDone()
  const blocks = () =>
    server
      .store!.db.prepare(
        `SELECT object_id, blocks.id, props FROM blocks JOIN objects ON objects.id = object_id
         WHERE title = 'Trip' AND blocks.deleted_at IS NULL`,
      )
      .all() as { object_id: string }[]
  const imported = blocks()
  const { syncDatabase } = laptop.data
  // The laptop gets the note with its image line, but doesn't read the picture itself. After the
  // restore it can thus give back the rows and not the image.
  await syncDatabase.syncStream("object_body", { object_id: imported[0]!.object_id }).subscribe()
  await expect
    .poll(() => syncDatabase.getAll("SELECT id FROM blocks WHERE kind = 'image'"))
    .toHaveLength(1)
  await restore()
  await laptop.goOnline()
  await expect.poll(blocks, { timeout: 20_000 }).toEqual(imported)
  expect(await readPicture(laptop)).toContain("errors.assetNotInCloud")
  // The same package is imported once more. The picture can be read then, while the equal rows
  // below show that no line was added.
  await (await startImport(server, account, await tripWithPicture())).isDone()
  expect(await readPicture(laptop)).toBe(picture.toString())
  expect(blocks()).toEqual(imported)
})

test("a library whose package the backup lacks can be exported again at once", async () => {
  const { id, cookie } = await createAccount(server, "Ada")
  const startExport = async () =>
    (await fetch(`${server.url}/api/exports`, { method: "POST", headers: { cookie } })).status
  expect(await startExport()).toBe(202)
  const job = () =>
    server.store!.db.prepare("SELECT status FROM export_jobs WHERE user_id = ?").pluck().get(id)
  await expect.poll(job, { timeout: 20_000 }).toBe("done")
  // Backs up and restores at once. The job was done by then, so its row comes back as "done", and
  // a new request must still be answered with 202.
  await (await server.backUp())()
  expect(await startExport()).toBe(202)
})
