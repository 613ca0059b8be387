/**
 * The first second after opening: the user types, pastes and opens other pages while code is still
 * loading.
 */
import type { Page } from "playwright-core"
import { afterAll, beforeAll, expect, test } from "vitest"
import { classIds } from "#model/objects/builtinClasses.ts"
import {
  goTo,
  openApp,
  openNote,
  outline,
  showPlace,
  type TestApp,
  titleField,
  waitUntilSaved,
  writeLine,
} from "./browser.ts"
import { press } from "./fastHand.ts"
import { shareDevice } from "./seedNotes.ts"

let app: TestApp

beforeAll(async () => {
  app = await openApp()
})
afterAll(() => app.close())

/**
 * The permissions let the tests write to the clipboard and paste from it without a prompt.
 */
const showNotes = shareDevice(() => app, { permissions: ["clipboard-read", "clipboard-write"] })

/** Delays a file of the application. Returns a function that lets it through. */
const holdCode = async (page: Page, file: string): Promise<() => Promise<void>> => {
  let release = () => {}
  const released = new Promise<void>(resolve => {
    release = resolve
  })
  // The route stays in place after the release, but its promise is then settled, so later requests
  // pass without delay. Continuing fails if the page has dropped the request meanwhile; that is
  // ignored, since nobody waits for the file any more.
  await page.route(`**/assets/${file}`, async route => {
    await released
    await route.continue().catch(() => {})
  })
  return async () => release()
}

/** Leads from a note that has this line to the day. */
const leaveForDay = async (page: Page, line: string) => {
  await goTo(page, "/journal")
  // The outline of the old note matches the same selector. Only when its line is gone does the
  // next wait mean the outline of the day.
  await page.locator(outline).getByText(line).waitFor({ state: "detached" })
  await page.locator(outline).waitFor()
}

/**
 * Gives the lines that are drawn, which in a long note may not be all of them.
 */
const lines = (page: Page) => page.locator(`${outline} [data-block-text]`).allInnerTexts()

test("what is typed before the application is there stays with the address that it was typed at", async () => {
  const { page, ids } = await showNotes([{ title: "Garden", lines: ["Soil"] }])
  await leaveForDay(page, "Soil")
  await waitUntilSaved(page)
  // The second round types nothing: even then the note must not get the focus, and the words of
  // the first round must still be in the day.
  for (const words of ["for today", ""]) {
    const letThrough = await holdCode(page, "*.js")
    // The scripts are held, so waiting for the load event would never end; "commit" returns as
    // soon as the new document begins to arrive.
    await page.reload({ waitUntil: "commit" })
    // The field can be focused although no script file has arrived yet. It only has to be
    // attached, as it need not count as visible.
    await page.locator("textarea:focus").waitFor({ state: "attached" })
    await page.keyboard.type(words)
    await goTo(page, `/o/${ids.Garden}`)
    await page.waitForTimeout(200)
    await letThrough()
    await page.locator(outline).getByText("Soil").waitFor()
    // That something doesn't happen can't be polled for, so late code gets a fixed time in which
    // it could still put the words into the wrong note.
    await page.waitForTimeout(1500)
    expect(await lines(page), words).toEqual(["Soil"])
    // With the body as active element, no field of the note has taken over the focus from the
    // early one.
    expect(await page.evaluate(() => document.activeElement?.tagName)).toBe("BODY")
    await goTo(page, "/journal")
    await page.locator(outline).getByText("for today").waitFor()
  }
})

test("what is typed while the notes are still being read stays in its note when one goes to another", async () => {
  const notes = [{ title: "Garden", lines: [[]] }, { title: "Aside" }]
  const { page, ids } = await showNotes(notes, "Aside")
  await showPlace(page, `/o/${ids.Garden}`)
  await waitUntilSaved(page)
  // Only the worker is held here. The application itself starts, but has no notes to show yet.
  const letThrough = await holdCode(page, "worker-*.js")
  await page.reload()
  await page.locator("textarea:focus").waitFor({ state: "attached" })
  await page.locator("[data-scroll]").waitFor()
  await page.keyboard.type("Soil")
  // Leaves before the worker is let through, so "Soil" has to be kept for Garden until that note
  // can be read.
  await goTo(page, `/o/${ids.Aside}`)
  await letThrough()
  await page.locator(outline).getByText("A line").waitFor()
  await goTo(page, `/o/${ids.Garden}`)
  await expect.poll(() => lines(page)).toContain("Soil")
})

