/**
 * After inserting something into a note the user can go on writing, without a key or press in
 * between.
 */
import type { Page } from "playwright-core"
import { afterAll, beforeAll, expect, test } from "vitest"
import { openForAllTests } from "./beginAnew.ts"
import { collectErrors, openApp, openNote, outline, type TestApp, writeLine } from "./browser.ts"
import { drawPicture, silence, type TestFile, textFile } from "./mediaFiles.ts"
import { openWithNotes, type SeededDevice } from "./seedNotes.ts"

/**
 * How an option or button is chosen once the typing is done.
 */
type Hand = "mouse" | "keys"

/**
 * A way without a kind is tested for the writing alone, as the test then looks for no particular
 * block.
 */
interface Way {
  /** Inserts it by typing and pressing. */
  readonly put: (page: Page, hand: Hand) => Promise<unknown>
  /** The kind of the new block. */
  readonly kind?: string
  /** Whether it can only be inserted in an empty line. */
  readonly onlyAlone?: boolean
  /**
   * Tests mouse and keyboard, since they leave the focus in different places. Other cases only use
   * one of them.
   */
  readonly byBoth?: boolean
}

/**
 * Takes the first option whose text contains the name, by a click or with the arrow keys and
 * Enter.
 */
const pick = async (page: Page, hand: Hand, name: string) => {
  const row = page.locator("[role=option]").filter({ hasText: name }).first()
  await row.waitFor()
  if (hand === "mouse") return row.click()
  // The state is read before each press, so an option that is selected from the start gets no
  // arrow key. The limit of 40 ends the loop if the option never becomes selected.
  for (let tries = 0; (await row.getAttribute("aria-selected")) !== "true" && tries < 40; tries++) {
    await page.keyboard.press("ArrowDown")
  }
  await page.keyboard.press("Enter")
}

/**
 * For “Embed a note” this types “/embed” and then looks for the option by its full name.
 */
const slash = async (page: Page, hand: Hand, name: string) => {
  // Only the first word, as a space would end the command.
  await page.keyboard.type(`/${name.toLowerCase().split(" ")[0]}`)
  await pick(page, hand, name)
}

/**
 * Builds the paste event in the page, so the system's clipboard isn't involved.
 */
const paste = (page: Page, text: string) =>
  page.evaluate(address => {
    const clipboardData = new DataTransfer()
    clipboardData.setData("text/plain", address)
    const event = new ClipboardEvent("paste", { clipboardData, bubbles: true, cancelable: true })
    // Goes to whatever has the focus, so the cursor must already be in the note. The event
    // bubbles, which lets a listener further up receive it.
    document.activeElement!.dispatchEvent(event)
  }, text)

/**
 * Pasting an address offers several ways to show it, and display names the option to take.
 */
const pasteAs =
  (address: string, display: string): Way["put"] =>
  async (page, hand) => {
    await paste(page, address)
    await pick(page, hand, display)
  }

const fromDialog =
  (name: string, address: string): Way["put"] =>
  async (page, hand) => {
    await slash(page, hand, name)
    const dialog = page.getByRole("dialog")
    await dialog.waitFor()
    if (name === "Video") {
      await page.keyboard.press("Tab")
      await dialog.getByRole("tab", { name: "Link" }).click()
    }
    await dialog.getByRole("textbox").fill(address)
    // Enter leaves the focus in the text field until the dialog closes, while a click moves it to
    // the button first. Going on writing has to work after both.
    if (hand === "keys") await page.keyboard.press("Enter")
    else await dialog.getByRole("button", { name: "Insert" }).click()
  }

const chosen =
  (name: string, makeFile: (page: Page) => Promise<TestFile> | TestFile): Way["put"] =>
  async (page, hand) => {
    // The wait must begin before the command is given, since the chooser may open as soon as the
    // option is picked.
    const chooser = page.waitForEvent("filechooser")
    await slash(page, hand, name)
    await (await chooser).setFiles([await makeFile(page)])
  }

const fromList =
  (name: string, choice: string): Way["put"] =>
  async (page, hand) => {
    await slash(page, hand, name)
    await page.getByRole("dialog").waitFor()
    await page.keyboard.type(choice)
    await pick(page, hand, choice)
  }

const cats = "https://cats.example/"
const film = "https://youtu.be/abcdefghijk"

/**
 * For whatever needs no dialog, file or further choice after the slash command.
 */
const command =
  (name: string): Way["put"] =>
  (page, hand) =>
    slash(page, hand, name)

/**
 * The keys become the titles of tests and notes. Their order matters too: a way without byBoth is
 * tested by mouse at an even position and by keys at an odd one, so an entry put in between
 * switches the hand for those after it.
 */
