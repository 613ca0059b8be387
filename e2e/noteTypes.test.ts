/*
 * Drives the app in a real browser to check note types, their properties and the quick way to a
 * new note. One app is started before the tests and closed after them, and each test seeds its own
 * notes under a name of its own, with the same Recipe type. Opening a second device under a test's
 * name shows what has reached the server. The steps build on each other, so each one waits for
 * something visible before the next key is sent.
 */
import type { Page } from "playwright-core"
import { afterAll, beforeAll, expect, test } from "vitest"
import { newCustomClass } from "#model/objects/classDefinitions.ts"
import {
  collectErrors,
  openApp,
  openNote,
  outline,
  type TestApp,
  waitUntilSaved,
} from "./browser.ts"
import { openWithNotes } from "./seedNotes.ts"

let app: TestApp

beforeAll(async () => {
  app = await openApp()
})
afterAll(() => app.close())

const recipes = newCustomClass("b1f6a7de-6f0e-4b1c-9d0e-0f1f9c7c3a10", "Recipe", 1)

/**
 * The button is found by its name, typographic quotes included, so the properties must be expanded
 * before this is called.
 */
const openSettings = async (page: Page, name: string) => {
  await page.getByRole("button", { name: `Property “${name}”` }).click()
  await page.getByRole("menuitem", { name: "Edit property" }).click()
}

test("a property made under a title has its values on every device, and says who loses one", async () => {
  const { device, ids } = await openWithNotes(
    app,
    "Cook",
    [
      { title: "Soup", classId: recipes.id },
      { title: "Bread", classId: recipes.id },
    ],
    {},
    [recipes],
  )
  // The empty function only satisfies the compiler. A promise runs its callback at once, so load
  // is the real resolver before the route can use it.
  let load = () => {}
  const isWanted = new Promise<void>(resolve => {
    load = resolve
  })
  // Must be set before the note is opened, or the scripts could load before they are held back.
  // Each matching request waits until load is called.
  await device.route(/\/later-[^/]+\.js$/, async route => {
    await isWanted
    await route.continue()
  })
  const page = await openNote(device, ids.Soup)
  const errors = collectErrors(page)
  await page.getByRole("button", { name: "Expand properties" }).click()
  await page.getByRole("button", { name: "Add property" }).click()
  // Letters that are typed while the form is loading belong to the name.
  await page.keyboard.type("Course")
  load()
  await page.getByRole("textbox", { name: "Property name" }).press("Enter")
  // Enter in the name leads on to the choice of kind, with the focus on text. Waiting for that
  // focus shows that the name was accepted.
  await page.locator("[data-add-property] [data-kind=text]:focus").waitFor()
  await page.getByRole("button", { name: "Multiple choice" }).click()
  await page.getByRole("textbox", { name: "New option" }).waitFor()
  for (const option of ["Starter", "Main"]) {
    await page.keyboard.type(option)
    await page.keyboard.press("Enter")
  }
  await page.keyboard.press("Escape")

  const course = page.locator("[data-property]").filter({ hasText: "Course" })
  await course.locator("[data-label-picker]").click()
  // The options are picked in another order than they were made in, and Vegan isn't among them
  // yet, so Enter creates it. The chips on the other device then read Starter, Main, Vegan, which
  // is the order of the options and not the order of picking.
  for (const option of ["Main", "Starter", "Vegan"]) {
    await page.keyboard.type(option)
    await page.keyboard.press("Enter")
  }
  await course.getByText("Vegan").waitFor()
  await page.keyboard.press("Escape")
  await waitUntilSaved(page)

  const other = await app.openDevice("Cook")
  const there = await openNote(other, ids.Soup)
  await there.getByRole("button", { name: "Expand properties" }).click()
  const chips = there.locator("[data-property] [data-label-chip]")
  await chips.filter({ hasText: "Vegan" }).waitFor()
  expect(await chips.allInnerTexts()).toEqual(["Starter", "Main", "Vegan"])

  await openSettings(page, "Course")
  await page.getByRole("radio", { name: "Single choice" }).click()
  const question = page.getByRole("alertdialog")
  await question.getByText("1 note has more than one choice").waitFor()
  await question.getByRole("button", { name: "Allow one choice" }).click()
  await question.waitFor({ state: "detached" })
  // The chips belong to the other device, so their disappearance also shows that the change was
  // synced. Of the three values the one whose option comes first is kept, Starter, although Main
  // was picked first.
  await chips.filter({ hasText: "Vegan" }).waitFor({ state: "detached" })
  expect(await chips.allInnerTexts()).toEqual(["Starter"])

  // Escape closes the settings and discards the new name.
  await page.getByRole("textbox", { name: "Property name" }).fill("Given up")
  await page.keyboard.press("Escape")
  await page.getByRole("button", { name: "Property “Course”" }).waitFor()
  expect(errors).toEqual([])
  await device.close()
  await other.close()
})

