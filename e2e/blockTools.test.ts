/*
 * Tests the outline with real keys and presses: the menu of a block, finding and replacing, moving
 * through long notes, and previews that open on links. One device with seeded notes serves the
 * whole file; when a failed test has closed it, the setup opens another and sets `page`, `ids` and
 * `errors` anew. Each test goes to its note by `showNote`, and finds there what earlier tests have
 * changed.
 */
import type { Page } from "playwright-core"
import { afterAll, afterEach, beforeAll, expect, test } from "vitest"
import { openForAllTests } from "./beginAnew.ts"
import {
  collectErrors,
  openApp,
  openNote,
  outline,
  type TestApp,
  waitUntilSaved,
} from "./browser.ts"
import { openWithNotes, type SeededDevice } from "./seedNotes.ts"

let app: TestApp
let page: Page
let errors: string[]
let ids: SeededDevice["ids"]

const filler = (count: number) => Array.from({ length: count }, (_, index) => `Line ${index}`)

/**
 * Every 500th line of the long note from index 3 on has a tree, which gives 4 matches in 2000
 * lines: 3, 503, 1003 and 1503. An entry with `to` becomes a link to the note with that title.
 */
const notes = [
  { title: "Menu", lines: ["one", "two", "three", "four"] },
  {
    title: "Long",
    lines: filler(2000).map((line, index) => (index % 500 === 3 ? `Apple tree ${index}` : line)),
  },
  { title: "Home", lines: ["first", { to: "Garden" }, ...filler(60)] },
  { title: "Garden", lines: ["Roses", { to: "Roses" }, "Tulips"] },
  { title: "Roses", lines: ["Red ones"] },
  {
    title: "Letters",
    lines: [["In the ", { to: "Garden" }, " of José"], "The garden doesn’t sleep"],
  },
]

beforeAll(async () => {
  app = await openApp({}, { hasScrollBars: true })
})
openForAllTests(async () => {
  const permissions = ["clipboard-read", "clipboard-write"]
  const seeded = await openWithNotes(app, "Ann", notes, { permissions, isShared: true })
  ids = seeded.ids
  page = await openNote(seeded.device, ids.Menu)
  errors = collectErrors(page)
  await waitUntilSaved(page)
  return seeded.device
})
afterAll(() => app?.close())
// The list isn't emptied between tests. An error that comes late fails the test it falls into, and
// the ones after it until a new device brings a new list.
afterEach(() => expect(errors).toEqual([]))

const showNote = async (title: string) => {
  await page.evaluate(hash => {
    location.hash = hash
  }, `/o/${ids[title]}`)
  // Changing the hash loads no new document, and rows of the old note may still be there. So the
  // store is asked first which note is open; waiting for a row alone could end on the wrong one.
  await expect.poll(() => page.evaluate("__outline.getState().objectId")).toBe(ids[title])
  await page.locator(`${outline} [data-block-row]`).first().waitFor()
}

const texts = () => page.locator(`${outline} [data-block-text]`).allInnerTexts()

const openMenuOf = (text: string) =>
  page
    .locator(`${outline} [data-block-row]`)
    .filter({ hasText: text })
    .locator("[data-bullet]")
    .click({ button: "right" })

const item = (name: string | RegExp) => page.getByRole("menuitem", { name })

test("the menu acts on all selected blocks, or on the one that was pressed", async () => {
  await showNote("Menu")
  await page.locator(`${outline} [data-block-text]`).first().click()
  await page.keyboard.press("Escape")
  await page.keyboard.press("Shift+ArrowDown")
  await page.keyboard.press("Shift+ArrowDown")
  await openMenuOf("two")
  await item("Delete 3 blocks").click()
  await expect.poll(texts).toEqual(["four"])
  await page.keyboard.press("Control+z")
  await expect.poll(texts).toEqual(["one", "two", "three", "four"])

  // Here the menu has enough room below the line.
  await page.setViewportSize({ width: 1280, height: 800 })
  await openMenuOf("four")
  const line = page.locator("[data-has-menu]")
  expect(await line.innerText()).toBe("four")
  const [row, menu] = [await line.boundingBox(), await page.getByRole("menu").boundingBox()]
  // The two overlap in height if each begins above the other's lower edge. With a row from 100 to
  // 130 and a menu from 140 on, 140 < 130 is false, so the line stays readable.
  const isCovered = menu!.y < row!.y + row!.height && menu!.y + menu!.height > row!.y
  expect(isCovered).toBe(false)
  await item("Copy block reference").click()
  expect(await line.count()).toBe(0)
  await page.setViewportSize({ width: 1280, height: 720 })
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
  // A plain string would also match inside longer names, such as "Copy block reference". The
  // anchors ask for the whole name.
  await item(/^reference$/).click()
  await expect.poll(texts).toEqual(["one", "two", "three"])
})

