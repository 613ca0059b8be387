/** Text in a field is kept, however the user leaves it. */
import type { Locator, Page } from "playwright-core"
import { afterAll, beforeAll, expect, test, vi } from "vitest"
import { newCustomClass } from "#model/objects/classDefinitions.ts"
import {
  goTo,
  openApp,
  openNote,
  openReady,
  outline,
  type TestApp,
  waitUntilSaved,
} from "./browser.ts"
import { seedNotes, shareDevice, waitForNotes } from "./seedNotes.ts"

let app: TestApp

beforeAll(async () => {
  app = await openApp()
})
afterAll(() => app.close())

const showNotes = shareDevice(() => app)

const recipes = newCustomClass("b1f6a7de-6f0e-4b1c-9d0e-0f1f9c7c3a11", "Recipe", 1)

const endHidden = async (page: Page) => {
  await page.evaluate(() => {
    Object.defineProperty(document, "visibilityState", { value: "hidden" })
    document.dispatchEvent(new Event("visibilitychange"))
    // Hides the event that tells the page that it is being closed.
    addEventListener("pagehide", event => event.stopImmediatePropagation(), { capture: true })
  })
  await page.close()
}

test("a task and an option that are being typed outlive a page that ends while hidden", async () => {
  const { name, device, page: first } = await showNotes([{ title: "Recipes" }])
  const notes = [{ title: "Soup", classId: recipes.id, lines: ["Leek"] }]
  const ids = await seedNotes(app, name, notes, [recipes])
  await waitForNotes(first, ids)
  const open = async () => {
    const page = await openNote(device, ids.Soup)
    await page.locator(outline).getByText("Leek").waitFor()
    return page
  }
  const quickAdd = async (page: Page) => {
    await page.keyboard.press("t")
    const field = page.getByRole("combobox", { name: "Quick add task" })
    await field.waitFor()
    return field
  }
  const newOption = (page: Page) => page.getByRole("textbox", { name: "New option" })

  await goTo(first, `/o/${ids.Soup}`)
  await first.locator(outline).getByText("Leek").waitFor()
  await first.getByRole("button", { name: "Expand properties" }).click()
  await first.getByRole("button", { name: "Add property" }).click()
  await first.keyboard.type("Course")
  await first.getByRole("button", { name: "Multiple choice" }).click()
  await newOption(first).fill("Start")
  await waitUntilSaved(first)
  await endHidden(first)

  const second = await open()
  await (await quickAdd(second)).fill("Call the gar")
  await endHidden(second)

  const third = await open()
  const task = await quickAdd(third)
  await expect.poll(() => task.inputValue()).toBe("Call the gar")
  await task.press("Enter")
  await task.waitFor({ state: "detached" })
  await third.getByRole("button", { name: "Expand properties" }).click()
  await third.getByRole("button", { name: "Property “Course”" }).click()
  await third.getByRole("menuitem", { name: "Edit property" }).click()
  await expect.poll(() => newOption(third).inputValue()).toBe("Start")
})

type Open = (page: Page) => Promise<Locator>

/** Presses the button that opens the field, unless it is open already. */
const fieldBehind =
  (button: string | RegExp, name: string): Open =>
  async page => {
    const field = page.getByRole("textbox", { name, exact: true })
    const opener = page.getByRole("button", { name: button, exact: true })
    await field.or(opener).first().waitFor()
    if (!(await field.isVisible())) await opener.click()
    await field.waitFor()
    return field
  }

const aliasField: Open = async page => {
  const more = page.getByRole("button", { name: "Expand properties" })
  const add = page.getByRole("button", { name: "Add an alias" })
  await more.or(add).first().waitFor()
  if (!(await add.isVisible())) await more.click()
  return fieldBehind("Add an alias", "Aliases")(page)
}

const isStored = (page: Page, text: string) =>
  page.evaluate(wanted => {
    type Shown = { getState(): { objects: ReadonlyMap<string, unknown> } }
    const { objects } = (globalThis as unknown as { __outline: Shown }).__outline.getState()
    return [...objects.values()].some(object => JSON.stringify(object).includes(wanted))
  }, text)

test.each<[string, string, Open, "stored" | "in the field"]>([
  ["An alias", "", aliasField, "stored"],
  ["A new task", "/tasks", fieldBehind("New task", "New task"), "stored"],
  ["A new tag", "/notes?type=RootTag", fieldBehind("New tag", "New tag"), "in the field"],
  ["A new note", "/notes", fieldBehind(/^New note/, "Title of the new note"), "in the field"],
])("%s that is being typed outlives its field", async (what, place, open, kept) => {
  const shared = await showNotes([{ title: "Soup" }])
  const { device, ids } = shared
  const route = place || `/o/${ids.Soup}`
  let { page } = shared
  await goTo(page, route)
  await waitUntilSaved(page)
  const ways: Readonly<Record<string, () => Promise<unknown>>> = {
    Anise: () => page.mouse.click(1180, 620),
    Basil: async () => {
      await goTo(page, "/trash")
      await page.getByRole("heading", { name: "Trash" }).waitFor()
      await goTo(page, route)
    },
    Curry: () => page.reload(),
    Dill: async () => {
      await endHidden(page)
      page = await openReady(device, route, "main")
    },
  }
  // The device may still know the texts of the test before.
  const textWith = (word: string) => `${what} like ${word}`
  for (const [word, leave] of Object.entries(ways)) {
    const text = textWith(word)
    // The field of the text before may just be closing.
    await vi.waitFor(async () => (await open(page)).fill(text, { timeout: 2000 }), 45_000)
    await leave()
    await waitUntilSaved(page)
    if (kept === "stored") await expect.poll(() => isStored(page, text)).toBe(true)
    else await expect.poll(async () => (await open(page)).inputValue()).toBe(text)
  }
  const field = await open(page)
  await field.fill(textWith("Elder"))
  await field.press("Escape")
  await field.waitFor({ state: "detached" })
  expect(await (await open(page)).inputValue()).toBe("")
  expect(await isStored(page, textWith("Elder"))).toBe(false)
})
