/** Using the application by keyboard, and what a screen reader says. */
import type { CDPSession, Locator, Page } from "playwright-core"
import { afterAll, afterEach, beforeAll, expect, test } from "vitest"
import { classIds } from "#model/objects/builtinClasses.ts"
import { openForAllTests } from "./beginAnew.ts"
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
})
openForAllTests(async () => {
  const notes = [
    { title: "Garden", lines: ["Soil", "Seeds"] },
    { title: "Plan", lines: ["Fence"] },
    { title: "Paths", lines: [{ to: "Garden" }] },
    { title: "Buy milk", classId: classIds.task },
    { title: "Buy eggs", classId: classIds.task },
    { title: "Compost", classId: classIds.concept },
  ]
  const seeded = await openWithNotes(app, "Gardener", notes, { isShared: true })
  ids = seeded.ids
  page = await openNote(seeded.device, ids.Garden)
  errors = collectErrors(page)
  return seeded.device
})
afterAll(() => app?.close())
afterEach(() => expect(errors).toEqual([]))

/** What a screen reader would say about the focused element. */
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
  // Also when the row is drawn again.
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
  // Enter puts the caret back into the text.
  await press("Enter")
  await page.locator(`${outline} .ProseMirror-focused`).waitFor()
})

test("the outline has headings and levels, and its controls say which line they are about", async () => {
  await go(`/o/${ids.Plan}`, "Fence")
  await writeLine(page, "## Beds")
  await press("Enter", "Tab")
  await page.keyboard.type("[] Sow beans")
  await press("Enter", "Enter")
  await page.keyboard.type("> Rain makes the garden")
  await press("Escape")
  const lines = page.locator(outline)
  await lines.getByRole("heading", { name: "Beds", level: 2 }).waitFor()
  await lines.getByRole("checkbox", { name: "Mark as done: Sow beans", checked: false }).waitFor()
  await lines.getByRole("button", { name: "Zoom in: Sow beans" }).waitFor({ state: "detached" })
  await lines.getByRole("blockquote").waitFor()
  const inner = lines.getByRole("listitem").filter({ hasText: "Beds" }).getByRole("list")
  expect(await inner.getByRole("listitem").first().innerText()).toContain("Sow beans")
  await lines.getByRole("button", { name: "Fold: Beds", expanded: true }).click()
  await lines.getByRole("button", { name: "Unfold: Beds", expanded: false }).waitFor()
  expect(await accessProblems(page)).toEqual([])
})

const go = async (place: string, sign: string) => {
  await page.evaluate(hash => {
    location.hash = hash
  }, place)
  await page.locator("main").getByText(sign).first().waitFor({ state: "attached" })
}

const hasFocus = (control: Locator) =>
  expect.poll(() => control.evaluate(element => element === document.activeElement)).toBe(true)

const button = (name: string | RegExp) => page.getByRole("button", { name })

test("a menu leads back to its button, which it has replaced", async () => {
  await go("/tasks?s=all", "Buy eggs")
  const row = page.locator("[data-task-row]").filter({ hasText: "Buy eggs" })
  const menu = row.getByRole("button", { name: "Task menu" })
  await row.getByRole("link", { name: "Buy eggs" }).focus()
  for (let tab = 0; tab < 9; tab++) {
    await press("Tab")
    if (await menu.evaluate(element => element === document.activeElement)) break
  }
  await press("Enter")
  await page.getByRole("menu").waitFor()
  await press("Escape")
  await page.getByRole("menu").waitFor({ state: "detached" })
  await hasFocus(menu)
})

