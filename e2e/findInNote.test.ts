/*
 * Drives find and replace in a note of 2,000 lines, on one page that `beforeAll` prepares and the
 * test then changes step by step. Results are read in two ways: from the counter of the find bar,
 * and from the ranges in `CSS.highlights`, which mark text without adding elements that a selector
 * could match. The note has to be saved and its first row drawn before any key is pressed.
 */
import type { Page } from "playwright-core"
import { afterAll, beforeAll, expect, test } from "vitest"
import {
  collectErrors,
  openApp,
  openPage,
  outline,
  type TestApp,
  waitUntilSaved,
} from "./browser.ts"
import { openWithNotes } from "./seedNotes.ts"

let app: TestApp
let page: Page
let errors: string[]

/**
 * The remainder is 3 at 3, 503, 1003 and 1503, which gives the 4 matches that the test counts, 500
 * lines apart.
 */
const lines = Array.from({ length: 2000 }, (_, index) =>
  index % 500 === 3 ? `Apple tree ${index}` : `Line ${index}`,
)

beforeAll(async () => {
  app = await openApp()
  const { device, ids } = await openWithNotes(app, "Ann", [{ title: "Long", lines }])
  page = await openPage(device, `/o/${ids.Long}`)
  errors = collectErrors(page)
  await waitUntilSaved(page)
  await page.locator(`${outline} [data-block-row]`).first().waitFor()
})
afterAll(() => app?.close())

/** The text that the marks of a highlight cover. */
const marked = (name: string): Promise<string[]> =>
  page.evaluate(
    key => [...(CSS.highlights.get(key) ?? [])].map(range => (range as Range).toString()),
    name,
  )

const currentTop = (): Promise<number | undefined> =>
  page.evaluate(() => {
    const [range] = CSS.highlights.get("note-find-current") ?? []
    return (range as Range | undefined)?.getBoundingClientRect().top
  })

/**
 * Without a current match the top counts as -1, which is out of range, so a poll simply goes on.
 */
const isInSight = async () => {
  const top = (await currentTop()) ?? -1
  return top > 100 && top < 650
}

test("matches far away are marked, come into sight and are replaced in one step", async () => {
  await page.keyboard.press("Control+f")
  await page.getByRole("textbox", { name: "Find" }).waitFor()
  const count = page.locator("[data-find-count]")
  await page.keyboard.type("apple")
  await expect.poll(() => count.innerText()).toBe("1 of 4")
  await expect.poll(() => marked("note-find-current")).toEqual(["Apple"])
  for (const place of ["2 of 4", "3 of 4", "4 of 4", "1 of 4"]) {
    await page.keyboard.press("Enter")
    await expect.poll(() => count.innerText()).toBe(place)
    await expect.poll(isInSight).toBe(true)
  }
  // Goes backwards from the first match, so the place that must come into sight is at the other
  // end again.
  await page.keyboard.press("Shift+Enter")
  await expect.poll(isInSight).toBe(true)
  await page.keyboard.press("Control+h")
  await page.keyboard.type("Pear")
  await page.keyboard.press("Enter")
  await expect.poll(() => count.innerText()).toBe("1 of 3")
  await page.keyboard.press("Control+Enter")
  await expect.poll(() => count.innerText()).toBe("No results")
  // One undo brings back the three that were replaced together, but not the one replaced before
  // them: 3 matches, not 4.
  await page.getByRole("button", { name: "Undo" }).click()
  await expect.poll(() => count.innerText()).toBe("1 of 3")
  await page.keyboard.press("Escape")
  await expect.poll(() => marked("note-find")).toEqual([])
  expect(errors).toEqual([])
})