test("a new type is taken back by undo as long as its name is untouched, and Escape leaves its settings", async () => {
  const { device, ids } = await openWithNotes(app, "Collector", [{ title: "Bread" }], {}, [recipes])
  const page = await openNote(device, ids.Bread)
  await page.getByRole("button", { name: "Expand properties" }).click()
  await page.locator("[data-property=type]").hover()
  await page.getByRole("button", { name: "Type settings" }).click()
  await page.getByRole("dialog").getByRole("button", { name: "Note types" }).last().click()
  const name = page.getByRole("textbox", { name: "Type name" })
  const add = page.getByRole("button", { name: "New type" })
  await add.click()
  await name.waitFor()
  // The name is still as it was given, so undo removes the whole type and not a letter. The next
  // press then makes a fresh one.
  await page.keyboard.press("Control+z")
  await add.click()
  await name.fill("Plant")
  await page.keyboard.press("Enter")
  // Enter has to take the focus out of the name, so that the Escape below leaves the dialog. The
  // focus may move a little later, hence the polling.
  await expect.poll(() => name.evaluate(field => field.matches(":focus"))).toBe(false)
  await page.keyboard.press("Escape")
  await page.getByRole("dialog").waitFor({ state: "detached" })
})

test("a new note is a key, a title and Enter away, and is written in at once", async () => {
  const { device, ids } = await openWithNotes(app, "Quick", [{ title: "Bread" }], {}, [recipes])
  const page = await openNote(device, ids.Bread)
  await page.locator(outline).getByText("A line").waitFor()
  await page.keyboard.press("n")
  const title = page.getByRole("textbox", { name: "Title of the new note" })
  await title.fill("Apple")
  // After pressing a type, keys still go to the title.
  await page.getByRole("radio", { name: "Concept" }).click()
  // Shift+Tab changes the type and leaves the focus in the title: the letters that follow complete
  // “Apple cake”, and the button offers a Recipe although Concept was pressed.
  await page.keyboard.press("Shift+Tab")
  await page.keyboard.type(" cake")
  await page.getByRole("button", { name: "Create Recipe “Apple cake”" }).waitFor()
  await page.keyboard.press("Enter")
  await page.keyboard.type("Peel the apples")
  await page.locator(outline).getByText("Peel the apples").waitFor()
  await page.getByRole("button", { name: "Expand properties" }).click()
  await page.getByRole("button", { name: "Property “Tags”" }).waitFor()

  await page.keyboard.press("Escape")
  await page.getByRole("button", { name: "New note" }).click()
  // Written in lower case on purpose, since “bread” has to be recognized as the existing “Bread”.
  // Enter then opens that note instead of creating a second one.
  await title.fill("bread")
  await page.getByText("This note exists already", { exact: true }).waitFor()
  await page.keyboard.press("Enter")
  await page.locator(outline).getByText("A line").waitFor()
  expect(page.url()).toContain(ids.Bread)
  await title.waitFor({ state: "detached" })
  // The next Enter is typed into the note, and doesn't press the button again.
  await page.keyboard.press("Enter")
  await page.keyboard.type("Rye: ")
  await page.locator(outline).getByText("Rye: ").waitFor()
  await device.close()
})