test("whoever searches before the application is there finds the words in the search, not in the day", async () => {
  const { page } = await showNotes([{ title: "Garden", lines: ["Soil"] }])
  await leaveForDay(page, "Soil")
  await waitUntilSaved(page)
  const letThrough = await holdCode(page, "*.js")
  await page.reload({ waitUntil: "commit" })
  await page.locator("textarea:focus").waitFor({ state: "attached" })
  await page.keyboard.press("Control+k")
  // Typed while every script is held, so the shortcut and the letters have to be remembered and
  // handed to the search later.
  await page.keyboard.type("gar")
  await letThrough()
  const search = page.getByRole("dialog").getByRole("combobox")
  await expect.poll(() => search.inputValue()).toBe("gar")
  // Even if the notes are still being read, this opens the note instead of making one.
  await page.keyboard.press("Enter")
  await page.locator(outline).getByText("Soil").waitFor()
  await leaveForDay(page, "Soil")
  // The letters could also have landed in the day that was open when they were typed, so that is
  // checked last.
  expect((await lines(page)).join()).not.toContain("gar")
})

test("what is typed behind an Enter in a search stands in the note that it opens, before anything is loaded", async () => {
  const { page } = await showNotes([{ title: "Garden" }, { title: "Ann" }])
  // "Ann" is among the seeded notes and "Reeds" isn't, so Enter has to work for a note that exists
  // and for one that doesn't yet.
  for (const title of ["Ann", "Reeds"]) {
    await waitUntilSaved(page)
    const letThrough = await holdCode(page, "*.js")
    await page.reload({ waitUntil: "commit" })
    await page.locator("textarea:focus").waitFor({ state: "attached" })
    await page.keyboard.press("Control+k")
    // The line break is typed as Enter: it confirms the search, and what follows belongs into the
    // note.
    await page.keyboard.type(`${title}\nby the lake`)
    await letThrough()
    await page.locator(outline).getByText("by the lake").waitFor()
    // Text in an outline doesn't tell which note it is in; the title does.
    await expect.poll(() => titleField(page).inputValue()).toBe(title)
  }
})

test("whoever searches before the text is there again keeps the search, and then writes on", async () => {
  const { page } = await showNotes([{ title: "Garden" }])
  await leaveForDay(page, "A line")
  // The space at the end stays in the line, so that "the sink" typed later gives "fix the sink".
  await writeLine(page, "fix ")
  await waitUntilSaved(page)
  // Without its worker, the page can't read any notes.
  const letThrough = await holdCode(page, "worker-*.js")
  await page.reload()
  await page.locator("textarea:focus").waitFor({ state: "attached" })
  await page.locator("[data-scroll]").waitFor()
  await page.keyboard.press("Control+k")
  const search = page.getByRole("dialog").getByRole("combobox")
  await search.waitFor()
  await page.keyboard.type("gar")
  await letThrough()
  await page.locator(outline).getByText("fix").waitFor()
  // Gives the text that has just appeared time to take the focus. If it did, "den" would miss the
  // search field, and its value would stay "gar".
  await page.waitForTimeout(1000)
  await page.keyboard.type("den")
  expect(await search.inputValue()).toBe("garden")
  await page.keyboard.press("Escape")
  await search.waitFor({ state: "detached" })
  // No click comes before this: closing the search has to give the caret back to the end of the
  // line.
  await page.keyboard.type("the sink")
  await page.locator(outline).getByText("fix the sink").waitFor()
})

test("a paste on a slow line goes to where the caret was, whatever one does meanwhile", async () => {
  const notes = [{ title: "Garden", lines: ["Soil"] }, { title: "Aside" }]
  const { page, ids } = await showNotes(notes)
  // Markdown, so the result shows whether the paste was really converted: "**and** seeds" must
  // become "and seeds".
  const copy = () => page.evaluate(() => navigator.clipboard.writeText("**and** seeds"))
  await copy()
  // Each part starts with a reload, because code that the page has loaded once would not be
  // requested again and could not be held.
  const begin = async () => {
    const letThrough = await holdCode(page, "pasteIntoBlock-*.js")
    await page.reload()
    await page.locator(outline).getByText("Soil").waitFor()
    return letThrough
  }
  let letThrough = await begin()
  await writeLine(page, "Sun ")
  await page.keyboard.press("Control+v")
  await page.keyboard.press("Enter")
  await page.keyboard.type("Rain")
  await letThrough()
  // The paste arrives last but goes behind "Sun ", where the caret was at Control+v, and not
  // behind "Rain".
  await expect.poll(() => lines(page)).toEqual(["Soil", "Sun and seeds", "Rain"])
  // The late paste must not move the caret either: typing goes on behind "Rain".
  await page.keyboard.type(" falls")
  await expect.poll(() => lines(page)).toEqual(["Soil", "Sun and seeds", "Rain falls"])
  await waitUntilSaved(page)

  letThrough = await begin()
  await writeLine(page, "Wind ")
  await page.keyboard.press("Control+v")
  // Now the whole note is left while its paste is waiting. The text must reach Garden, and the
  // caret in Aside must stay where it is.
  await goTo(page, `/o/${ids.Aside}`)
  await page.locator(outline).getByText("A line").click()
  await page.keyboard.press("End")
  await letThrough()
  await page.waitForTimeout(1000)
  await page.keyboard.type(" goes on")
  await expect.poll(() => lines(page)).toEqual(["A line goes on"])
  await goTo(page, `/o/${ids.Garden}`)
  const all = ["Soil", "Sun and seeds", "Rain falls", "Wind and seeds"]
  await expect.poll(() => lines(page)).toEqual(all)
})

