/*
 * Runs one long browser test over importing a folder of notes, against a server in the same
 * process and a temporary folder that is filled first and removed at the end. The stages build on
 * each other: the folder is picked, cancelled, picked again and confirmed, and only then can the
 * links, the date of the drawing and the return of a deleted note be checked. Most checks read the
 * page, but the last ones read and change the server's database directly. The counts in the
 * expected messages follow from the five files written here, so a change to one of them changes
 * the texts to wait for.
 */
import { mkdir, mkdtemp, rm, utimes, writeFile } from "node:fs/promises"
import { tmpdir } from "node:os"
import { join } from "node:path"
import { afterAll, beforeAll, expect, test } from "vitest"
import { maxNoteLines } from "#exchange/importSources.ts"
import { collectErrors, openApp, openReady, outline, type TestApp } from "./browser.ts"

let app: TestApp
let vault: string
/**
 * A fixed date in the past, so that a note stamped with the time of the import or of a later view
 * can't match it by chance.
 */
const drawnAt = new Date("2025-03-01T10:00:00Z")

beforeAll(async () => {
  app = await openApp()
  vault = await mkdtemp(join(tmpdir(), "vault-"))
  await mkdir(join(vault, "sub"))
  // The link names Beans without its folder, so following it later shows that notes are found
  // across subfolders.
  await writeFile(join(vault, "Garden.md"), "# Spring\nSow [[Beans]] before #may\n- [ ] dig")
  await writeFile(join(vault, "sub", "Beans.md"), "They climb.")
  // In Latin-1 the ü and ß are single bytes that aren't valid UTF-8 here, which makes this the one
  // note with an old encoding. Its link leads to a file that isn't in the folder, hence the one
  // linked file that stays out.
  await writeFile(join(vault, "Old.md"), Buffer.from("Grüße, [bill](files/bill.pdf)", "latin1"))
  const box = { id: "a", type: "rectangle", x: 0, y: 0, width: 90, height: 60, index: "a0" }
  await writeFile(join(vault, "Beds.excalidraw"), JSON.stringify({ elements: [box] }))
  // Must come after the writing, which sets the time of the file to now.
  await utimes(join(vault, "Beds.excalidraw"), drawnAt, drawnAt)
  // The marks of a list in the encoding of an old program.
  const log = Buffer.from(`\uFEFF${"- cold\r\n".repeat(maxNoteLines + 1)}`, "utf16le")
  // One line more than the limit, so this note alone is left out for its length.
  await writeFile(join(vault, "Weather.md"), log)
})

afterAll(async () => {
  await app.close()
  await rm(vault, { recursive: true })
})