test("in a low window, the menu of a line in the middle still shows all its items", async () => {
  await showNote("Home")
  const size = page.viewportSize()!
  await page.setViewportSize({ width: size.width, height: 560 })
  await openMenuOf("first")
  const menu = page.getByRole("menu")
  await menu.waitFor()
  expect(await menu.evaluate(({ scrollHeight, clientHeight }) => scrollHeight - clientHeight)).toBe(
    0,
  )
  const { y, height } = (await menu.boundingBox())!
  expect(y).toBeGreaterThanOrEqual(0)
  expect(y + height).toBeLessThanOrEqual(560)
  await page.keyboard.press("Escape")
  await page.setViewportSize(size)
})

test("whoever styles the line by its menu goes on writing in it", async () => {
  await showNote("Menu")
  await page.locator(`${outline} [data-block-text]`).getByText("three").click()
  await page.keyboard.press("End")
  await openMenuOf("three")
  await item("Block style").hover()
  await item(/^Heading 2/).click()
  // The menu takes the focus while it is open. Typing before an editable line has it again would
  // send the keys elsewhere, and the text must land at the end, where the caret was.
  await page.locator(`${outline} [contenteditable]:focus`).waitFor()
  await page.keyboard.type(" of them")
  await expect.poll(texts).toContain("three of them")
})

/** The text that the marks of a highlight cover. */
const marked = (name: string): Promise<string[]> =>
  page.evaluate(
    key => [...(CSS.highlights.get(key) ?? [])].map(range => (range as Range).toString()),
    name,
  )

const currentTop = (): Promise<number | undefined> =>
  page.evaluate(() => {
    // Highlights add no elements to the page, so the place is read from the range itself. Without
    // a current match there is no range and the result is undefined, which `isInSight` turns into
    // -1, out of sight.
    const [range] = CSS.highlights.get("note-find-current") ?? []
    return (range as Range | undefined)?.getBoundingClientRect().top
  })

const isInSight = async () => {
  const top = (await currentTop()) ?? -1
  return top > 100 && top < 650
}

test("matches far away are marked, come into sight and are replaced in one step", async () => {
  await showNote("Long")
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
  await page.keyboard.press("Shift+Enter")
  await expect.poll(isInSight).toBe(true)
  await page.keyboard.press("Control+h")
  await page.keyboard.type("Pear")
  await page.keyboard.press("Enter")
  await expect.poll(() => count.innerText()).toBe("1 of 3")
  await page.keyboard.press("Control+Enter")
  await expect.poll(() => count.innerText()).toBe("No results")
  // One undo brings back all three that Control+Enter has replaced, but not the one replaced
  // before them: 3 matches again, not 4.
  await page.getByRole("button", { name: "Undo" }).click()
  await expect.poll(() => count.innerText()).toBe("1 of 3")
  await page.keyboard.press("Escape")
  await expect.poll(() => marked("note-find")).toEqual([])
})