test("links, tags and commands that are typed before the notes are read become what they always do", async () => {
  const notes = [{ title: "Garden" }, { title: "health", classId: classIds.tag }]
  const { page } = await showNotes(notes)
  await leaveForDay(page, "A line")
  await writeLine(page, "Today")
  await waitUntilSaved(page)
  const letThrough = await holdCode(page, "worker-*.js")
  await page.reload()
  await page.locator("textarea:focus").waitFor({ state: "attached" })
  await page.locator("[data-scroll]").waitFor()
  // The first line break leaves "Today" and begins a line. The link, the tag and the command are
  // then typed as plain keys while the page can't look up any note.
  await page.keyboard.type("\nsee [[Garden]] and #health\n\n/quote\nSalt")
  await letThrough()
  const day = page.locator(outline)
  await day.locator("[data-wiki-link]").getByText("Garden").waitFor()
  await day.getByText("Salt", { exact: true }).waitFor()
  // Brackets or a command left in the text would mean that the keys were kept as mere letters.
  expect((await lines(page)).join("\n")).not.toMatch(/\[\[|\/quote/)
})

test("keys for formats and links that are pressed before a new note has its line do what they always do", async () => {
  const { device, page } = await showNotes([{ title: "Ann" }])
  const devtools = await device.newCDPSession(page)
  await page.getByRole("button", { name: "New note" }).click()
  await page.keyboard.type(`Visits ${Date.now()}`)
  // Words are spread into letters because `press` takes one key at a time; "Met" as a whole would
  // be sent as the name of a key.
  const met = ["Tab", "Control+b", ..."Met", "Control+b", " ", "@", ..."Ann", "Enter", ..." at ten"]
  const lines = ["Enter", "Tab", ..."tea", "Enter", "Shift+Tab", ..."call", "Control+Enter"]
  // The first of these keys makes the note.
  await Promise.all(["Enter", ...met, ...lines].flatMap(key => press(devtools, key)))
  const written = () => linesAround(page, "tea")
  // `linesAround` puts a space between the parts of a line, and a part without text, such as the
  // link, is empty. The bold word, a space, the link and " at ten" therefore have five spaces
  // between "bold" and "at".
  const expected = ["- Met/bold     at ten", "- tea", "todo call"]
  await expect.poll(written).toEqual(expect.arrayContaining(expected))
  await page.locator(`${outline} [data-wiki-link]`).getByText("Ann").waitFor()
})

test("Enter writes in the note that the search has opened, even before its text is drawn", async () => {
  const { device, page } = await showNotes([{ title: "Ann" }, { title: "Garden", lines: ["Soil"] }])
  const devtools = await device.newCDPSession(page)
  await page.keyboard.press("Control+k")
  await page.keyboard.type("Garden")
  await page.getByRole("dialog").getByRole("option", { name: "Garden" }).first().waitFor()
  // The first Enter opens the note and the second must already act in it. All keys are sent
  // without waiting for the page, so nothing ensures that the text is drawn in between.
  await Promise.all(["Enter", "Enter", ..." and sun"].flatMap(key => press(devtools, key)))
  await page.locator(outline).getByText("and sun").waitFor()
})

/** A heading, a list in a list, bold words and a link, and 3,000 words behind them. */
const article = `<h2>Delta</h2><p>Read <a href="https://e.com/a">this</a> <b>twice</b></p>
  <ul><li>Banks<ul><li>North</li></ul></li></ul>${"<p>Salt and silt in the water</p>".repeat(500)}`

/**
 * In the notation of `linesAround`: kind or "-", then the parts with their marks. "Read " keeps
 * its own space beside the added one, which makes two. "Banks > - North" proves the nesting, and
 * the last line shows that typing goes on right behind the paste.
 */
const pastedLines = [
  "h2 Delta",
  "- Read  this/link   twice/bold",
  "- Banks",
  "Banks > - North",
  "- Salt and silt in the water",
  "- Salt and silt in the waterand on",
]

const copyArticle = (page: Page) =>
  page.evaluate(async html => {
    // Line ends are set before the other tags are removed; the other way round, no closing tag
    // would be left to mark them.
    const text = html.replace(/<\/(p|h2|li)>/g, "\n").replace(/<[^>]*>/g, "")
    const item = { "text/html": html, "text/plain": text }
    await navigator.clipboard.write([new ClipboardItem(item)])
  }, article)

/** The lines of the outline that has this one, some with the line above them. The page draws only some of them. */
const linesAround = (page: Page, line: string) =>
  page.evaluate(searched => {
    interface Block {
      readonly kind?: string
      readonly parentId: string | null
      readonly content: readonly { text?: string; marks?: readonly { type: string }[] }[]
    }
    type Trees = ReadonlyMap<string, { blocks: ReadonlyMap<string, Block> }>
    // Reads the state that the page exposes globally, as the DOM would lack the lines that aren't
    // drawn.
    const { __outline } = globalThis as unknown as { __outline: { getState(): { trees: Trees } } }
    const wordsOf = ({ content }: Block) =>
      content.map(({ text, marks = [] }) => [text, ...marks.map(({ type }) => type)].join("/"))
    for (const { blocks } of __outline.getState().trees.values()) {
      const lines = [...blocks.values()].flatMap(block => {
        const parent = blocks.get(block.parentId ?? "")
        const line = [block.kind ?? "-", ...wordsOf(block)].join(" ")
        // A block with a known parent gives two entries, such as "- North" and "Banks > - North",
        // so a test can ask for the line with or without its place.
        return parent ? [line, `${wordsOf(parent)} > ${line}`] : line
      })
      // Equal lines are merged, so the 500 equal paragraphs appear once and their number isn't
      // checked. Only the first outline that contains the text is returned.
      if (lines.some(text => text.includes(searched))) return [...new Set(lines)]
    }
    // An empty list lets a poll go on until the text is there.
    return []
  }, line)

test.each(["a new note", "the application"])(
  "an article that is pasted at once into %s is there like any paste",
  async place => {
    const { page } = await showNotes([{ title: "Garden" }])
    await copyArticle(page)
    if (place === "a new note") {
      await page.getByRole("button", { name: "New note" }).click()
      await page.keyboard.type(`Rivers ${Date.now()}`)
      await page.keyboard.press("Enter")
    } else {
      await leaveForDay(page, "A line")
      await waitUntilSaved(page)
      // Nothing is held back here; the keys merely follow as soon as the early field has the
      // focus, while the scripts are still on their way.
      await page.reload({ waitUntil: "commit" })
      await page.locator("textarea:focus").waitFor({ state: "attached" })
    }
    await page.keyboard.type("So: ")
    await page.keyboard.press("Enter")
    await page.keyboard.press("Control+v")
    await page.keyboard.type("and on")
    const around = () => linesAround(page, "and on")
    await expect.poll(around).toEqual(expect.arrayContaining(pastedLines))
  },
)

test("whoever writes in a note that another device merges away goes on in the line", async () => {
  const notes = [
    { title: "Garden", lines: ["Soil"] },
    { title: "Yard", lines: ["Gate"] },
  ]
  const { name, page: here, ids } = await showNotes(notes)
  await writeLine(here, "Sun and ")
  // The other device can only merge what has reached the server, so the unfinished line is saved
  // first.
  await waitUntilSaved(here)
  const there = await openNote(await app.openDevice(name), ids.Garden)
  await there.locator(outline).getByText("Sun and").waitFor()
  await there.getByRole("button", { name: "More", exact: true }).click()
  await there.getByRole("menuitem", { name: "Merge with another note" }).click()
  await there.getByPlaceholder("Search notes").fill("Yard")
  await there.getByRole("option", { name: "Yard" }).click()
  await there.getByRole("button", { name: "Merge into Yard" }).click()
  await there.getByText("From Garden").waitFor()
  // "Gate" comes from Yard, so its appearance here shows that the merge has arrived on this
  // device.
  await here.locator(outline).getByText("Gate").waitFor()
  // There is no click before this, so the letters reach the line only if focus and caret have
  // outlived the merge. The pauses spread them over the time in which the page may still be
  // changing.
  await here.keyboard.type("dad rain", { delay: 60 })
  await here.locator(outline).getByText("Sun and dad rain").waitFor()
})