test("a folder of notes is picked, looked through and imported", async () => {
  const device = await app.openDevice("Ann", { viewport: { width: 1280, height: 900 } })
  const page = await openReady(device)
  const errors = collectErrors(page)
  await page.getByRole("button", { name: /Ann/ }).first().click()
  await page.getByRole("menuitem", { name: "Settings" }).click()
  await page.locator("[data-settings-nav]").getByText("Data", { exact: true }).click()
  // The wait begins before the click, since a chooser that opens before anyone listens would be
  // missed.
  const chooser = page.waitForEvent("filechooser")
  await page.locator("[data-import-source=obsidian]").click()
  await (await chooser).setFiles(vault)
  await page.getByText("1 note has more than 10,000 lines and stays out").click()
  await page.getByText("Weather.md").waitFor()
  if (process.env.SHOTS) await page.screenshot({ path: `${process.env.SHOTS}/folder.png` })
  // The text could appear and vanish between two checks. The observer therefore leaves a lasting
  // mark, the id of the body, which is looked for once the import is ready.
  await page.evaluate(() => {
    const note = () => {
      if (document.body.textContent.includes("Another device or page")) document.body.id = "other"
    }
    new MutationObserver(note).observe(document.body, { childList: true, subtree: true })
  })
  await page.locator("[data-import-folder-upload]").click()
  await page.locator("[data-import-status=ready]").waitFor()
  expect(await page.locator("#other").count()).toBe(0)
  // The import can be cancelled right away, and the same folder picked again.
  await page.locator("[data-import-status=ready]").getByRole("button", { name: "Cancel" }).click()
  await page.locator("[data-import-status]").waitFor({ state: "detached" })
  const again = page.waitForEvent("filechooser")
  await page.locator("[data-import-source=obsidian]").click()
  await (await again).setFiles(vault)
  await page.locator("[data-import-folder-upload]").click()
  await page.locator("[data-import-status=ready]").waitFor()
  await page.getByText("1 linked file stays out").click()
  await page.getByText("Old.md → files/bill.pdf").waitFor()
  await page.getByText("1 note has an old encoding").click()
  if (process.env.SHOTS) await page.screenshot({ path: `${process.env.SHOTS}/ready.png` })
  await page.locator("[data-import-confirm]").click()
  await page.locator("[data-import-status=done]").waitFor()
  if (process.env.SHOTS) await page.screenshot({ path: `${process.env.SHOTS}/done.png` })
  await page.keyboard.press("Escape")
  await page.getByRole("button", { name: "Notifications" }).click()
  // Garden, Beans, Old and Beds make four; Weather is too long to be among them.
  await page.getByRole("button", { name: "4 notes imported from" }).waitFor()
  expect(await page.getByText("is ready to import").count()).toBe(0)
  await page.goto("/app/?debug#/notes")
  await page.getByRole("link", { name: "Garden" }).first().click()
  await page.locator(outline).getByText("Beans").click()
  await page.locator(outline).getByText("They climb.").waitFor()
  if (process.env.SHOTS) await page.screenshot({ path: `${process.env.SHOTS}/note.png` })

  // Viewing a drawing for the first time must not change the date of its note.
  await page.goto("/app/?debug#/notes")
  await page.getByRole("link", { name: "Beds" }).first().click()
  await page.locator("[data-diagram-frame]").waitFor()
  // The server runs in the process of the test, so its database can be queried without a request.
  const store = app.server.store!
  const { db } = store
  // With pluck, get returns the first column of the first row instead of an object, and undefined
  // if no row matches.
  const find = (sql: string) => db.prepare<[], string | null>(sql).pluck().get()
  // The preview is stored as a result of viewing. Without waiting for it, the date could be
  // compared before the write that might change it.
  await expect
    .poll(() => find("SELECT props ->> 'previewId' FROM blocks WHERE kind = 'diagram'"))
    .toBeTruthy()
  expect(find("SELECT updated_at FROM objects WHERE title = 'Beds'")).toBe(drawnAt.toISOString())

  // A note that was deleted only comes back if one asks for it.
  const oldId = String(find("SELECT id FROM objects WHERE title = 'Old'"))
  const wasDeleted = () => store.readRow("objects", oldId)!.deleted_at !== null
  // The row is marked in the database itself and keeps its other columns, so the next import meets
  // a note that is known but deleted.
  store.writeRow("objects", { ...store.readRow("objects", oldId)!, deleted_at: "2026-01-01" })
  await page.getByRole("button", { name: /Ann/ }).first().click()
  await page.getByRole("menuitem", { name: "Settings" }).click()
  await page.locator("[data-settings-nav]").getByText("Data", { exact: true }).click()
  const second = page.waitForEvent("filechooser")
  await page.locator("[data-import-source=obsidian]").click()
  await (await second).setFiles(vault)
  await page.locator("[data-import-folder-upload]").click()
  const ready = page.locator("[data-import-status=ready]")
  await ready.getByText("1 note was deleted here and stays away").waitFor()
  await ready.getByText("Bring the deleted note back").click()
  if (process.env.SHOTS) await page.screenshot({ path: `${process.env.SHOTS}/deleted.png` })
  await page.locator("[data-import-confirm]").click()
  await page.getByText("1 deleted note comes back").waitFor()
  // Reads the row anew at each try, as the message on the page and the row on the server needn't
  // change at the same moment.
  await expect.poll(wasDeleted).toBe(false)
  expect(errors).toEqual([])
})