test("what takes the place of a pressed button has the focus", async () => {
  await go("/notes", "Paths")
  await button(/^Sort/).first().press("Enter")
  const rules = page.getByRole("dialog")
  await rules.waitFor()
  if (!(await rules.getByRole("listitem").count())) {
    await rules.getByRole("button", { name: "Add a rule" }).press("Enter")
    await press("Enter")
  }
  const field = rules.getByRole("listitem").first().getByRole("button").nth(1)
  await field.press("Enter")
  await page.getByRole("menuitem", { name: "Created" }).press("Enter")
  await page.getByRole("menu").waitFor({ state: "detached" })
  expect(await field.innerText()).toBe("Created")
  await hasFocus(field)
  await press("Escape")
  await rules.waitFor({ state: "detached" })

  await go(`/o/${ids.Paths}`, "Garden")
  await button("Expand properties").press("Enter")
  await hear(/^button: Add an alias/)
})

test("behind a link Tab goes on at the head of the new page", async () => {
  await go(`/o/${ids.Paths}`, "Garden")
  await page.locator(outline).getByRole("link", { name: "Garden" }).press("Enter")
  await page.locator("[aria-live]").getByText("Garden").waitFor({ state: "attached" })
  const isNowhere = () => page.evaluate(() => document.activeElement === document.body)
  expect(await isNowhere()).toBe(true)
  await press("Tab")
  const { y } = (await page.locator(":focus").boundingBox())!
  expect(y).toBeLessThan((await page.locator(outline).boundingBox())!.y)
})

/** The role and name of an element for screen readers; null if there is none. */
const toldOf = async (session: CDPSession, expression: string): Promise<string | null> => {
  const { result } = await session.send("Runtime.evaluate", { expression })
  const { objectId } = result
  if (!objectId) return null
  const request = { objectId, fetchRelatives: false }
  const { nodes } = await session.send("Accessibility.getPartialAXTree", request)
  const { role, name, properties } = nodes[0]!
  const checked = properties?.find(property => property.name === "checked")?.value.value
  return `${role?.value}: ${name?.value}${checked === undefined ? "" : ` (${checked})`}`
}

/** The focused element, and the option that it has selected. */
const heard = async (): Promise<string> => {
  const session = await page.context().newCDPSession(page)
  const chosen = `document.getElementById(
    document.activeElement.getAttribute("aria-activedescendant"))`
  try {
    const told = [await toldOf(session, "document.activeElement"), await toldOf(session, chosen)]
    return told.filter(Boolean).join(" > ")
  } finally {
    await session.detach()
  }
}

const hear = (expected: string | RegExp) => expect.poll(heard).toMatch(expected)

const hearNews = (text: string | RegExp) =>
  page.locator("[aria-live]").getByText(text, { exact: true }).waitFor({ state: "attached" })

const tabTo = async (expected: RegExp, key = "Tab") => {
  for (let presses = 0; presses < 60; presses++) {
    if (expected.test(await heard())) return
    await press(key)
  }
  throw new Error(`${expected} can't be reached, only ${await heard()}`)
}

