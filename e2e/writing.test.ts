/*
 * Runs the application in a browser and checks that text typed, pasted or composed at awkward
 * moments ends up whole and in the right line. The tests share one application, and each makes its
 * own notes through `showNotes`. Keys go through Playwright where the page may keep up, and
 * straight through DevTools, often without waiting for an answer, where they have to overtake it.
 * The result is read from the page or, with `storedLines`, from the server's database. Saving lags
 * behind typing, so stored lines are polled until they match.
 */
import type { Locator, Page } from "playwright-core"
import { afterAll, beforeAll, expect, test } from "vitest"
import { createRandom } from "../harness/random.ts"
import type { InlineContent } from "../src/model/content/inlineContent.ts"
import { goTo, openApp, outline, type TestApp, waitUntilSaved, writeLine } from "./browser.ts"
import { compose, press, typeRandomly } from "./fastHand.ts"
import { OutlineModel } from "./outlineModel.ts"
import { shareDevice } from "./seedNotes.ts"

let app: TestApp
beforeAll(async () => {
  app = await openApp()
})
afterAll(() => app.close())

const showNotes = shareDevice(() => app)

interface StoredBlock {
  readonly id: string
  readonly parent: string | null
  /**
   * JSON text of a list of inline nodes, which `storedLines` parses.
   */
  readonly content: string
}

/** The lines of a note on the server. */
const storedLines = (noteId: string): string[] => {
  // One query gets the blocks of all levels in the order of their keys. The filter in `under`
  // keeps this order, so the lines below one parent need no sorting.
  const blocks = app.server
    .store!.db.prepare(
      `SELECT id, parent_id AS parent, content FROM blocks
       WHERE object_id = ? AND deleted_at IS NULL ORDER BY sort_key`,
    )
    .all(noteId) as StoredBlock[]
  // A node that isn't text, such as a link, becomes "?", so that tests can see its place without
  // knowing its content.
  const textOf = ({ content }: StoredBlock) =>
    (JSON.parse(content) as InlineContent)
      .map(node => (node.type === "text" ? node.text : "?"))
      .join("")
  // Puts each block before its children and indents them by two more spaces, so "two" under "one"
  // gives "one", "  two". A block whose parent isn't among the rows is left out.
  const under = (parent: string | null, blank: string): string[] =>
    blocks
      .filter(block => (block.parent ?? null) === parent)
      .flatMap(block => [blank + textOf(block), ...under(block.id, `${blank}  `)])
  return under(null, "")
}

test("what is typed at full speed into a note is what the server has at the end", async () => {
  const lines = ["one", "two", "three"]
  const { device, page, ids } = await showNotes([{ title: "Note", lines }])
  await page.setViewportSize({ width: 2400, height: 800 })
  const devtools = await device.newCDPSession(page)
  const first = page.locator("[data-outline] [data-block-text]").first()
  await first.waitFor()
  const { x, y, width, height } = (await first.boundingBox())!
  const model = new OutlineModel(lines)
  // The model starts where the click below puts the caret, at the end of "one". From there both
  // get the same keys.
  model.endOfLine(0)
  const random = createRandom(3)
  // Two pixels inside the right edge of the line, which is behind its text.
  const click = { x: x + width - 2, y: y + height / 2, button: "left", clickCount: 1 } as const
  // The first keys are sent right after the click, without waiting for the caret.
  const clicked = [
    devtools.send("Input.dispatchMouseEvent", { type: "mousePressed", ...click }),
    devtools.send("Input.dispatchMouseEvent", { type: "mouseReleased", ...click }),
  ]
  // 400 random steps in all. The model follows them and so knows the lines that the server should
  // have.
  for (let round = 0; round < 8; round++) await typeRandomly(devtools, model, random, 50)
  // Awaited this late on purpose: waiting earlier would give the page time to set the caret before
  // the first key.
  await Promise.all(clicked)
  await waitUntilSaved(page)
  // `draw` has to give lines in the form of `storedLines`, or the two couldn't be compared.
  await expect.poll(() => storedLines(ids.Note!)).toEqual(model.draw())
})

