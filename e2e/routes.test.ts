/*
 * Checks where addresses lead: incomplete or invalid ones are redirected, and open pages follow a
 * note that another client merges or deletes. The tests share one device and its page. The app is
 * opened first, then the device, and the id of the home note is read from the address at which the
 * page ends up, since expected addresses are built from it.
 */
import type { Page } from "playwright-core"
import { afterAll, beforeAll, expect, test } from "vitest"
import { defaultMergeChoices } from "#model/snapshots/mergePlan.ts"
import { createAccount, openClient } from "../harness/testClient.ts"
import { startPage } from "../harness/testDevices.ts"
import { openForAllTests } from "./beginAnew.ts"
import {
  goTo,
  openApp,
  openPage,
  openReady,
  type TestApp,
  titleField,
  waitUntilSaved,
} from "./browser.ts"
import { seedNotes, waitForNotes } from "./seedNotes.ts"

let app: TestApp
let page: Page
/** The id of the home note. */
let home: string

beforeAll(async () => {
  app = await openApp()
})
openForAllTests(async () => {
  const device = await app.openDevice("Rita", { isShared: true })
  page = await openPage(device, "/p/main")
  await waitUntilSaved(page)
  // A UUID has 36 characters, so the end of the address is the id to which `/p/main` was resolved.
  await page.waitForURL(/#\/o\/[0-9a-f-]{36}$/)
  home = page.url().slice(-36)
  return device
})
afterAll(() => app.close())

test("an address without a place opens the journal, and going back doesn't return to it", async () => {
  const other = await openPage(page.context(), "")
  await other.waitForURL(/\/app\/\?debug#\/journal$/)
  // A redirect that added an entry, instead of replacing the one of the empty address, would make
  // this larger.
  expect(await other.evaluate(() => history.length)).toBe(2)
  await other.close()
})

// 2024 is a leap year, so 29 February stays and 30 February falls back to the journal. HOME is
// filled in within the test, as the id isn't known yet when this table is read.
test.for([
  ["/calendar", "/journal"],
  ["/nowhere/at/all", "/journal"],
  ["/journal/2024-02-30", "/journal"],
  ["/journal/2024-02-29", "/journal/2024-02-29"],
  ["/p/main/b/b1", "/o/HOME/b/b1"],
  ["/o/main/z/b1", "/o/HOME"],
] as const)("%s leads to %s", async ([from, to]) => {
  await goTo(page, from)
  const expected = `?debug#${to.replace("HOME", home)}`
  await page.waitForFunction(end => location.href.endsWith(end), expected)
})

test("an address with a line in it follows a note that is merged or deleted elsewhere", async () => {
  const titles = ["Draft", "Plan", "Gone"]
  const ids = await seedNotes(
    app,
    "Rita",
    titles.map(title => ({ title, lines: [`${title}, first`, `${title}, second`] })),
  )
  const { db } = app.server.store!
  // `get` returns just the first row, so this is the top line of the note, such as "Plan, first".
  const lineOf = (title: string) =>
    db
      .prepare<[string], string>("SELECT id FROM blocks WHERE object_id = ? ORDER BY sort_key")
      .pluck()
      .get(ids[title]!)!
  const other = await openClient(app.server, await createAccount(app.server, "Rita"))
  await startPage(other)
  const { data } = other
  const open = async (title: string) => {
    await goTo(page, `/o/${ids[title]}/b/${lineOf(title)}`)
    await expect.poll(() => titleField(page).inputValue()).toBe(title)
  }
  const zoomed = await openReady(page.context(), `/o/${ids.Draft}/z/${lineOf("Draft")}`)
  // Both changes below are meant to reach a page that already has the notes.
  await waitForNotes(page, ids)
  await open("Draft")

  const before = await data.loadMergeSnapshot(ids.Draft!, ids.Plan!)
  await data.mergeWithUndo(before, ids.Draft!, ids.Plan!, defaultMergeChoices)
  await page.waitForURL(new RegExp(`/o/${ids.Plan}/b/${lineOf("Draft")}$`))
  await zoomed.waitForURL(new RegExp(`/o/${ids.Plan}/z/`))
  expect(await titleField(page).inputValue()).toBe("Plan")

  await open("Gone")
  await data.trashUndoably(ids.Gone!)
  await data.deleteForever([ids.Gone!])
  await page.waitForURL(/#\/journal$/)
  await other.close()
  await zoomed.close()
})
