/*
 * Drives a browser through the outline editor with mouse and keys, and checks what comes of it.
 * The setup seeds the notes and leaves the page, its errors and the note ids in shared variables,
 * which the helpers read, so nothing here works before both setup hooks have run. A test goes to
 * its note with showNote, acts, and then compares the drawn blocks through polling helpers, since
 * the editor may draw a little later than the key. Several tests share a note, and many undo what
 * they did to it. Two things are read from the page's __outline store rather than the screen: undo
 * steps, and blocks that may not be drawn.
 */
import type { Locator, Page } from "playwright-core"
import { afterAll, afterEach, beforeAll, expect, test } from "vitest"
import type { OutlineState } from "../src/model/store/outlineState.ts"
import { openForAllTests } from "./beginAnew.ts"
import {
  collectErrors,
  openApp,
  openReady,
  outline,
  type TestApp,
  waitUntilSaved,
  writeLine,
} from "./browser.ts"
import { typeAtPace } from "./fastHand.ts"
import { openWithNotes, type SeededDevice } from "./seedNotes.ts"

const numbered = (count: number) => Array.from({ length: count }, (_, index) => `Line ${index}`)

const plan = ["a", "b", "c", "d", "e"]

/**
 * A title serves as the key for both the id and the first line, so it must be unique here. An
 * object with "to" makes a line that holds a link to the note of that title.
 */
const notes = [
  { title: "Long", lines: numbered(80) },
  { title: "Wheel", lines: numbered(80) },
  { title: "Levels", lines: plan },
  { title: "From", lines: plan },
  { title: "To", lines: ["x", "y"] },
  { title: "Deleted", lines: plan },
  { title: "Typed over", lines: plan },
  { title: "Zoomed", lines: ["x", "y"] },
  { title: "Far", lines: numbered(600) },
  { title: "Files", lines: ["a", "b"] },
  { title: "Elsewhere", lines: ["a", "b"] },
  { title: "Links", lines: [{ to: "To" }, "a", "b"] },
  { title: "Twice", lines: ["a", "b"] },
  { title: "Pressed", lines: ["a", "b"] },
  { title: "Margin", lines: plan },
  { title: "Dragged", lines: ["Buy milk today", "Call"] },
  { title: "Middle", lines: [{ to: "To" }, "a"] },
]

let app: TestApp
let page: Page
let errors: string[]
let ids: SeededDevice["ids"]

beforeAll(async () => {
  app = await openApp()
})
openForAllTests(async () => {
  // The tests read the clipboard from within the page and paste with keys.
  const permissions = ["clipboard-read", "clipboard-write"]
  // A high window, since dragging near its edge scrolls.
  const viewport = { width: 1280, height: 1000 }
  const seeded = await openWithNotes(app, "Ann", notes, { permissions, viewport, isShared: true })
  ids = seeded.ids
  page = await openReady(seeded.device)
  errors = collectErrors(page)
  await waitUntilSaved(page)
  return seeded.device
})
// The optional call matters when openApp has failed: app is then still undefined, and closing must
// not hide the first error behind another.
afterAll(() => app?.close())
afterEach(() => expect(errors).toEqual([]))

/**
 * Opens a note by changing the hash alone, which doesn't reload the page, so the store and its
 * undo steps live on from note to note. It returns after three waits: for the title field, for the
 * store to name this note, and for the first line's text.
 */
const showNote = async (title: string) => {
  await page.evaluate(hash => {
    location.hash = hash
  }, `/o/${ids[title]}`)
  await page.locator("main").getByRole("textbox", { name: "Title" }).waitFor()
  // The title field of the note shown before would satisfy the wait above, so the store has to
  // confirm that the note has changed.
  await expect.poll(() => page.evaluate("__outline.getState().objectId")).toBe(ids[title])
  // Waits for the text, since an empty line stands in for it.
  const [first] = notes.find(note => note.title === title)!.lines
  // A first line that is an object is a link, and those in the list above all show "To".
  const text = typeof first === "string" ? first : "To"
  await page.locator(outline).getByText(text, { exact: true }).first().waitFor()
}

const row = (text: string) =>
  page.locator(`${outline} [data-block-row]`).filter({ hasText: new RegExp(`^${text}$`) })

