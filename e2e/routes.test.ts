import type { Page } from "playwright-core"
import { afterAll, beforeAll, expect, test } from "vitest"
import { openApp, openPage, type TestApp, waitUntilSaved } from "./browser.ts"

let app: TestApp
let page: Page
/** Of the home note. */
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
  await page.waitForFunction(end => location.href.endsWith(end), expected, { timeout: 5000 })
})
