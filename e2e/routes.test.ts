import type { Page } from "playwright-core"
import { afterAll, beforeAll, expect, test } from "vitest"
import { defaultMergeChoices } from "#model/snapshots/mergePlan.ts"
import { createAccount, openClient } from "../harness/testClient.ts"
import { startPage } from "../harness/testDevices.ts"
import {
  openApp,
  openPage,
  openReady,
  type TestApp,
  titleField,
  waitUntilSaved,
} from "./browser.ts"
import { openWithNotes } from "./seedNotes.ts"

let app: TestApp
let page: Page
/** The id of the home note. */
let home: string

beforeAll(async () => {
  app = await openApp()
  page = await openPage(await app.openDevice("Rita"), "/p/main")
  await waitUntilSaved(page)
  await page.waitForURL(/#\/o\/[0-9a-f-]{36}$/)
  home = page.url().slice(-36)
})
afterAll(() => app.close())

test("an address without a place opens the journal, and going back doesn't return to it", async () => {
  const device = await app.openDevice("Rita")
  const other = await openPage(device, "")
  await other.waitForURL(/\/app\/\?debug#\/journal$/)
  expect(await other.evaluate(() => history.length)).toBe(2)
  await device.close()
})

test.for([
  ["/calendar", "/journal"],
  ["/nowhere/at/all", "/journal"],
  ["/journal/2024-02-30", "/journal"],
  ["/journal/2024-02-29", "/journal/2024-02-29"],
  ["/p/main/b/b1", "/o/HOME/b/b1"],
  ["/o/main/z/b1", "/o/HOME"],
] as const)("%s leads to %s", async ([from, to]) => {
  await page.evaluate(path => {
    location.hash = path
  }, from)
  const expected = `?debug#${to.replace("HOME", home)}`
  await page.waitForFunction(end => location.href.endsWith(end), expected)
})

test("an address with a line in it follows a note that is merged or deleted elsewhere", async () => {
  const titles = ["Draft", "Plan", "Gone"]
  const { device, ids } = await openWithNotes(
    app,
    "Mia",
    titles.map(title => ({ title, lines: [`${title}, first`, `${title}, second`] })),
  )
  const { db } = app.server.store!
  const lineOf = (title: string) =>
    db
      .prepare<[string], string>("SELECT id FROM blocks WHERE object_id = ? ORDER BY sort_key")
      .pluck()
      .get(ids[title]!)!
  const other = await openClient(app.server, await createAccount(app.server, "Mia"))
  await startPage(other)
  const { data } = other
  const open = (title: string) => openReady(device, `/o/${ids[title]}/b/${lineOf(title)}`)
  const draft = await open("Draft")
  const zoomed = await openReady(device, `/o/${ids.Draft}/z/${lineOf("Draft")}`)
  const gone = await open("Gone")

  const before = await data.loadMergeSnapshot(ids.Draft!, ids.Plan!)
  const nothing = () => {}
  await data.mergeWithUndo(before, ids.Draft!, ids.Plan!, defaultMergeChoices, {
    captureWorkspace: () => null,
    remapWorkspace: nothing,
    restoreWorkspace: nothing,
    tellKeptTags: nothing,
  })
  await draft.waitForURL(new RegExp(`/o/${ids.Plan}/b/${lineOf("Draft")}$`))
  await zoomed.waitForURL(new RegExp(`/o/${ids.Plan}/z/`))
  expect(await titleField(draft).inputValue()).toBe("Plan")

  await data.trashUndoably(ids.Gone!)
  await data.deleteForever([ids.Gone!])
  await gone.waitForURL(/#\/journal$/)
  await other.close()
})