/** The lines of the note, with a dash for each level. */
const lines = (selectedOnly = false): Promise<string[]> =>
  page.locator(`${outline} [data-block-id]`).evaluateAll(
    (blocks, onlySelected) =>
      blocks
        .filter(block => !onlySelected || block.hasAttribute("data-selected"))
        .map(block => {
          // Starts at the parent, so a block's own list of children doesn't count. A block within
          // two such lists gets level 2 and reads "--c".
          let level = 0
          for (let at = block.parentElement; at; at = at.parentElement)
            if (at.matches("[data-children]")) level++
          // A block also contains the blocks below it, and querySelector takes the first text in
          // document order, which is the block's own.
          return "-".repeat(level) + block.querySelector("[data-block-text]")!.textContent
        }),
    selectedOnly,
  )

/**
 * Compares the whole list, with its order and levels, and tries again until it fits or the time is
 * up.
 */
const expectLines = (...expected: string[]) => expect.poll(() => lines()).toEqual(expected)

/**
 * Selected lines carry their dashes too, and come in the order of the page, whichever way they
 * were selected. Without arguments it expects that no block is selected.
 */
const expectSelected = (...expected: string[]) => expect.poll(() => lines(true)).toEqual(expected)

/**
 * Texts can't tell a block from its copy, so tests on moving, pasting and undoing compare these
 * ids.
 */
const blockIds = (): Promise<(string | null)[]> =>
  page
    .locator(`${outline} [data-block-id]`)
    .evaluateAll(blocks => blocks.map(block => block.getAttribute("data-block-id")))

/** A point in the text, given as parts of its width and height. */
const pointIn = async (text: string, x: number, y = 0.5) => {
  const place = (await row(text).locator("[data-block-text]").boundingBox())!
  return [place.x + place.width * x, place.y + place.height * y] as const
}

/**
 * Gives an empty string while whole blocks are selected, which is how a test tells the two kinds
 * of selection apart.
 */
const selectedText = () => page.evaluate(() => String(getSelection()))

test("text copied across a long note has every line, drawn or not", async () => {
  await showNote("Far")
  const { x, y } = (await row("Line 0").boundingBox())!
  await page.mouse.click(x - 60, y + 40)
  for (const key of ["Escape", "Escape", "Control+a", "Control+c"]) await page.keyboard.press(key)
  const copied: string = await page.evaluate("navigator.clipboard.readText()")
  expect(copied.match(/Line \d+/g)).toEqual(numbered(600))
})

test("a drag selects text in its block, and beyond it whole blocks as far as it scrolls", async () => {
  await showNote("Long")
  const [, first = "", second = "", third = ""] = await lines()
  await page.mouse.move(...(await pointIn(first, 0)))
  await page.mouse.down()
  // With steps the mouse sends moves in between, as a hand would, instead of one jump. The drag
  // ends behind the words but within the block, so it selects the line's whole text and no block.
  await page.mouse.move(...(await pointIn(first, 0.5)), { steps: 3 })
  expect(await selectedText()).toBe(first)
  await expectSelected()
  await page.mouse.move(...(await pointIn(third, 0.3)), { steps: 3 })
  await expectSelected(first, second, third)
  expect(await selectedText()).toBe("")
  // Once blocks are selected, coming back to the first line leaves that block selected and doesn't
  // return to selecting text.
  await page.mouse.move(...(await pointIn(first, 0.3)), { steps: 3 })
  await expectSelected(first)

  const [x] = await pointIn(first, 0.3)
  await page.mouse.move(x, page.viewportSize()!.height - 4, { steps: 3 })
  await expect
    .poll(() => page.evaluate("__outline.getState().selectedList.length"))
    .toBeGreaterThan(70)
  await page.mouse.up()
})

test("a drag from the margin or from below selects the same lines, and typed words replace them", async () => {
  await showNote("Margin")
  const drag = async (from: readonly [number, number], to: readonly [number, number]) => {
    await page.mouse.move(...from)
    await page.mouse.down()
    await page.mouse.move(...to, { steps: 6 })
    await page.mouse.up()
  }
  // A negative distance counts from the left edge of the text and a positive one from the right:
  // -60 is 60 pixels to the left of it, 20 is 20 pixels to the right.
  const marginOf = async (text: string, distance: number) => {
    const [x, y] = await pointIn(text, distance < 0 ? 0 : 1)
    return [x + distance, y] as const
  }
  await drag(await marginOf("b", -60), await pointIn("d", 0.5))
  await expectSelected("b", "c", "d")
  await page.keyboard.press("Delete")
  await expectLines("a", "e")
  await page.keyboard.press("Control+z")
  // Drags upwards, from "d" to "c". The selection is the same as if dragged downwards.
  await drag(await marginOf("d", 20), await marginOf("c", 20))
  await expectSelected("c", "d")
  const [x, y] = await pointIn("e", 0.3)
  // Begins 120 pixels below the middle of the last line, where there is no text, and comes up into
  // it.
  await drag([x, y + 120], await pointIn("e", 0.3))
  await expectSelected("e")
  // The first letter alone is the key that deletes selected lines, so this passes only if the
  // letters are taken together as a word.
  await typeAtPace(await page.context().newCDPSession(page), "dad had a map", 80)
  await expectLines("a", "b", "c", "d", "dad had a map")
  // Within a single line that has just been written, the drag from the margin selects its text, so
  // that typing replaces the text and keeps the block.
  await drag(await marginOf("dad had a map", -60), await pointIn("dad had a map", 0.5))
  expect(await selectedText()).toBe("dad had a map")
  await page.keyboard.type("new")
  await expectLines("a", "b", "c", "d", "new")
})

