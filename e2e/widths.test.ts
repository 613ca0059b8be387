/** The main pages in windows as wide as those of laptops, with the scroll bars of a mouse. */
import { afterAll, beforeAll, expect, test } from "vitest"
import { classIds } from "#model/objects/builtinClasses.ts"
import { openApp, openReady, type TestApp } from "./browser.ts"
import { openWithNotes } from "./seedNotes.ts"

let app: TestApp
beforeAll(async () => {
  app = await openApp({}, { hasScrollBars: true })
})
afterAll(() => app?.close())

const long = "What a rather long title says about the note that it was given to"

/** For each page an element that shows that it is loaded. */
const screens: Readonly<Record<string, string>> = {
  "/notes": "table",
  "/journal": "[data-outline]",
  "/tasks?s=all": "[data-task-row]",
  "/search?q=long": "[data-search-hit], main a",
  "/trash": "main h1",
  "/templates": "main h1",
  "/shortcuts": "main kbd",
  "/health-check": "main h1",
}

test("nothing but a wide table and a row of lists scrolls sideways", async () => {
  const notes = Array.from({ length: 40 }, (_, index) => ({
    title: `${long} ${index}`,
    classId: index % 2 ? classIds.task : classIds.book,
    lines: [long.repeat(4)],
  }))
  const { device } = await openWithNotes(app, "Wide", notes)
  const page = await openReady(device)
  const scrollers = () =>
    page.evaluate(() =>
      [...document.querySelectorAll<HTMLElement>("body, body *")]
        .filter(element => {
          const isScroller = /auto|scroll/.test(getComputedStyle(element).overflowX)
          return isScroller && element.scrollWidth > element.clientWidth + 1 && element.clientWidth
        })
        .map(element => element.outerHTML.slice(0, 99)),
    )
  for (const [place, sign] of Object.entries(screens)) {
    await page.evaluate(hash => {
      location.hash = hash
    }, place)
    await page.locator(sign).first().waitFor()
    for (const width of [1280, 1024, 900]) {
      await page.setViewportSize({ width, height: 720 })
      const isRow = (html: string) =>
        width < 1280 && /^<[^>]+(?:data-table-view|task-sections)/.test(html)
      const found = async () => (await scrollers()).filter(html => !isRow(html))
      await expect.poll(found, { message: `${place} at ${width}` }).toEqual([])
    }
  }
})

test("on an upright tablet the right panel folds the sidebar, which the user can open again", async () => {
  const device = await app.openDevice("Tablet", { viewport: { width: 768, height: 1024 } })
  const page = await openReady(device)
  const sidebar = page.locator("[data-slot=sidebar]")
  const isOpen = (state: string) => sidebar.and(page.locator(`[data-state=${state}]`)).waitFor()
  await isOpen("expanded")
  await page.getByRole("button", { name: "Open the right panel" }).click()
  await isOpen("collapsed")
  await sidebar.getByRole("button", { name: "Show or hide the sidebar" }).click()
  await isOpen("expanded")
})
