/** What the keyboard reaches, and what a screen reader says of it. */
import type { Page } from "playwright-core"
import { afterAll, afterEach, beforeAll, expect, test } from "vitest"
import {
  accessProblems,
  collectErrors,
  openApp,
  openNote,
  outline,
  type TestApp,
  writeLine,
} from "./browser.ts"
import { openWithNotes, type SeededDevice } from "./seedNotes.ts"

let app: TestApp
let page: Page
let ids: SeededDevice["ids"]
let errors: string[]

beforeAll(async () => {
  app = await openApp()
  const notes = [{ title: "Garden", lines: ["Soil", "Seeds"] }]
  const seeded = await openWithNotes(app, "Gardener", notes)
  ids = seeded.ids
  page = await openNote(seeded.device, ids.Garden)
  errors = collectErrors(page)
})
afterAll(() => app?.close())
afterEach(() => expect(errors).toEqual([]))

/** What a screen reader would say of what has the focus. */
const focused = () =>
  page.evaluate(() => {
    const { activeElement } = document
    const role = activeElement?.ariaRoleDescription ?? activeElement?.role
    return `${activeElement?.ariaLabel}: ${role}`
  })

const expectFocus = (expected: string) => expect.poll(focused).toBe(expected)

const press = async (...keys: string[]) => {
  for (const key of keys) await page.keyboard.press(key)
}

test("selected lines have the focus and say what they are, and that they are gone", async () => {
  await writeLine(page, "()")
  await press("Space")
  await page.keyboard.type("Water the plants")
  await press("Enter", "Escape", "ArrowUp")
  await expectFocus("Water the plants: Task")
  expect(await accessProblems(page)).toEqual([])
  await press("ArrowUp")
  await expectFocus("Seeds: Text")
  // Also where they are drawn anew.
  await press("Tab")
  await expectFocus("Seeds: Text")
  await press("t")
  await expectFocus("Seeds: To-do")
  await press("t")
  await expectFocus("Seeds, done: To-do")
  await press("Shift+ArrowUp")
  await expectFocus("Soil, 2 blocks selected: Text")
  await press("Backspace")
  await page.getByText("2 blocks deleted").waitFor({ state: "attached" })
  await press("Escape", "Control+z", "Control+z", "Escape", "Escape")
  expect(await page.evaluate(() => document.activeElement === document.body)).toBe(true)
  // From nowhere back into the text.
  await press("Enter")
  await page.locator(`${outline} .ProseMirror-focused`).waitFor()
})