test("a selected word is dragged into another line, as one step", async () => {
  await showNote("Dragged")
  const { x, y } = (await row("Buy milk today").locator("[data-block-text]").boundingBox())!
  // This point lies within the second word, which the double click selects.
  await page.mouse.dblclick(x + 45, y + 10)
  expect(await selectedText()).toBe("milk")
  // A third press in quick succession would select the line.
  await page.waitForTimeout(600)
  const [, between] = await pointIn("Call", 0)
  await page.mouse.down()
  // Five pixels from the left edge is before the middle of the first letter, so the word lands at
  // the start of the line. Both lines begin at the same x, since they are on the same level.
  await page.mouse.move(x + 5, between, { steps: 4 })
  await page.locator("[data-text-drop]").waitFor()
  await page.mouse.up()
  // The word leaves both of its spaces behind, hence two in the first line. The space typed next
  // shows that the caret stands behind the dropped word.
  await expectLines("Buy  today", "milkCall")
  await page.keyboard.type(" ")
  await expectLines("Buy  today", "milk Call")
  // The first undo takes back the typed space, the second the whole move. If taking out and
  // putting in were two steps, the lines would still be wrong here.
  await page.keyboard.press("Control+z")
  await page.keyboard.press("Control+z")
  await expectLines("Buy milk today", "Call")
})

test("a drag that begins on a link selects text or blocks, and opens nothing where it comes back", async () => {
  await showNote("Links")
  const { x, y, width } = (await page.locator(`${outline} [data-wiki-link]`).boundingBox())!
  await page.mouse.move(x + 1, y + 8)
  await page.mouse.down()
  await page.mouse.move(x + width + 20, y + 8, { steps: 6 })
  await page.mouse.up()
  expect(await selectedText()).toBe("To")
  await page.keyboard.press("Escape")
  await page.keyboard.press("Escape")
  await page.mouse.move(...(await pointIn("To", 0.02)))
  await page.mouse.down()
  await page.mouse.move(...(await pointIn("a", 0.3)), { steps: 6 })
  await expectSelected("To", "a")
  // Press and release now both fall on the link, which a browser reports as a click. Had it
  // opened, the lines of the other note would be here and "To" wouldn't be selected.
  await page.mouse.move(...(await pointIn("To", 0.02)), { steps: 6 })
  await page.mouse.up()
  await expectSelected("To")
  // A plain click must still open the link, and the lines "x" and "y" belong to the note it leads
  // to.
  await page.locator(`${outline} [data-wiki-link]`).click()
  await expectLines("x", "y")
})

test("the middle button opens links and leaves the notes as they are", async () => {
  await showNote("Middle")
  const { keyboard } = page
  await row("a").getByText("a").click()
  // On some systems the middle button pastes the text that was selected last.
  await keyboard.press("Shift+Home")
  // Beside the toolbar for selected text.
  await row("To")
    .locator("[data-block-text]")
    .click({ position: { x: 600, y: 9 } })
  // Begins to wait before the click, as the new page could otherwise open before anyone listens.
  const opened = page.context().waitForEvent("page")
  await page.locator(`[data-block-editor] [data-wiki-link]`).click({ button: "middle" })
  await (await opened).close()
  await expectLines("To", "a")
  await keyboard.press("Escape")
  await expectSelected("To")
  await page.locator("main").click({ button: "middle", position: { x: 9, y: 300 } })
  await expectLines("To", "a")
})

test("the middle button may paste into a line where nobody has written yet", async () => {
  await showNote("Middle")
  // Not awaited yet, since it settles only with the click below. The listener sits on the window,
  // which a bubbling event reaches last, so it sees whether a handler further down has prevented
  // the paste.
  const isPrevented = page.evaluate(
    () =>
      new Promise<boolean>(resolve =>
        addEventListener("auxclick", event => resolve(event.defaultPrevented), { once: true }),
      ),
  )
  await row("a").getByText("a").click({ button: "middle" })
  expect(await isPrevented).toBe(false)
})