test("one goes on writing behind a pasted table", async () => {
  const { page, ids } = await showNotes([{ title: "Note", lines: ["one"] }])
  await writeLine(page, "two")
  // Builds the paste event by hand, so the test doesn't depend on the system's clipboard. Tabs and
  // line breaks make the text a table of two by two. It goes to the focused element, so the caret
  // has to be in a line already.
  await page.evaluate(() => {
    const clipboardData = new DataTransfer()
    clipboardData.setData("text/plain", "a\tb\nc\td")
    const event = new ClipboardEvent("paste", { clipboardData, bubbles: true, cancelable: true })
    document.activeElement!.dispatchEvent(event)
  })
  // If the table were selected, "d" would delete it.
  await page.keyboard.type("done")
  await waitUntilSaved(page)
  // The table is stored as one line: its four texts with a node that isn't text between each two,
  // hence "a?b?c?d".
  await expect.poll(() => storedLines(ids.Note!)).toEqual(["one", "two", "a?b?c?d", "done"])
})

test("a sentence behind an @ stays when its note is left with the list of notes open", async () => {
  const { page, ids } = await showNotes([{ title: "Note" }, { title: "Other", lines: ["one"] }])
  await writeLine(page, "Post by @press yesterday")
  // Makes sure that the list is open at the moment the note is left.
  await page.locator("[data-format-toolbar=mention]").waitFor()
  await goTo(page, `/o/${ids.Other}`)
  await page.locator(outline).getByText("one").waitFor()
  // Polled, as the note is left without waiting for it to be saved.
  await expect.poll(() => storedLines(ids.Note!)).toContain("Post by @press yesterday")
})

test("a press anywhere below a short text goes on with it", async () => {
  const note = { title: "Note", properties: { layout: "document" }, lines: ["one"] }
  const { page, ids } = await showNotes([note])
  const text = (await page.getByText("one").boundingBox())!
  // 200 pixels below the line, where there is no text to hit.
  await page.mouse.click(text.x + 40, text.y + 200)
  // If the line were selected, "d" would delete it.
  await page.keyboard.type("done")
  await expect.poll(() => storedLines(ids.Note!)).toEqual(["one", "done"])

  // Lines that were selected by dragging below the text stay selected.
  await page.mouse.move(text.x + 5, text.y + 8)
  // Begins inside "one" and ends in the empty space, so both lines are selected and Delete leaves
  // a single empty one.
  await page.mouse.down()
  await page.mouse.move(text.x + 40, text.y + 200, { steps: 8 })
  await page.mouse.up()
  await page.keyboard.press("Delete")
  await expect.poll(() => storedLines(ids.Note!)).toEqual([""])
})

/**
 * Needs the caret in a line. Nothing waits between the steps, so the words at the end show whether
 * the caret comes back behind the link in time. From "A line" this makes "A line ? and more" as
 * `storedLines` reads it, with the link as "?".
 */
const linkNewPage = async ({ keyboard }: Page, title: string): Promise<void> => {
  await keyboard.press("End")
  await keyboard.type(" /subpage")
  await keyboard.press("Enter")
  await keyboard.type(title)
  await keyboard.press("Enter")
  await keyboard.type(" and more")
}

test("one goes on writing in the panel behind a link to a new page", async () => {
  const notes = [{ title: "Note", lines: [{ to: "Beside" }] }, { title: "Beside" }]
  const { page, ids } = await showNotes(notes)
  // With Shift the link opens its note in the panel and leaves the first one where it is.
  await page.locator("[data-wiki-link]").click({ modifiers: ["Shift"] })
  await page.locator("[data-panel-object]").getByText("A line").click()
  await linkNewPage(page, "Under it")
  // Read from the note in the panel, which is where the link and the words behind it belong.
  await expect.poll(() => storedLines(ids.Beside!)).toEqual(["A line ? and more"])
  await page.getByRole("tab", { name: "Under it" }).waitFor()
})

test("one goes on writing in a narrow window behind a link to a new page", async () => {
  const { page, ids } = await showNotes([{ title: "Note" }])
  await page.setViewportSize({ width: 700, height: 800 })
  await page.getByText("A line").click()
  await linkNewPage(page, "New")
  await expect.poll(() => storedLines(ids.Note!)).toEqual(["A line ? and more"])
})

test("a day's note has every key since the click that began it", async () => {
  const { device, page } = await showNotes([{ title: "Note" }])
  const devtools = await device.newCDPSession(page)
  const rows = page.locator("[data-outline] [data-block-text]")
  // `type` starts right after the click, before the editor is waited for. The "!" comes once the
  // editor is there, and so shows that the caret is behind the earlier keys.
  const write = async (day: string, type: () => Promise<unknown>) => {
    await goTo(page, `/journal/${day}`)
    await page.locator("[data-start-writing]").click()
    await type()
    await page.locator("[data-block-editor]").waitFor()
    await page.keyboard.type("!")
    return rows.allInnerTexts()
  }
  // Outside of a text, "d" and "g t" would be commands.
  const keys = ["-", " ", "d", "x", "Backspace", "Enter", "g", "t"]
  // All keys are sent at once. "- " leaves no text, "x" is taken back by Backspace, and Enter
  // parts the rest into "d" and "gt", to which the "!" is added.
  const typed = await write("2024-03-05", () =>
    Promise.all(keys.flatMap(key => press(devtools, key))),
  )
  expect(typed).toEqual(["d", "gt!"])
  expect(await write("2024-03-06", () => compose(devtools, "ni'hao", "你好"))).toEqual(["你好!"])
})

