/*
 * Goes through the menu of a block in a seeded note: deleting a selection and undoing that,
 * copying a reference or the text, changing the style and moving the block away. The one test is a
 * single chain, in which later steps build on the note that earlier ones have left, and at its end
 * no error may have been collected.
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

beforeAll(async () => {
  app = await openApp()
  const notes = [{ title: "Menu", lines: ["one", "two", "three", "four"] }]
  const permissions = ["clipboard-read", "clipboard-write"]
  const { device, ids } = await openWithNotes(app, "Ann", notes, { permissions })
  page = await openPage(device, `/o/${ids.Menu}`)
  // Listening starts once the page has loaded, so what fails before that isn't in the list.
  errors = collectErrors(page)
  await waitUntilSaved(page)
  await page.locator(`${outline} [data-block-row]`).first().waitFor()
})
// If `openApp` fails there is no app to close, and `?.` keeps a second error from following the
// first.
afterAll(() => app?.close())

const texts = () => page.locator(`${outline} [data-block-text]`).allInnerTexts()

const openMenuOf = (text: string) =>
  page
    .locator(`${outline} [data-block-row]`)
    .filter({ hasText: text })
    .locator("[data-bullet]")
    .click({ button: "right" })

const item = (name: string | RegExp) => page.getByRole("menuitem", { name })

test("the menu acts on all selected blocks, or on the one that was pressed", async () => {
  await page.locator(`${outline} [data-block-text]`).first().click()
  await page.keyboard.press("Escape")
  // Escape turns from the text to the block itself, and each press adds the one below: two blocks,
  // then three.
  await page.keyboard.press("Shift+ArrowDown")
  await page.keyboard.press("Shift+ArrowDown")
  await openMenuOf("two")
  await item("Delete 3 blocks").click()
  await expect.poll(texts).toEqual(["four"])
  await page.keyboard.press("Control+z")
  await expect.poll(texts).toEqual(["one", "two", "three", "four"])

  await openMenuOf("four")
  await item("Copy block reference").click()
  await expect.poll(() => page.evaluate("navigator.clipboard.readText()")).toMatch(/^\(\(.+\)\)$/)
  await openMenuOf("four")
  await item("Block style").hover()
  await item(/^Heading 2/).waitFor()
  await item(/^Heading 2/).click()
  await page.locator(`${outline} [data-kind=h2]`).waitFor()

  await openMenuOf("four")
  await item(/^Copy (Ctrl|⌘)/).click()
  await expect.poll(() => page.evaluate("navigator.clipboard.readText()")).toBe("- ## four")
  await openMenuOf("four")
  await item("Move to").hover()
  await item("reference").click()
  await expect.poll(texts).toEqual(["one", "two", "three"])
  expect(errors).toEqual([])
})