test("a branch is moved between levels, by the mouse and by keys, and undone", async () => {
  await showNote("Levels")
  await row("c").locator("[data-block-text]").click()
  await page.keyboard.press("Tab")
  await expectLines("a", "b", "-c", "d", "e")

  // Leaves the button pressed, so that the caller can drop with a release or give up with Escape.
  // Waiting for the line that marks the target makes sure that the drag has begun.
  const dragBullet = async (text: string, to: readonly [number, number]) => {
    const bullet = (await row(text).locator("[data-bullet]").boundingBox())!
    await page.mouse.move(bullet.x + 10, bullet.y + 14)
    await page.mouse.down()
    await page.mouse.move(...to, { steps: 5 })
    await page.locator("[data-drop-line]").waitFor()
  }
  // The height of 0.9 means below "e", and a point far to the right puts the branch one level
  // deeper, as a child of "e". "c" comes along as the child of "b".
  await dragBullet("b", await pointIn("e", 0.5, 0.9))
  await page.mouse.up()
  await expectLines("a", "d", "e", "-b", "--c")
  await expectSelected("-b")
  await dragBullet("b", await pointIn("a", 0.5, 0.1))
  // Escape ends the drag while the button is still down, and the release after it must not drop
  // anything.
  await page.keyboard.press("Escape")
  await page.mouse.up()
  await expectLines("a", "d", "e", "-b", "--c")
  await dragBullet("b", await pointIn("a", 0, 0.1))
  await page.mouse.up()
  await expectLines("b", "-c", "a", "d", "e")
  expect(
    await page.locator(".block-drag-ghost, [data-drag-source], [data-drop-line]").count(),
  ).toBe(0)
  // A word takes the place of lines only if these were chosen for that.
  await typeAtPace(await page.context().newCDPSession(page), "at", 80)
  await expectLines("b", "-c", "at", "a", "d", "e")
  for (let step = 0; step < 2; step++) await page.keyboard.press("Control+z")
  await expectLines("b", "-c", "a", "d", "e")

  await page.keyboard.press("Alt+Shift+ArrowDown")
  await page.keyboard.press("Tab")
  await expectLines("a", "-b", "--c", "d", "e")
  // Five steps lead back to the start: the first Tab, two drags, the move by keys and the last
  // Tab. The drag given up with Escape adds none, and the typed word was already undone.
  for (let step = 0; step < 5; step++) await page.keyboard.press("Control+z")
  await expectLines("a", "b", "c", "d", "e")
})

test("what the wheel brings under the pointer is where a drag goes", async () => {
  await showNote("Wheel")
  // Returns once the row has moved by exactly the distance, so that what follows doesn't measure a
  // page that is still scrolling.
  const scrollBy = async (distance: number) => {
    const { y } = (await row("Line 20").boundingBox())!
    await page.mouse.wheel(0, distance)
    await expect.poll(async () => (await row("Line 20").boundingBox())!.y).toBe(y - distance)
  }
  await page.mouse.move(...(await pointIn("Line 3", 0.1)))
  await page.mouse.down()
  await page.mouse.move(...(await pointIn("Line 5", 0.1)), { steps: 3 })
  await expectSelected("Line 3", "Line 4", "Line 5")
  await scrollBy(56)
  await expectSelected("Line 3", "Line 4", "Line 5", "Line 6", "Line 7")
  await page.mouse.up()

  const bullet = (await row("Line 8").locator("[data-bullet]").boundingBox())!
  await page.mouse.move(bullet.x + 10, bullet.y + 14)
  await page.mouse.down()
  await page.mouse.move(...(await pointIn("Line 10", 0, 0.9)), { steps: 5 })
  await scrollBy(56)
  await page.mouse.up()
  await expect
    .poll(async () => (await lines()).slice(10, 13))
    .toEqual(["Line 11", "Line 12", "Line 8"])
  await page.keyboard.press("Control+z")
})

