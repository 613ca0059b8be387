/*
 * Damages the database that the browser keeps on the device and checks that the notes come back,
 * with each line on the server exactly once. A try writes a line and waits for it on the server,
 * leaves the app for a plain text page, damages the storage from there and opens the app again.
 * The last test instead makes one of two open tabs read wrong bytes while both go on writing. All
 * tests share one server, so they tell their lines apart by a random part in the text.
 */
import type { BrowserContext, Page } from "playwright-core"
import { afterAll, beforeAll, expect, test } from "vitest"
import { openApp, openPage, type TestApp, waitUntilSaved, writeLine } from "./browser.ts"

let app: TestApp

beforeAll(async () => {
  app = await openApp()
})
afterAll(() => app.close())

/**
 * Counts blocks that aren't deleted and hold the text as a whole quoted string. The quotes are
 * needed because LIKE ignores the case of ASCII letters: without them, "Sent, x" would also be
 * found in "Not sent, x".
 */
const countOnServer = (text: string): number =>
  app.server
    .store!.db.prepare("SELECT 1 FROM blocks WHERE content LIKE ? AND deleted_at IS NULL")
    .all(`%"${text}"%`).length

/** Overwrites a part of the file, given in bytes or in shares of the whole. */
const damageFile = async ({ from, to }: { from: number; to: number }): Promise<void> => {
  const root = await navigator.storage.getDirectory()
  const handle = await root.getFileHandle("plenk-os-cloud.sqlite")
  const { size } = await handle.getFile()
  // Numbers below 1 are shares, others are bytes, and 0 is the start either way. In a file of
  // 100,000 bytes, 0.4 to 0.6 overwrites the 20,000 bytes from 40,000 on.
  const position = Math.round(from < 1 ? from * size : from)
  const end = Math.round(to < 1 ? to * size : to)
  // Without this option the new content would start empty and the rest of the file would be lost.
  // The change takes effect only when the stream is closed.
  const file = await handle.createWritable({ keepExistingData: true })
  await file.write({ type: "write", position, data: new Uint8Array(end - position).fill(90) })
  await file.close()
}

/** Overwrites all pages with changes that wait for their upload. */
const damageQueue = async (): Promise<void> => {
  const root = await navigator.storage.getDirectory()
  const handle = await root.getFileHandle("plenk-os-cloud.sqlite")
  const content = new Uint8Array(await (await handle.getFile()).arrayBuffer())
  // SQLite keeps its page size in these two bytes of the header, the higher one first: 16 and 0
  // give 4096.
  const pageSize = content[16]! * 256 + content[17]!
  const file = await handle.createWritable({ keepExistingData: true })
  // Starts at the second page, so the header stays readable and only the queue is hit.
  for (let position = pageSize; position < content.length; position += pageSize) {
    // A single-byte encoding turns any binary page into text without failing, which is enough to
    // search it.
    const page = new TextDecoder("latin1").decode(content.subarray(position, position + pageSize))
    if (!page.includes('{"op":"P')) continue
    await file.write({ type: "write", position, data: new Uint8Array(pageSize).fill(90) })
  }
  await file.close()
}

/** Overwrites the first page of the file, or cuts off all others. */
const damageInIndexedDb = (part: "first" | "others"): Promise<void> =>
  new Promise(resolve => {
    const name = "plenk-os-cloud.sqlite"
    const request = indexedDB.open(name)
    request.onsuccess = () => {
      const change = request.result.transaction("blocks", "readwrite")
      const pages = change.objectStore("blocks").openCursor()
      pages.onsuccess = () => {
        const page = pages.result
        // Compares two conditions: "first" picks the page at offset 0, and "others" picks those
        // where the offset is not 0.
        if (page && (part === "first") === (page.value.offset === 0)) {
          const { data } = page.value
          page.update({ ...page.value, data: part === "first" ? data.fill(90) : data.slice(0, 99) })
        }
        // Moves on after the update has been requested. At the end the cursor is null, nothing
        // more is requested and the transaction can complete.
        page?.continue()
      }
      // Waits for the whole transaction, not for the last page, so the damage is stored when the
      // test goes on. An open connection could block a later deletion of this database.
      change.oncomplete = () => {
        request.result.close()
        resolve()
      }
    }
  })

const damages: Readonly<Record<string, (page: Page) => Promise<void>>> = {
  "first page": page => page.evaluate(damageFile, { from: 0, to: 4096 }),
  "list of tables": page => page.evaluate(damageFile, { from: 100, to: 32768 }),
  middle: page => page.evaluate(damageFile, { from: 0.4, to: 0.6 }),
  "upload queue": page => page.evaluate(damageQueue),
  "first page in IndexedDB": page => page.evaluate(damageInIndexedDb, "first" as const),
}

/** Its texts are counted on the whole server, where those of a failed try remain. */
const nameOfTry = (name: string): string => `${name} ${crypto.randomUUID().slice(0, 8)}`

