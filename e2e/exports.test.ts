/** Exported files. */
import { readFile } from "node:fs/promises"
import type { Page } from "playwright-core"
import { afterAll, beforeAll, expect, test } from "vitest"
import { openApp, openNote, outline, type TestApp } from "./browser.ts"
import { drawPicture } from "./mediaFiles.ts"
import { openWithNotes } from "./seedNotes.ts"

let app: TestApp

beforeAll(async () => {
  app = await openApp()
})
afterAll(() => app?.close())

const addPictures = async (page: Page, widths: readonly number[]) => {
  await page.locator("[data-outline-tail]").first().click()
  // Must be requested before the click that opens the chooser, or the event could pass unheard. It
  // is awaited only once the pictures are drawn.
  const chooser = page.waitForEvent("filechooser")
  await page.keyboard.type("/Image")
  await page.locator("[data-suggest] [role=option]").getByText("Image", { exact: true }).click()
  const pictures = []
  for (const width of widths) pictures.push(await drawPicture(page, width, 40))
  await (await chooser).setFiles(pictures)
  // Counts all pictures in the outline, so the note must have none before. Being shown doesn't
  // mean being uploaded.
  await expect.poll(() => page.locator(`${outline} img`).count()).toBe(widths.length)
}

const openDataSettings = async (page: Page, name: string) => {
  await page.getByRole("button", { name }).first().click()
  await page.getByRole("menuitem", { name: "Settings" }).click()
  await page.locator("[data-settings-nav]").getByText("Data", { exact: true }).click()
}

/**
 * Oldest first and for all users of the shared server. The first test therefore reads entry 0, and
 * the later one takes the last two.
 */
const exportJobs = () =>
  app.server
    .store!.db.prepare<[], { status: string; counts: string; error: string }>(
      "SELECT status, counts, error FROM export_jobs ORDER BY created_at",
    )
    .all()

test("an export waits for the pictures that are still on their way", async () => {
  const { device, ids } = await openWithNotes(app, "Ann", [{ title: "Trip" }])
  await device.route(/\/api\/assets\/.*\/content$/, async (route, request) => {
    // Holds back each upload by 700 ms, so the export is asked for while pictures may still be
    // under way. All six must be counted nevertheless.
    if (request.method() === "PUT") await new Promise(resolve => setTimeout(resolve, 700))
    await route.continue()
  })
  const page = await openNote(device, ids.Trip)
  await addPictures(page, [100, 110, 120, 130, 140, 150])
  await openDataSettings(page, "Ann")
  await page.locator("[data-export-start]").click()
  await page.locator("[data-export-download]").waitFor()
  expect(JSON.parse(exportJobs()[0]!.counts)).toMatchObject({ assets: 6 })
})

test("an export tells what it would lack, and may be repeated then", async () => {
  const { device, ids } = await openWithNotes(app, "Eve", [{ title: "Trip" }, { title: "Other" }])
  // Refuses each file that has a size, so both pictures stay on the device while other requests go
  // through.
  await device.route(/\/api\/assets\/presign$/, (route, request) =>
    request.postDataJSON().size > 0 ? route.fulfill({ status: 413, json: {} }) : route.continue(),
  )
  const page = await openNote(device, ids.Trip)
  await addPictures(page, [100, 110])
  await openDataSettings(page, "Eve")
  await page.locator("[data-export-start]").click()
  const question = page.locator("[data-export-unsent]")
  await question.getByText("2 files are only on this device").waitFor()
  // Two files are lacking but they belong to one note, which is listed once.
  expect(await question.getByRole("listitem").allInnerTexts()).toEqual(["Trip"])
  if (process.env.SHOTS) await page.screenshot({ path: `${process.env.SHOTS}/unsent.png` })
  await page.getByRole("button", { name: "Export anyway" }).click()
  await page.getByText("It lacks what hadn’t reached the server").waitFor()
  if (process.env.SHOTS) await page.screenshot({ path: `${process.env.SHOTS}/lacking.png` })

  // Has to be the same pattern as above for the route to go. From here on the pictures can be
  // sent, so the next export is complete.
  await device.unroute(/\/api\/assets\/presign$/)
  await page.locator("[data-export-start]").click()
  await page.getByText("You can export again from").waitFor()
  expect(await page.getByText("It lacks what hadn’t").count()).toBe(0)
  // The incomplete export is given up as "expired" once the complete one exists.
  expect(exportJobs().slice(-2)).toMatchObject([
    { status: "expired", error: "incomplete" },
    { status: "done", error: null },
  ])
})

test("a first visit whose connection ends soon gives out what it has, and says what it lacks", async () => {
  // "Far" is never opened while the connection lasts, so its lines don't get to the device that
  // way.
  const notes = [{ title: "Near", lines: ["Passport"] }, { title: "Far" }]
  const { device, ids } = await openWithNotes(app, "Ivy", notes)
  // Code that is only loaded when the browser is idle is still missing.
  await device.addInitScript(() => {
    // Returns a handle but never runs the callback. As an init script it is in place before the
    // page's own code.
    globalThis.requestIdleCallback = () => 0
  })
  const page = await openNote(device, ids.Near)
  const more = page.getByRole("button", { name: "More", exact: true })
  const exportItem = page.getByRole("menuitem", { name: "Export as Markdown" })
  await more.click()
  // The menu and the notifications are waited for while the server still answers, because the
  // steps after the cut rely on both.
  await exportItem.waitFor()
  await page.keyboard.press("Escape")
  await page.getByRole("region", { name: "Notifications" }).waitFor({ state: "attached" })
  await app.server.stop()
  await device.setOffline(true)

  const download = page.waitForEvent("download")
  await more.click()
  await exportItem.click()
  expect(await readFile(await (await download).path(), "utf8")).toContain("- Passport")
  const missing = "This part of the app isn’t on this device yet"
  await page.locator(outline).getByText("Passport").click()
  // Escape leaves the text editing first, so the copy shortcut concerns the line as a whole and
  // needs code that hasn't been loaded.
  for (const key of ["Escape", "ControlOrMeta+c"]) await page.keyboard.press(key)
  await page.getByText(missing).waitFor()
  // Changing only the hash keeps the document loaded; a real navigation would need the stopped
  // server.
  await page.evaluate(`location.hash = "#/o/${ids.Far}"`)
  await page.locator("[data-offline-uncached-notice]").waitFor()
  await more.click()
  await exportItem.click()
  // Here the note's content is lacking, not the app's code, hence a different message from the one
  // above.
  await page.getByText("Part of this note isn’t on this device yet").waitFor()

  await page.keyboard.press("ControlOrMeta+p")
  const notice = page.locator("[data-module-load-error]")
  await notice.getByText(missing).waitFor()
  if (process.env.SHOTS) await page.screenshot({ path: `${process.env.SHOTS}/firstVisit.png` })
  // The server has to be back before Retry is clicked. Retry then opens the print dialog itself,
  // without a second key press.
  await app.server.restart()
  await device.setOffline(false)
  await notice.getByRole("button", { name: "Retry" }).click()
  await page.locator("[data-print-dialog]").waitFor()
})