test("cut blocks move to another note, through twenty steps back and forth and a reload", async () => {
  await showNote("From")
  const undoable = () => page.evaluate<number>("__outline.getState().undoStack.length")
  // Earlier tests may have left steps to undo, so the steps of this one are counted from here,
  // before the cut.
  const begin = await undoable()
  const before = await blockIds()
  await row("b").locator("[data-block-text]").click()
  await page.keyboard.press("Escape")
  await page.keyboard.press("Shift+ArrowDown")
  await expectSelected("b", "c")
  await page.keyboard.press("Control+x")
  await expectLines("a", "d", "e")

  await showNote("To")
  await row("x").locator("[data-block-text]").click()
  await page.keyboard.press("Escape")
  await page.keyboard.press("Control+v")
  await expectLines("x", "b", "c", "y")
  await expectSelected("b", "c")
  // The first paste after a cut brings back the same blocks with their ids. The second has to make
  // new ones, or two blocks would share an id: six lines must give six different ids.
  expect((await blockIds()).slice(1, 3)).toEqual(before.slice(1, 3))
  await page.keyboard.press("Control+v")
  await expectLines("x", "b", "c", "b", "c", "y")
  expect(new Set(await blockIds()).size).toBe(6)

  // Pressed one at a time on selected blocks, these keys are commands and not text. The list runs
  // twice, which with the cut and the two pastes gives more than twenty steps.
  const keys = ["t", "2", "h", "Tab", "0", "Shift+Tab", "Alt+Shift+ArrowUp", "t", "h", "3"]
  // Faster letters would be taken for a word.
  for (const key of [...keys, ...keys]) {
    await page.waitForTimeout(420)
    await page.keyboard.press(key)
  }
  const after = await lines()
  const count = (await undoable()) - begin
  expect(count).toBeGreaterThan(20)
  for (let step = 0; step < count; step++) await page.keyboard.press("Control+z")
  await expectLines("x", "y")
  for (let step = 0; step < count; step++) await page.keyboard.press("Control+Shift+z")
  await expectLines(...after)
  // Redoing must rebuild as many steps as were undone, with none lost or merged.
  expect(await undoable()).toBe(begin + count)

  // A reload before this could lose changes that are not saved yet.
  await waitUntilSaved(page)
  await page.reload()
  await row("x").waitFor()
  await expectLines(...after)
  await showNote("From")
  await expectLines("a", "d", "e")
})

test("the keys for a page take the caret along, so that the page stays when one writes", async () => {
  await showNote("Long")
  await row("Line 40").locator("[data-block-text]").click()
  await page.keyboard.press("End")
  const top = () => page.evaluate(() => document.querySelector("[data-scroll]")!.scrollTop)
  const before = await top()
  await page.keyboard.press("PageUp")
  const turned = await top()
  expect(turned).toBeLessThan(before - 300)
  await page.keyboard.type("!")
  expect(await top()).toBe(turned)
  await page.keyboard.press("Backspace")
  await page.keyboard.press("PageDown")
  await page.keyboard.type("!")
  await row("Line 40!").waitFor()
  expect(await top()).toBe(before)
  await page.keyboard.press("Backspace")
  // Selected lines have no caret, so that only the page moves.
  await page.keyboard.press("Escape")
  // The order leaves room for each key to move the page: up from the middle, down with the space,
  // to the end, and to the top.
  for (const key of ["PageUp", " ", "End", "Home"]) {
    const last = await top()
    await page.keyboard.press(key)
    await expect.poll(top).not.toBe(last)
  }
  await expect.poll(top).toBe(0)
})

test("undo shows the selected blocks that it changes", async () => {
  await showNote("Long")
  await row("Line 3").locator("[data-block-text]").click()
  for (const key of ["Escape", "Alt+Shift+ArrowDown"]) await page.keyboard.press(key)
  // Looks at the upper edge of the row only, and needs the row to be drawn, as it has no box
  // otherwise.
  const isInSight = async (text: string) => {
    const { y } = (await row(text).boundingBox())!
    return y > 0 && y < page.viewportSize()!.height
  }
  await row("Line 79").scrollIntoViewIfNeeded()
  expect(await isInSight("Line 3")).toBe(false)
  await page.keyboard.press("Control+z")
  await expect.poll(() => isInSight("Line 3")).toBe(true)
  // If enough of a long selection is visible, the page doesn't scroll.
  for (const key of ["Control+a", "Control+a", "Delete", "Control+z"])
    await page.keyboard.press(key)
  await row("Line 3").waitFor()
  // That nothing scrolls can't be polled for, so a late scroll gets time to happen first.
  await page.waitForTimeout(200)
  expect(await isInSight("Line 3")).toBe(true)
})

test("deleted blocks come back as themselves, and a held key deletes once", async () => {
  await showNote("Deleted")
  const before = await blockIds()
  await row("b").locator("[data-block-text]").click()
  await row("d")
    .locator("[data-block-text]")
    .click({ modifiers: ["Shift"] })
  await expectSelected("b", "c", "d")
  // Pressing down again without a release sends repeated keydown events, as a held key does. Only
  // the first may delete, or "a" or "e" would go as well.
  for (let repeat = 0; repeat < 4; repeat++) await page.keyboard.down("d")
  await page.keyboard.up("d")
  await expectLines("a", "e")
  await page.keyboard.press("Control+z")
  await expectLines("a", "b", "c", "d", "e")
  expect(await blockIds()).toEqual(before)
})