const ways: Readonly<Record<string, Way>> = {
  "a picture's address": { put: page => paste(page, `${cats}cat.png`), kind: "image" },
  "an address": { put: pasteAs(cats, "link"), onlyAlone: true },
  "an address as a bookmark": { put: pasteAs(cats, "Bookmark"), kind: "bookmark", onlyAlone: true },
  "an address as a video": { put: pasteAs(film, "Video"), kind: "video", onlyAlone: true },
  "a bookmark": { put: fromDialog("Bookmark", cats), kind: "bookmark", byBoth: true },
  "a video": { put: fromDialog("Video", film), kind: "video", byBoth: true },
  "a page in a frame": {
    put: fromDialog("Web embed", "https://www.loom.com/share/0123456789"),
    kind: "webembed",
  },
  "a query": { put: command("Query"), kind: "query", byBoth: true },
  "a table": { put: command("Table"), kind: "table" },
  tabs: { put: command("Tabs"), kind: "tabs" },
  "a divider": { put: command("Divider"), kind: "divider", onlyAlone: true },
  "a picture": { put: chosen("Image", page => drawPicture(page, 320, 180)), kind: "image" },
  "a file": { put: chosen("File", () => textFile("a.txt", "text/plain", "cats")), kind: "file" },
  "a sound": { put: chosen("Audio", silence), kind: "audio" },
  "an embedded note": { put: fromList("Embed a note", "Garden"), kind: "embed" },
  "a template": { put: fromList("Template", "Week") },
  "a to-do": { put: command("To-do"), kind: "todo" },
  "a drawing in which nothing was drawn": {
    put: async (page, hand) => {
      await slash(page, hand, "Diagram")
      await page.locator("[data-diagram-done]").click()
      // Typing may start only when the editor is gone, or the words would be meant for the
      // drawing.
      await page.locator("[data-diagram-editor]").waitFor({ state: "detached" })
    },
    byBoth: true,
  },
  "a formula": { put: command("Formula"), kind: "code" },
}

let app: TestApp
let page: Page
let ids: SeededDevice["ids"]
let errors: string[]

/**
 * Worked out while the file loads, because test.each needs the list before any hook has run.
 */
const cases = Object.entries(ways).flatMap(([name, way], index) => {
  const byMouse = { title: `${name}, by mouse`, way, hand: "mouse" as const, text: "" }
  // By keys, a way that doesn't need an empty line is tried after some words, so that inserting in
  // the middle of writing is covered as well.
  const text = way.onlyAlone ? "" : "so "
  const byKeys = { title: `${name}, by keys`, way, hand: "keys" as const, text }
  if (way.byBoth) return [byMouse, byKeys]
  return index % 2 ? [byKeys] : [byMouse]
})

beforeAll(async () => {
  app = await openApp()
})
openForAllTests(async () => {
  // Each case gets its own note, whose one line repeats the title. Garden is the page to start
  // from and also the note that gets embedded.
  const notes = [{ title: "Garden" }, ...cases.map(({ title }) => ({ title, lines: [title] }))]
  const seeded = await openWithNotes(app, "Putter", notes, { isShared: true })
  ids = seeded.ids
  // The app asks another origin for these, and the browser withholds such an answer from the page
  // without this header.
  const headers = { "access-control-allow-origin": "*" }
  await seeded.device.route(/cats\.example/, route => route.fulfill({ headers, body: "" }))
  await seeded.device.route(/youtube\.com|loom\.com/, async route => {
    // The title of a video arrives late.
    await page.waitForTimeout(1500)
    await route.fulfill({ headers, json: { title: "A walk" } })
  })
  page = await openNote(seeded.device, ids.Garden)
  errors = collectErrors(page)
  return seeded.device
})
afterAll(() => app.close())

/** Everything that single keys could have changed. */
const surroundings = () =>
  page.evaluate(() => ({
    place: location.hash,
    look: document.documentElement.className,
    open: document.querySelectorAll('[role="dialog"], [role="menu"], [data-right-panel]').length,
    sidebar: document.querySelector('[data-slot="sidebar"]')?.getAttribute("data-state"),
  }))

const words = "dogs and cats"

test.each(cases)("whoever has put in $title, goes on writing", async each => {
  const { title, way, hand, text } = each
  // Changing the hash doesn't load the document again, so all cases run in the same page, one
  // after the other.
  await page.evaluate(id => {
    location.hash = `/o/${id}`
  }, ids[title]!)
  // The line is different in each note, so this can't be satisfied by the note of the case before.
  await page.locator(outline).getByText(title).waitFor()
  await writeLine(page, text)
  // Taken before anything is inserted. A dialog left open, or a letter that worked as a shortcut,
  // shows up as a difference afterwards.
  const before = await surroundings()
  await way.put(page, hand)
  // Thirteen characters at 70 ms take about 0.9 s, less than the 1.5 s for which a title is held
  // back. The answer can thus arrive when the words are already there, and mustn't disturb them.
  await page.keyboard.type(words, { delay: 70 })
  const written = page.locator(`${outline} .ProseMirror-focused`)
  // The match covers the whole text of the focused editor, so remains of a command or an address
  // would fail it, as would a letter that went elsewhere.
  await expect.poll(() => written.innerText()).toMatch(new RegExp(`^(so )?${words}$`))
  if (way.kind) await page.locator(`${outline} [data-kind=${way.kind}]`).waitFor()
  expect(await surroundings()).toEqual(before)
  // Empties the shared list while reading it, so that an error isn't reported again by the cases
  // after this one.
  expect(errors.splice(0)).toEqual([])
})