test("the caret of a new note comes between two words of an input method, not into one", async () => {
  const { device, page } = await showNotes([{ title: "Note" }])
  const devtools = await device.newCDPSession(page)
  // The caret is behind the first letter, so the text needs at least one.
  const begin = (text: string) =>
    devtools.send("Input.imeSetComposition", { text, selectionStart: 1, selectionEnd: 1 })
  await goTo(page, "/journal/2024-03-07")
  await page.locator("[data-start-writing]").click()
  await begin("n")
  // The letter shows in the line that stands in for the editor, so the composition has begun
  // before the editor could take it.
  await page.locator("[data-coming-line]").getByText("n", { exact: true }).waitFor()
  // Keys that are pressed while the page is busy arrive all at once.
  const busy = page.evaluate("for (const end = Date.now() + 200; Date.now() < end; );")
  // The loop blocks the page for 200 milliseconds, so the end of one word and the beginning of the
  // next reach it with no gap. That gap is where the caret would otherwise move into the editor.
  await Promise.all([busy, devtools.send("Input.insertText", { text: "你" }), begin("h")])
  // Gives the page time to move the caret while "h" is still being composed, which would break the
  // second word.
  await page.waitForTimeout(100)
  await devtools.send("Input.insertText", { text: "好" })
  await page.locator("[data-block-editor]:focus").waitFor()
  // Both characters in order show that neither word was lost or cut.
  await expect.poll(() => page.locator("[data-block-editor]").innerText()).toBe("你好")
})

test("a part has every key since the press that began it, until another line is pressed", async () => {
  const { device, page } = await showNotes([{ title: "Note", lines: ["", "Below"] }])
  const devtools = await device.newCDPSession(page)
  const type = (...keys: string[]) => keys.flatMap(key => press(devtools, key))
  /** Returns a function that presses the element without waiting for the page. */
  const pressOn = async (target: Locator) => {
    // The place is measured ahead, so the press itself can go out together with the keys behind
    // it.
    const { x, y } = (await target.boundingBox())!
    const place = { x: x + 9, y: y + 9, button: "left", clickCount: 1 } as const
    return () =>
      (["mousePressed", "mouseReleased"] as const).map(event =>
        devtools.send("Input.dispatchMouseEvent", { type: event, ...place }),
      )
  }
  const startOf = (part: string) => page.getByRole("button", { name: `Start writing ${part}` })
  const linesOf = (part: string) => page.locator(`[data-part="${part}"] [data-block-text]`)
  await startOf("agency").waitFor()

  // Outside of a text, "d" and "g t" would be commands.
  const pressAgency = await pressOn(startOf("agency"))
  // The order in the list is the order of sending: the press comes first, then the keys, with no
  // answer awaited in between.
  await Promise.all([...pressAgency(), ...type("Enter", "d", "x", "Backspace", "Enter", "g", "t")])
  await page.locator('[data-part="agency"] [contenteditable]:focus').waitFor()
  await page.keyboard.type("!")
  // The first Enter leaves a line above what is typed, so the comparison begins with the second
  // line.
  expect((await linesOf("agency").allInnerTexts()).slice(1, 3)).toEqual(["d", "gt!"])

  const pressReference = await pressOn(startOf("reference"))
  // Both places are measured before the first press, since the keys between the two presses leave
  // no time for it.
  const pressLine = await pressOn(linesOf("notes").first())
  // "da" belongs to the part that was pressed first, and "gt" to the line pressed after it, though
  // all of it is sent in one go.
  await Promise.all([...pressReference(), ...type("d", "a"), ...pressLine(), ...type("g", "t")])
  await linesOf("reference").getByText("da").waitFor()
  await page.keyboard.type("!")
  expect(await linesOf("notes").allInnerTexts()).toEqual(["gt!", "Below"])
})