test("words take the place of selected lines as one step, and single keys are commands at once", async () => {
  await showNote("Typed over")
  const select = async () => {
    // From the caret, the first press selects "b" itself and the second adds "c".
    await row("b").locator("[data-block-text]").click()
    for (const key of ["Shift+ArrowDown", "Shift+ArrowDown"]) await page.keyboard.press(key)
    await expectSelected("b", "c")
  }
  // A letter wrongly taken for a command could lead to another page or change the classes of the
  // root element, and neither would show in the lines.
  const look = () => page.evaluate(() => [location.hash, document.documentElement.className])
  const before = await look()
  const devtools = await page.context().newCDPSession(page)
  const texts = [
    "dawn broke",
    "the end",
    "a new day",
    "sad",
    "great",
    "jam",
    "oops",
    "my cats",
    "xx, no",
  ]
  for (const text of texts) {
    await select()
    await typeAtPace(devtools, text, 80)
    await expectLines("a", text, "d", "e")
    // Gives a command that comes late the time to show its effect. The text passed to expect names
    // the word that failed.
    await page.waitForTimeout(450)
    expect(await look(), text).toEqual(before)
    await page.keyboard.press("Control+z")
    await expectLines(...plan)
    await expectSelected("b", "c")
    await page.keyboard.press("Escape")
  }
  await select()
  await page.keyboard.press("d")
  await expectLines("a", "d", "e")
  await page.keyboard.press("Control+z")
  await expectLines(...plan)
  // The undo has selected "b" and "c" again, so the key has lines to open its menu for.
  await page.keyboard.press("m")
  await page.getByRole("menu").waitFor()
  for (const key of ["Escape", "Escape"]) await page.keyboard.press(key)
})

test("a word right behind Escape goes on in the line, and replaces nothing", async () => {
  await showNote("Typed over")
  const devtools = await page.context().newCDPSession(page)
  // The selected "b" is kept and the word continues where the caret was, giving "b and" and
  // "bdawn".
  for (const text of [" and", "dawn"]) {
    await row("b").locator("[data-block-text]").click()
    for (const key of ["End", "Escape"]) await page.keyboard.press(key)
    await expectSelected("b")
    await typeAtPace(devtools, text, 80)
    await expectLines("a", `b${text}`, "c", "d", "e")
    await page.keyboard.press("Control+z")
    await expectLines(...plan)
  }
  // One behind an undo, which selects what it brings back, begins a line.
  await row("b").locator("[data-block-text]").click()
  for (const key of ["Escape", "Delete", "Control+z"]) await page.keyboard.press(key)
  await expectSelected("b")
  await typeAtPace(devtools, "dawn", 80)
  await expectLines("a", "b", "dawn", "c", "d", "e")
  for (let step = 0; step < 2; step++) await page.keyboard.press("Control+z")
  await expectLines(...plan)
})

test("a word behind pasted lines begins a line below them", async () => {
  await showNote("Typed over")
  await row("b").locator("[data-block-text]").click()
  // The copies of "b" and "c" land below the selected lines and become the selection themselves. A
  // word typed now must not replace them.
  for (const key of ["Escape", "Shift+ArrowDown", "Control+c", "Control+v"]) {
    await page.keyboard.press(key)
  }
  await expectLines("a", "b", "c", "b", "c", "d", "e")
  await typeAtPace(await page.context().newCDPSession(page), "at", 80)
  await expectLines("a", "b", "c", "b", "c", "at", "d", "e")
  await row("e").locator("[data-block-text]").click()
  for (const key of ["End", "Enter"]) await page.keyboard.press(key)
  await page.keyboard.type("--- ")
  const divider = page.locator(`${outline} [data-kind="divider"]`)
  await divider.waitFor()
  await row("e").locator("[data-block-text]").click()
  // Goes from "e" down to the divider, which has no text to write in. A word behind its copy
  // therefore needs a line of its own, and both dividers have to remain.
  for (const key of ["Escape", "ArrowDown", "Control+c", "Control+v"]) {
    await page.keyboard.press(key)
  }
  await expect.poll(() => divider.count()).toBe(2)
  await typeAtPace(await page.context().newCDPSession(page), "dawn", 80)
  await row("dawn").waitFor()
  expect(await divider.count()).toBe(2)
})