test("what stands on the page is found, in links too, which a replacement leaves alone", async () => {
  await showNote("Letters")
  const current = () => marked("note-find-current")
  const count = page.locator("[data-find-count]")
  const search = async (text: string) => {
    await page.keyboard.press("Control+f")
    await page.getByRole("textbox", { name: "Find" }).waitFor()
    await page.keyboard.press("Control+a")
    await page.keyboard.type(text)
  }
  // Each pair has what is typed and what stands on the page. Case and accents don't count, a
  // straight apostrophe finds a curly one, and "den of" begins inside the link and ends in the
  // text behind it.
  for (const [text, found] of [
    ["the garden of jose", "the Garden of José"],
    ["doesn't", "doesn’t"],
    ["den of", "den of"],
  ] as const) {
    await search(text)
    await expect.poll(current).toEqual([found])
  }
  await search("garden")
  await expect.poll(() => count.innerText()).toBe("1 of 2")
  await page.keyboard.press("Control+h")
  await page.keyboard.type("park")
  // The first match is the text of the link, so Enter only passes on to the second. The next Enter
  // replaces that one, and the link is left as the current match.
  await page.keyboard.press("Enter")
  await expect.poll(() => count.innerText()).toBe("2 of 2")
  await page.keyboard.press("Enter")
  await expect.poll(texts).toContain("The park doesn’t sleep")
  await expect.poll(current).toEqual(["Garden"])
  await search("the park")
  await expect.poll(current).toEqual(["The park"])
  await page.keyboard.press("Escape")
  // After Escape the caret stands right behind the last match, "The park", so the typed words
  // follow it.
  await page.keyboard.type(" itself")
  await expect.poll(texts).toContain("The park itself doesn’t sleep")
})

test("keys lead to the ends of a long note, and a search leads back to the caret", async () => {
  await showNote("Long")
  const lineInView = (text: string) =>
    page.locator(`${outline} [data-block-text]`).getByText(text, { exact: true })
  const isSeen = (text: string) => async () => {
    const box = await lineInView(text).boundingBox()
    return box !== null && box.y > 0 && box.y < 700
  }
  await lineInView("Line 5").click()
  await page.keyboard.press("Control+End")
  await expect.poll(isSeen("Line 1999")).toBe(true)
  // Typing shows that the caret has moved to the last line too, and not just the view.
  await page.keyboard.type("!")
  await expect.poll(isSeen("Line 1999!")).toBe(true)
  await page.keyboard.press("Control+Home")
  await expect.poll(isSeen("Line 0")).toBe(true)
  const pageTop = () => page.locator("main [data-scroll]").evaluate(({ scrollTop }) => scrollTop)
  await expect.poll(pageTop).toBe(0)
  for (let line = 0; line < 6; line++) await page.keyboard.press("ArrowDown")
  await page.keyboard.press("Control+f")
  const field = page.getByRole("textbox", { name: "Find" })
  await field.waitFor()
  await page.keyboard.press("Control+a")
  await page.keyboard.type("tree")
  const count = page.locator("[data-find-count]")
  // All 4 lines have a tree whether they say Apple or Pear, so what an earlier test has replaced
  // doesn't matter.
  await expect.poll(() => count.innerText()).toBe("1 of 4")
  await expect.poll(isInSight).toBe(true)
  await page.keyboard.press("Escape")
  await expect.poll(isSeen("Line 6")).toBe(true)
})

/**
 * Depth 0 is the preview opened from the page, and 1 the one opened from a link inside that.
 */
const card = (depth: number) => page.locator(`[data-peek="${depth}"]`)

test("resting on a link shows the note, which can be written in and stays while it is", async () => {
  await showNote("Home")
  const link = page.locator(`${outline} [data-wiki-link]`).first()
  // Previews are only loaded when the page is idle.
  const isShown = async () => {
    // The pointer leaves first, so that each try of the poll enters the link anew. A try that came
    // before the preview was loaded would otherwise rest on the link without a new event.
    await page.mouse.move(1000, 650)
    await link.hover()
    await page.waitForTimeout(700)
    return card(0).isVisible()
  }
  await expect.poll(isShown).toBe(true)
  await card(0).getByText("Tulips").waitFor()
  await card(0).locator("[data-wiki-link]").hover()
  await card(1).getByText("Red ones").waitFor()
  await card(0).getByText("Tulips").hover()
  await card(1).waitFor({ state: "detached" })

  await card(0).getByText("Tulips").click()
  await page.keyboard.press("End")
  await page.keyboard.type(" in spring")
  // The pointer leaves the card and the page is scrolled, which could both close it. As the caret
  // is in the card it has to stay, and the "!" must still land behind the words typed before.
  await page.mouse.move(1000, 600)
  await page.mouse.wheel(0, 300)
  await page.waitForTimeout(500)
  await page.keyboard.type("!")
  await expect.poll(() => card(0).innerText()).toContain("Tulips in spring!")
  await page.mouse.click(900, 600)
  await card(0).waitFor({ state: "detached" })
})