test("a word that an input method began before the application was there comes whole", async () => {
  const { device, page: before } = await showNotes([{ title: "Note" }])
  await goTo(before, "/journal")
  await writeLine(before, "It rains")
  const page = await device.newPage()
  // Holds back each script by half a second, so that the page can be typed into before the
  // application runs.
  await page.route("**/assets/*.js", async route => {
    await new Promise(done => setTimeout(done, 500))
    await route.continue()
  })
  // Returns as soon as the page begins to arrive. Waiting for it to load would also wait for the
  // scripts.
  await page.goto("/app/#/journal", { waitUntil: "commit" })
  // Asks for the focused field to exist and not to be visible, as it may be hidden.
  await page.locator("textarea:focus").waitFor({ state: "attached" })
  const devtools = await device.newCDPSession(page)
  const spell = (text: string) =>
    devtools.send("Input.imeSetComposition", { text, selectionStart: 1, selectionEnd: 1 })
  await spell("n")
  await page.locator("[data-coming-line]").getByText("n", { exact: true }).waitFor()
  // This key is for the input method's list of characters.
  await page.keyboard.press("Escape")
  // Goes on with the same composition, which shows that Escape didn't end it.
  await spell("ni")
  await devtools.send("Input.insertText", { text: "你" })
  await page.locator("[data-block-editor]:focus").waitFor()
  await page.keyboard.type("!")
  const lines = page.locator(`${outline} [data-block-text]`)
  await expect.poll(() => lines.allInnerTexts()).toEqual(["It rains", "你!"])
  // Lets the held requests finish first, so none is continued on a page that has closed.
  await page.unrouteAll({ behavior: "wait" })
  await page.close()
})

test("whoever wrote in a line that was deleted elsewhere while the page was away goes on at the end", async () => {
  const { page } = await showNotes([{ title: "Note", lines: ["First"] }])
  await writeLine(page, "Last")
  await waitUntilSaved(page)
  // Runs before the page's own scripts and gives the remembered line an id that no block has, as
  // if the line had been deleted elsewhere. Without a stored value, "null" is parsed and spread
  // into an empty object, so nothing throws.
  const forgetting = await page.addInitScript(() => {
    const key = "plenk-os:written-line"
    const written = JSON.parse(sessionStorage.getItem(key) ?? "null")
    const line = { ...written?.line, id: crypto.randomUUID() }
    sessionStorage.setItem(key, JSON.stringify({ ...written, line }))
  })
  await page.reload({ waitUntil: "commit" })
  // Removed once the reload has begun, so later loads keep what they remember.
  await forgetting.dispose()
  await page.locator("textarea:focus").waitFor({ state: "attached" })
  await page.keyboard.type("dad had a map", { delay: 150 })
  const lines = page.locator(`${outline} [data-block-text]`)
  // The text comes whole in a line of its own at the end, and "Last" is left as it was.
  await expect.poll(() => lines.allInnerTexts()).toEqual(["First", "Last", "dad had a map"])
})

test("what is typed for a note that is still coming stays out of the one in the panel", async () => {
  const notes = [
    { title: "Near", lines: ["Near line"] },
    { title: "Hub", lines: [{ to: "Near" }] },
    { title: "Far", lines: ["Far line"] },
  ]
  const { page, ids } = await showNotes(notes, "Hub")
  await page.setViewportSize({ width: 1400, height: 900 })
  await page.locator("[data-wiki-link]").click({ modifiers: ["Shift"] })
  const near = page.locator("[data-panel-object] [data-outline]").first()
  await near.getByText("Near line").waitFor()
  // Presses in the middle, 60 pixels above the lower edge, which is below the few lines of these
  // notes.
  const pressUnder = async (scroller: string) => {
    const box = (await page.locator(scroller).boundingBox())!
    await page.mouse.click(box.x + box.width / 2, box.y + box.height - 60)
  }
  // With the server stopped, the far note can't arrive, and the page stays between the two notes
  // for as long as the test needs.
  await app.server.stop()
  await page.evaluate(`location.hash = "#/o/${ids.Far}"`)
  // Once the link is gone, the hub has left the main area, so the next press can't land in it.
  await page.locator("[data-scroll]").getByText("Near").waitFor({ state: "detached" })
  await pressUnder("[data-scroll]")
  await page.keyboard.type("for the far one")
  await pressUnder("[data-panel-scroll]")
  await page.keyboard.type("for the near one")
  // The note in the panel is already loaded and takes its text without the server. The exact match
  // fails if words for the far note got in.
  await near.getByText("for the near one", { exact: true }).waitFor()
  await app.server.restart()
  // The words typed while the far note was missing have to appear in it once it comes.
  await page.locator(outline).getByText("for the far one", { exact: true }).waitFor()
})