test("selected blocks that are out of sight are safe from keys", async () => {
  await showNote("Levels")
  const before = await lines()
  await row("d").locator("[data-block-text]").click()
  await page.keyboard.press("Escape")
  await page.evaluate("location.hash = '/shortcuts'")
  // The keys may only follow once the outline is gone, as they would rightly delete "d" while it
  // is shown.
  await page.locator(outline).waitFor({ state: "detached" })
  for (const key of ["Backspace", "Delete", "Control+x"]) await page.keyboard.press(key)
  await showNote("Levels")
  await expectLines(...before)
})

test("the key of the main part leaves the zoom and writes in the first line", async () => {
  await showNote("Zoomed")
  await row("y").locator("[data-block-text]").click()
  await page.keyboard.press("Control+Alt+.")
  // The user can go on writing without a press.
  await page.keyboard.type("!")
  await expectLines("y!")
  await page.keyboard.press("Backspace")
  await page.keyboard.press("Escape")
  await page.keyboard.press("Escape")
  await page.keyboard.press("1")
  await expectLines("x", "y")
  await page.locator(`${outline} [data-block-editor]`).waitFor()
  // The same key was a command a moment ago. Now that the caret is in the first line, it is text.
  await page.keyboard.type("1")
  await expectLines("x1", "y")
  await page.keyboard.press("Control+z")
  await expectLines("x", "y")
})

test("whoever zooms with the mouse while writing goes on writing", async () => {
  await showNote("Pressed")
  await row("b").locator("[data-block-text]").click()
  await row("a").locator("[data-bullet]").click()
  await expectLines("a")
  // The zoomed line has no children yet, and the caret was in a line that is now hidden, so the
  // writing begins a new line under "a".
  await page.keyboard.type("under")
  await expectLines("a", "-under")
  await page.goBack()
  await page.locator("[data-zoom-bar]").waitFor({ state: "detached" })
  // Back leads to the zoomed line again, though the caret was outside of it at last.
  await row("b").locator("[data-block-text]").click()
  await page.keyboard.type("!")
  await row("a").locator("[data-bullet]").click()
  await expectLines("a", "-under")
  // The last change was made in "b", outside the zoomed branch, so undoing it leaves the zoom and
  // puts the caret there.
  await page.keyboard.press("Control+z")
  await row("b").locator("[contenteditable]:focus").waitFor()
  await page.goBack()
  await expectLines("a", "-under")
  await page.keyboard.type("it")
  await expectLines("a", "-under", "-it")
  await page.locator("[data-zoom-bar] button").first().click()
  await row("b").locator("[data-block-text]").click()
  await page.keyboard.press("End")
  await row("b").locator("[data-bullet]").click()
  await expectLines("b")
  await page.keyboard.type("2")
  await expectLines("b2")
  await page.locator("[data-zoom-bar] button").first().click()
  await page.keyboard.type("3")
  await row("b23").locator("[data-bullet]").click({ button: "right" })
  await page.getByRole("menuitem", { name: "Zoom in" }).click()
  await page.keyboard.type("4")
  await expectLines("b234")
  await page.goBack()
  await page.locator("[data-zoom-bar]").waitFor({ state: "detached" })
  await page.keyboard.type("5")
  await row("b2345").waitFor()
  // Within a tab, and out of it.
  await writeLine(page, "/tabs")
  await page.locator("[data-suggest] [role=option]").first().waitFor()
  await page.keyboard.press("Enter")
  await page.locator("[data-tab-content] [contenteditable]:focus").waitFor()
  await page.keyboard.type("i")
  await page.keyboard.press("Control+Alt+.")
  await page.keyboard.type("n")
  await expectLines("in")
  // Writes one letter after each step outwards, so a caret lost at any of them would leave a gap
  // in "inout".
  for (const letter of "out") {
    await page.keyboard.press("Control+Alt+,")
    await page.keyboard.type(letter)
  }
  await page.locator("[data-tab-content]").getByText("inout").waitFor()
  await page.locator("[data-zoom-bar]").waitFor({ state: "detached" })
  await page.keyboard.press("Control+Alt+.")
  await page.locator("[data-zoom-bar]").waitFor()
  await page.goBack()
  await page.locator("[data-zoom-bar]").waitFor({ state: "detached" })
  await page.keyboard.type("!")
  await page.locator("[data-tab-content]").getByText("inout!").waitFor()
})