test("a day's work by keys alone: each of them says what it has done", async () => {
  // Finding a note
  await go(`/o/${ids.Garden}`, "Soil")
  await press("Escape", "Escape", "Control+k")
  await hear(/^combobox: Search > option: /)
  const first = await heard()
  await press("ArrowDown")
  await expect.poll(heard).not.toBe(first)
  await page.keyboard.type("Plan")
  await hear(/ > option: Plan/)
  await press("Enter")
  await page.locator(outline).getByText("Fence").waitFor()
  await hearNews(/^Plan - /)

  // Writing: the line says where it is, and what becomes of it
  await writeLine(page, "## Tools")
  await hear(/^textbox: Heading 2, level 1/)
  await press("Enter")
  await page.keyboard.type("[] Spade")
  await press("Tab")
  await hearNews("level 2")
  await hear(/^textbox: To-do, level 2/)
  await press("Control+Enter")
  await hearNews("done")
  await hear(/^textbox: To-do, level 2, done/)
  await press("ArrowUp", "Control+Alt+;")
  await hearNews("folded")
  await press("Control+Alt+;")
  await hearNews("unfolded")
  await press("Alt+Shift+ArrowUp")
  await hearNews(/^moved to \d+ of \d+$/)

  // The structure of the note, and the graph
  await press("Control+m")
  await hearNews("Right panel: Structure")
  await page.locator("section:focus").getByText("Tools").first().waitFor()
  await press("ArrowDown", "ArrowRight")
  await hearNews(/^Tools, level 2/)
  await go("/graph", "graph")
  await tabTo(/^button: Find/)
  await press("Enter")
  await page.keyboard.type("Gard")
  await hear(/^combobox: .* > option: Garden/)
  await press("Escape")

  // Tasks
  await go("/tasks?s=inbox", "Buy eggs")
  await press("Escape", "Escape")
  await tabTo(/^checkbox: Mark as done: Buy/)
  await press("Space")
  await hear(/^checkbox: Mark as not done: Buy/)
  await tabTo(/^button: Task menu/)
  await press("Enter")
  await tabTo(/^menuitemradio: .*\(true\)/, "ArrowDown")
  await press("Escape")

  // A card of a board
  await go(`/notes?type=${classIds.concept}&v=board`, "Compost")
  const columnOf = () =>
    page
      .locator("[data-board-column]", { has: page.locator("[data-board-card]") })
      .getAttribute("data-board-column")
  const column = await columnOf()
  await tabTo(/^button: .*Compost/)
  await press("Enter")
  await hear(/^menuitem: /)
  await press("Enter")
  await expect.poll(columnOf).not.toBe(column)

  // Settings
  await tabTo(/^button: .*Gardener/, "Shift+Tab")
  await press("Enter")
  await tabTo(/^menuitem: Settings/, "ArrowDown")
  await press("Enter")
  await page.getByRole("dialog").waitFor()
  await press("Escape")
  await page.getByRole("dialog").waitFor({ state: "detached" })
  await hear(/^button: .*Gardener/)
})

test("what happens away from the focus is told, too", async () => {
  await go(`/o/${ids.Garden}`, "Soil")
  await press("Escape", "Escape", "n")
  await hear(/^textbox: Title of the new note/)
  await page.keyboard.type("Paths")
  await hearNews("This note exists already: Paths")
  await press("Escape", "t")
  await hear(/^combobox: Quick add task/)
  await page.keyboard.type("Water the beds")
  await press("Enter")
  await hearNews("Task added: Water the beds")

  await go("/tasks?s=all", "Water the beds")
  await page.getByRole("checkbox", { name: "Mark as done: Water the beds" }).press("Space")
  await hear(/^checkbox: Mark as not done/)
  await press("Control+z")
  await hearNews("Undid a change in “Water the beds”")
})

test("Tab leads to the checkbox of a task", async () => {
  await go(`/o/${ids["Buy milk"]}`, "Status")
  await tabTo(/^checkbox: Mark as (not )?done: Buy milk/)
})

test("a ticked value of a filter is heard as ticked", async () => {
  await go("/notes", "Paths")
  await button("Filter").first().press("Enter")
  await hear(/^combobox: .* > option: /)
  await page.keyboard.type("Type")
  await press("Enter")
  await hear(/ > option: \w+ \(false\)$/)
  await press("Enter")
  await hear(/ > option: \w+ \(true\)$/)
  await press("Escape")
  await button("Clear filters").press("Enter")
})

test("the right arrow leads into a selected table", async () => {
  await go(`/o/${ids.Paths}`, "Garden")
  await writeLine(page, "/table")
  await hear(/option: Table/)
  await press("Enter")
  await page.locator(`${outline} td .ProseMirror-focused`).waitFor()
  await press("Escape")
  await expectFocus("Table: Block")
  await press("ArrowRight")
  await page.locator(`${outline} td .ProseMirror-focused`).waitFor()
  await page.keyboard.type("Bed")
  expect(await page.locator(`${outline} [data-cell="0:0"]`).innerText()).toBe("Bed")
  // An arrow that leads from a text onto the table says so, too.
  await press("ArrowDown", "ArrowDown", "ArrowDown")
  await page.keyboard.type("below")
  await press("ArrowUp")
  await expectFocus("Bed: Table")
})