/**
 * Returns only when the server has the line, so that callers can cut the connection and still
 * count on it being there.
 */
const openWithLine = async (device: BrowserContext, text: string): Promise<Page> => {
  const page = await openPage(device)
  await waitUntilSaved(page)
  await writeLine(page, text)
  await expect.poll(() => countOnServer(text)).toBe(1)
  return page
}

test.each(Object.keys(damages))(
  "notes and unsent changes come back without the server when the database is damaged: %s",
  async damage => {
    const name = nameOfTry(damage)
    const device = await app.openDevice(name)
    if (damage.endsWith("IndexedDB")) {
      // An init script runs before the page's own scripts on each load, so the app finds the
      // setting from its first start.
      await device.addInitScript(() => localStorage.setItem("plenk-os:in-indexed-db", "all"))
    }
    const [sent, unsent] = [`Sent, ${name}`, `Not sent, ${name}`]
    const page = await openWithLine(device, sent)
    // From here on requests to the server fail, so the next line can exist only on the device.
    await device.route("**/api/**", request => request.abort())
    await writeLine(page, unsent)
    await waitUntilSaved(page)
    // This page has the same origin and so reaches the same storage, but the app isn't running in
    // it and can't use the files meanwhile.
    await page.goto("/app/licenses.txt")
    await damages[damage]!(page)

    await page.goto("/app/?debug#/journal")
    // The queue is first read when the notes are open.
    if (damage === "upload queue") await page.getByRole("button", { name: "Reload" }).click()
    // The requests are still blocked during these three waits, so both lines must come from what
    // was saved on the device.
    await page.getByText("Your notes on this device were repaired").waitFor()
    await page.getByText(unsent).waitFor()
    // Exact, because the usual search ignores case and accepts parts, and would find this text in
    // the unsent line too.
    await page.getByText(sent, { exact: true }).waitFor()
    await device.unroute("**/api/**")
    await page.reload()
    // Expects exactly one: none would mean that the repair lost the unsent change, two that it was
    // uploaded twice.
    await expect.poll(() => countOnServer(unsent)).toBe(1)
    await page.getByRole("button", { name: "Synced" }).waitFor()
    // Fails also if the line stands there twice.
    await page.getByText(unsent).waitFor()
    expect(countOnServer(sent)).toBe(1)
    expect(await page.getByText("were repaired").count()).toBe(0)
  },
)

test("the server's notes fill a new database when nothing of the old one can be read", async () => {
  const name = nameOfTry("Nothing left")
  const device = await app.openDevice(name)
  // Uses IndexedDB because the damage below shortens the stored pages there. The server stays
  // reachable, as the notes can only come from it.
  await device.addInitScript(() => localStorage.setItem("plenk-os:in-indexed-db", "all"))
  const page = await openWithLine(device, `Sent, ${name}`)
  await page.goto("/app/licenses.txt")
  await page.evaluate(damageInIndexedDb, "others" as const)
  await page.goto("/app/?debug#/journal")
  await page.getByText(`Sent, ${name}`, { exact: true }).waitFor()
  await page.getByRole("button", { name: "Synced" }).waitFor()
})

test("two open tabs keep all words when one of them finds the database damaged", async () => {
  const name = nameOfTry("Two tabs")
  const [before, found, inOther, later] = [
    `Before, ${name}`,
    `Where it is found, ${name}`,
    `In the other tab, ${name}`,
    `Later, ${name}`,
  ] as const
  const device = await app.openDevice(name)
  const other = await openWithLine(device, before)
  const finds = await openPage(device)
  await waitUntilSaved(finds)
  // Only the reads of this tab's workers are changed, the file itself stays whole. Returning the
  // full length makes each read look successful, with wrong content instead of an error.
  for (const worker of finds.workers()) {
    await worker.evaluate(`FileSystemSyncAccessHandle.prototype.read = part => {
      new Uint8Array(part.buffer, part.byteOffset, part.byteLength).fill(90)
      return part.byteLength
    }`)
  }
  await writeLine(finds, found)
  await finds.getByText("is damaged").waitFor()
  await writeLine(other, inOther)
  // The other tab's own reads are untouched, so it must have learned of the damage from outside.
  await other.getByText("is damaged").waitFor()
  // Loading the page again starts new workers, in which reading works as usual.
  await finds.getByRole("button", { name: "Reload" }).click()
  await finds.getByText("were repaired").waitFor()
  // Written after the first tab's repair but before this tab has loaded again, so this line must
  // survive in a tab that still works from before the repair.
  await writeLine(other, later)
  await other.getByRole("button", { name: "Reload" }).click()
  for (const text of [before, found, inOther, later]) {
    await finds.getByText(text, { exact: true }).waitFor()
    await other.getByText(text, { exact: true }).waitFor()
    await expect.poll(() => countOnServer(text)).toBe(1)
  }
})