test("whoever zooms out far down goes on writing there", async () => {
  await showNote("Far")
  const zoomed = await page.evaluate(id => {
    const { __outline } = globalThis as never as { __outline: { getState(): OutlineState } }
    return [...__outline.getState().trees.get(id!)!.children.get("__root__")!][280]
  }, ids.Far)
  await page.goto(`/app/?debug#/o/${ids.Far}/z/${zoomed}`)
  // An address that differs only in its hash loads nothing anew. The reload makes the zoomed line
  // the first thing that the page shows.
  await page.reload()
  await row("Line 280").locator("[data-block-text]").click()
  await page.keyboard.press("End")
  await page.keyboard.press("Control+Alt+,")
  await page.keyboard.type("!")
  await row("Line 280!").waitFor()
  await expect.poll(async () => (await row("Line 280!").boundingBox())!.y).toBeGreaterThan(0)
})

test("undo shows the whole note where it changes what is beside the zoomed block", async () => {
  await showNote("Zoomed")
  await row("x").locator("[data-block-text]").click()
  await page.keyboard.type("!")
  await row("y").locator("[data-block-text]").click()
  await page.keyboard.press("Control+Alt+.")
  await expectLines("y")
  // The change was made in "x", which is hidden while "y" is zoomed. The caret returns to "x" too,
  // as the next character shows.
  await page.keyboard.press("Control+z")
  await expectLines("x", "y")
  await page.locator(`${outline} [data-block-editor]`).waitFor()
  await page.keyboard.type("?")
  await expectLines("x?", "y")
})

test("files dropped on the upper half of a row come before it, and below the text at its end", async () => {
  await showNote("Files")
  // Builds the events by hand, since the mouse of the test can't bring files from outside the
  // browser. The coordinates matter, as they decide between before and after a row.
  const drag = (target: Locator, type: string, [clientX, clientY]: readonly number[]) =>
    target.evaluate(
      (target, event) => {
        const dataTransfer = new DataTransfer()
        dataTransfer.items.add(new File(["words"], "words.txt", { type: "text/plain" }))
        const { type, ...place } = event
        const options = { bubbles: true, cancelable: true, dataTransfer, ...place }
        target.dispatchEvent(new DragEvent(type, options))
      },
      { type, clientX, clientY },
    )
  const upperHalf = await pointIn("b", 0.1, 0.2)
  await drag(row("b"), "dragover", upperHalf)
  expect(await page.locator("[data-file-drop=before]").count()).toBe(1)
  await drag(row("b"), "drop", upperHalf)
  const kinds = () =>
    page
      .locator(`${outline} [data-block-id]`)
      .evaluateAll(blocks => blocks.map(block => block.getAttribute("data-kind")))
  // Plain lines have no kind and read as null, so the file now stands between "a" and "b".
  await expect.poll(kinds).toEqual([null, "file", null])
  expect(await page.locator("[data-file-drop]").count()).toBe(0)
  await drag(page.locator("[data-outline-tail]").first(), "drop", [600, 600])
  await expect.poll(kinds).toEqual([null, "file", null, "file"])
})

test("a link dragged here from another page lands below a row, and opens nowhere", async () => {
  await showNote("Elsewhere")
  const drag = (selector: string) =>
    page
      .locator(selector)
      .first()
      .evaluate(target => {
        const dataTransfer = new DataTransfer()
        dataTransfer.setData("text/html", '<a href="https://example.org/">Site</a>')
        return ["dragover", "drop"].map(type => {
          const options = { bubbles: true, cancelable: true, dataTransfer }
          // dispatchEvent returns false if a handler has prevented the default, which for a
          // dropped link would be to open it. So [false, false] means that both events were taken
          // care of.
          return target.dispatchEvent(new DragEvent(type, options))
        })
      })
  // Beside the outline the drop is only held back. The single "Site" in the lines below shows that
  // this one added nothing.
  expect(await drag("aside")).toEqual([false, false])
  expect(await drag(`${outline} [data-block-text]`)).toEqual([false, false])
  await expectLines("a", "Site", "b")
})

test("a branch folded on one side leaves the caret in sight on the other", async () => {
  await showNote("Twice")
  await row("b").locator("[data-block-text]").click()
  for (const key of ["Tab", "Escape", "Shift+O"]) await page.keyboard.press(key)
  const branch = page.locator('[data-pane^="panel:"] .row-parent')
  await branch.waitFor()
  await row("b").locator("[data-block-text]").click()
  // Folding "a" in the panel hides "b" on this side as well, where the caret was. It moves to the
  // end of "a", the nearest line still shown, so the next character gives "a!".
  await branch.getByRole("button", { name: "Fold" }).click()
  await page.keyboard.type("!")
  await expectLines("a!")
})
