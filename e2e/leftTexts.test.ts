/** Phones end hidden pages without a word; what stood in a field that makes something is there again. */
import type { Page } from "playwright-core"
import { afterAll, beforeAll, expect, test } from "vitest"
import { newCustomClass } from "#model/objects/classDefinitions.ts"
import { openApp, openNote, outline, type TestApp, waitUntilSaved } from "./browser.ts"
import { openWithNotes } from "./seedNotes.ts"

let app: TestApp

beforeAll(async () => {
  app = await openApp()
})
afterAll(() => app.close())

/**
 * Made once, so the note and the list of classes given to the account share the same id.
 */
const recipes = newCustomClass("b1f6a7de-6f0e-4b1c-9d0e-0f1f9c7c3a11", "Recipe", 1)

/**
 * Imitates a phone that ends a page in the background: it is told that it is hidden, then closed.
 * Whatever is to last must be kept by the time visibilitychange has been handled, as the capturing
 * listener stops pagehide before listeners added later or further down hear it.
 */
const endHidden = async (page: Page) => {
  await page.evaluate(() => {
    // An own property of the document hides the browser's value, so code that asks for the state
    // during the event reads "hidden".
    Object.defineProperty(document, "visibilityState", { value: "hidden" })
    document.dispatchEvent(new Event("visibilitychange"))
    // The page hears nothing of its end.
    addEventListener("pagehide", event => event.stopImmediatePropagation(), { capture: true })
  })
  await page.close()
}

test("a task and an option that are being typed outlive a page that ends while hidden", async () => {
  const notes = [{ title: "Soup", classId: recipes.id }]
  const { device, ids } = await openWithNotes(app, "Phone", notes, {}, [recipes])
  const open = async () => {
    const page = await openNote(device, ids.Soup)
    await page.locator(outline).getByText("A line").waitFor()
    return page
  }
  // The letter only works as a command while no text field has the focus, so this is called on a
  // freshly opened page.
  const quickAdd = async (page: Page) => {
    await page.keyboard.press("t")
    const field = page.getByRole("combobox", { name: "Quick add task" })
    await field.waitFor()
    return field
  }
  const newOption = (page: Page) => page.getByRole("textbox", { name: "New option" })

  const first = await open()
  await first.getByRole("button", { name: "Expand properties" }).click()
  await first.getByRole("button", { name: "Add property" }).click()
  await first.keyboard.type("Course")
  await first.getByRole("button", { name: "Multiple choice" }).click()
  // Filled in but not confirmed, so the option exists only as text in its field.
  await newOption(first).fill("Start")
  // The property itself must be saved, as the third page looks for it by name.
  await waitUntilSaved(first)
  await endHidden(first)

  const second = await open()
  // Ends in the middle of a word, with no wait between the typing and the end of the page.
  await (await quickAdd(second)).fill("Call the gar")
  await endHidden(second)

  const third = await open()
  const task = await quickAdd(third)
  // Polled, because the text may return a moment after the field appears.
  await expect.poll(() => task.inputValue()).toBe("Call the gar")
  await task.press("Enter")
  await task.waitFor({ state: "detached" })
  await third.getByRole("button", { name: "Expand properties" }).click()
  await third.getByRole("button", { name: "Property “Course”" }).click()
  await third.getByRole("menuitem", { name: "Edit property" }).click()
  // This text has outlived two pages, the second of which didn't open its field.
  await expect.poll(() => newOption(third).inputValue()).toBe("Start")
  await device.close()
})
