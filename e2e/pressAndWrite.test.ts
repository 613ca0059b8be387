/*
 * Presses and types before a page, its text or a new note is there, and checks that the words end
 * up in the note they were meant for. Pages come from two shared devices, one connected directly
 * to the app and one through a network that a test can mute, stall or cut, or from a device opened
 * for a single test. Typical is a fixed order: bring the page into an unfinished state, write, let
 * it finish, then compare the lines. Some tests count on being the first on their device, so their
 * order matters.
 */
import type { Locator } from "playwright-core"
import { afterAll, beforeAll, beforeEach, expect, test } from "vitest"
import { classIds } from "#model/objects/builtinClasses.ts"
import { type Network, openNetwork } from "../harness/network.ts"
import {
  goTo,
  openApp,
  openReady,
  outline,
  type TestApp,
  titleField,
  waitUntilSaved,
  writeLine,
} from "./browser.ts"
import { openWithNotes, shareDevice } from "./seedNotes.ts"

let app: TestApp
let network: Network
// The network is opened towards the app's port, so the app has to run first.
beforeAll(async () => {
  app = await openApp()
  network = await openNetwork(app.server.port)
})
// A test that fails while the network is muted or stalled must not pass that on to the next one.
beforeEach(() => network.restore())
afterAll(async () => {
  await app.close()
  network.close()
})

const showNotes = shareDevice(() => app)

/** On a device whose network can fail. */
const showOnNetwork = shareDevice(() => app, {
  // A getter, since this object is made when the module loads, while `network` gets its value
  // later in `beforeAll`.
  get baseURL() {
    return network.url
  },
})

test("what is typed while the page loads on an old phone's processor is written", async () => {
  // The first test on this device, so that the day is empty.
  const { device, page, ids } = await showNotes([{ title: "Garden" }])
  await waitUntilSaved(page)
  const devtools = await device.newCDPSession(page)
  // A rate of 6 makes the processor six times slower, and 1 gives it its full speed back.
  const slowDown = (rate: number) => devtools.send("Emulation.setCPUThrottlingRate", { rate })
  // The day as YYYY-MM-DD in UTC. The three distant days below differ, so that each is still empty
  // in its round.
  const dayAfter = (days: number) =>
    new Date(Date.now() + 86_400_000 * days).toISOString().slice(0, 10)
  const firstField = "textarea"
  const drawnPage = "[data-scroll]"
  // Each row names a place, a sign that it is drawn, the words, and what must be there before a
  // press. With null nothing is pressed, and typing begins as soon as there is a textarea.
  for (const [place, sign, words, pressedOnce] of [
    ["/journal", outline, "fix the sink", null],
    ["/journal", outline, "dad had a map", firstField],
    [`/o/${ids.Garden}`, "text=A line", "eggs and milk", firstField],
    [`/journal/${dayAfter(39)}`, "[data-start-writing]", "jam and honey", null],
    [`/journal/${dayAfter(40)}`, "[data-start-writing]", "sandwich lakes", firstField],
    [`/journal/${dayAfter(41)}`, "[data-start-writing]", "a bag of salt", drawnPage],
  ] as const) {
    await goTo(page, place)
    await page.locator(sign).waitFor()
    await slowDown(6)
    // Returns when the new document begins to arrive, so that the keys fall into the time of
    // loading.
    await page.reload({ waitUntil: "commit" })
    // For the last row this is the scroll area, so the press may come before a textarea exists.
    await page.waitForSelector(pressedOnce ?? firstField, { state: "attached" })
    if (pressedOnce) await page.mouse.click(700, 500)
    await page.keyboard.type(words, { delay: 60 })
    // Only the typing has to meet a slow page; the wait for the words may run at full speed.
    await slowDown(1)
    await page.locator(outline).getByText(words).waitFor()
    // The early input must not have led to another page.
    expect(new URL(page.url()).hash).toBe(`#${place}`)
  }
})

test("the page of a path without a note takes what is typed, also while it loads", async () => {
  const { page } = await showNotes([{ title: "Garden" }])
  // Two titles, because the first round writes on the page of its path and the second needs one
  // without a note.
  for (const [title, load] of Object.entries({ Jam: false, Honey: true })) {
    await goTo(page, `/path?p=${title}`)
    await page.locator("[data-start-writing]").waitFor()
    if (load) await page.reload({ waitUntil: "commit" })
    // Nothing is pressed here: the page has to focus a field by itself.
    await page.locator("textarea:focus").waitFor({ state: "attached" })
    await page.keyboard.type("dad had a map", { delay: 30 })
    await page.locator(outline).getByText("dad had a map").waitFor()
    // The words belong in the text, and the title remains that of the path.
    expect(await titleField(page).inputValue()).toBe(title)
  }
})

test("what is typed in a tab that is closed before the application is there stands in its note", async () => {
  const { device, ids } = await openWithNotes(app, `Shut ${Date.now()}`, [{ title: "Garden" }])
  // Loads the application fully once and lets it save before the tabs that are cut short.
  const first = await openReady(device)
  await waitUntilSaved(first)
  await first.close()
  const typed = { "/journal": "call mom", [`/o/${ids.Garden}`]: "water the roses" }
  for (const [place, words] of Object.entries(typed)) {
    const page = await device.newPage()
    // The handler neither answers nor continues the request, so these scripts stay pending and the
    // application can't start in this tab.
    await page.route("**/assets/*.js", () => {})
    // With scripts pending, the load event wouldn't come, so waiting for it would run into the
    // timeout.
    await page.goto(`/app/#${place}`, { waitUntil: "commit" })
    await page.locator("textarea").waitFor({ state: "attached" })
    await page.mouse.click(700, 500)
    await page.keyboard.type(words)
    await page.close()
  }
  // The route belonged to the closed pages. Here the application starts normally and has to bring
  // in what those tabs had kept.
  const page = await openReady(device)
  for (const [place, words] of Object.entries(typed)) {
    await goTo(page, place)
    // `waitFor` fails on several matches, so words that were brought in twice would be noticed,
    // too.
    await page.locator(outline).getByText(words, { exact: true }).waitFor()
  }
  await device.close()
})

test("on a new device one goes on behind what the day holds, also when its text comes late", async () => {
  // The date in a zone eight hours ahead of UTC: at 20:00 on a Monday in UTC this is already
  // Tuesday.
  const today = new Date(Date.now() + 8 * 3_600_000).toISOString().slice(0, 10)
  const day = { title: today, classId: classIds.dailyNote, properties: { date: today } }
  const lines = ["Morning walk", "Coffee"]
  // The first test on this device: only a new one doesn't have the day yet.
  const { page } = await showOnNetwork([{ ...day, lines }, { title: "Garden" }], "Garden")
  await waitUntilSaved(page)
  // Muted before the day is opened, so that the page itself still loads while the text of the day
  // stays away.
  network.muteSockets()
  await goTo(page, "/journal")
  await page.reload()
  const texts = page.locator(`${outline} [data-block-text]`)
  // An empty line stands in for the text.
  await texts.first().waitFor()
  await page.waitForTimeout(300)
  // Ends the muted connections first; after the restore the page gets the text.
  network.cut()
  network.restore()
  await texts.getByText("Coffee").waitFor()
  await page.keyboard.type("fix the sink", { delay: 60 })
  // The whole list is compared, so a leftover empty line would fail the test.
  await expect.poll(() => texts.allInnerTexts()).toEqual([...lines, "fix the sink"])
})

test.each(["below the line", "on the line"])(
  "who presses %s that stands in for a text on its way writes behind that",
  async place => {
    const notes = [{ title: "Garden" }, { title: "Sea", lines: ["Waves"] }]
    const { page, ids } = await showOnNetwork(notes)
    await waitUntilSaved(page)
    network.muteSockets()
    await goTo(page, `/o/${ids.Sea}`)
    // The title is there before the text, which shows that the right note is open while its lines
    // are still missing.
    await expect.poll(() => titleField(page).inputValue()).toBe("Sea")
    const texts = page.locator(`${outline} [data-block-text]`)
    // An empty line stands in for the text.
    if (place === "on the line") await texts.first().click()
    else {
      await texts.first().waitFor()
      await page.mouse.click(900, 650)
    }
    // "Waves" isn't there yet. When it arrives, it must come before these words and not replace
    // them.
    await page.keyboard.type("two maps", { delay: 60 })
    network.cut()
    network.restore()
    await expect.poll(() => texts.allInnerTexts()).toEqual(["Waves", "two maps"])
  },
)

test("on a line that is silent each page says so, and shows what one writes meanwhile", async () => {
  const { page, ids } = await showOnNetwork([
    { title: "Garden", lines: ["A line", { to: "Lake" }] },
    { title: "Lake", lines: ["Fish"] },
    { title: "Sea", lines: ["Waves"] },
  ])
  await waitUntilSaved(page)
  const panel = page.locator("[data-panel-object]")
  const notice = "It is being fetched and appears here by itself"
  await page.locator("[data-wiki-link]").waitFor()
  // Has to come before the click, or "Lake" could arrive before the notice is seen.
  network.stall()
  // With Shift the link opens in the panel beside the page, so two notes can wait for their text
  // at once.
  await page.locator("[data-wiki-link]").click({ modifiers: ["Shift"] })
  await panel.getByText(notice).waitFor()
  await goTo(page, `/o/${ids.Sea}`)
  // Searched within the scroll area, because the panel shows the same notice.
  await page.locator("[data-scroll]").getByText(notice).waitFor()
  await page.mouse.click(600, 650)
  await page.keyboard.type("two maps", { delay: 60 })
  const texts = page.locator(`${outline} [data-block-text]`)
  // What is written shows up at once, although the text of the note is still missing.
  await expect.poll(() => texts.allInnerTexts()).toEqual(["two maps"])
  network.restore()
  await expect.poll(() => texts.allInnerTexts()).toEqual(["Waves", "two maps"])
  await panel.getByText("Fish").waitFor()
  // Not limited to one area, so the notice has to be gone from the page and from the panel.
  await page.getByText(notice).waitFor({ state: "detached" })
})

// The first entry just completes the title of the test; the boolean decides what happens to the
// page.
test.each([
  ["ends there without any further event", true],
  ["comes back", false],
])(
  "what is typed for a text that is late stands there once when the page is hidden and %s",
  async (_, ends) => {
    const notes = [{ title: "Garden" }, { title: "Late", lines: ["First line"] }]
    const { device, page, ids } = await showOnNetwork(notes)
    await waitUntilSaved(page)
    network.muteSockets()
    await goTo(page, `/o/${ids.Late}`)
    await expect.poll(() => titleField(page).inputValue()).toBe("Late")
    await page.mouse.click(700, 500)
    await page.keyboard.type("dad had a map")
    // Shadows the document's own property and sends the event by hand. Without `configurable`, the
    // second call couldn't define the property again.
    const show = (state: "hidden" | "visible") =>
      page.evaluate(value => {
        Object.defineProperty(document, "visibilityState", { configurable: true, value })
        document.dispatchEvent(new Event("visibilitychange"))
      }, state)
    await show("hidden")
    if (ends) {
      // The crash ends the page without an unload or a similar event, so the words must have been
      // kept when it became hidden. The navigation itself fails, which is expected and therefore
      // caught.
      await page.goto("chrome://crash").catch(() => {})
      await page.close()
    } else await show("visible")
    network.cut()
    network.restore()
    // After a crash a new page has to find the kept words; otherwise the old page goes on with
    // those that it still has.
    const next = ends ? await openReady(device, `/o/${ids.Late}`) : page
    const texts = next.locator(`${outline} [data-block-text]`)
    await expect.poll(() => texts.allInnerTexts()).toEqual(["First line", "dad had a map"])
    await waitUntilSaved(next)
    // Loading once more shows whether kept words are brought in a second time: the list must still
    // have exactly two lines.
    await next.reload()
    await expect.poll(() => texts.allInnerTexts()).toEqual(["First line", "dad had a map"])
  },
)

test("beside the title, a line in a tab, a row of a table or a paragraph taller than the page one writes in them", async () => {
  const { page } = await showNotes([{ title: "Sides" }])
  // Writes the command on a line, waits until it is offered and picks it with Enter. The pause
  // lets the new block appear before anything is typed.
  const insert = async (name: string) => {
    await writeLine(page, `/${name}`)
    await page.locator("[data-suggest] [role=option]").getByText(name).first().waitFor()
    await page.keyboard.press("Enter")
    await page.waitForTimeout(300)
  }
  // Presses 5 pixels inside the left or right edge of the scroll area, at half the height of the
  // element but no lower than 600. An element from 100 to 140 is pressed at 120; one that reaches
  // far below the page would give a point outside it, so 600 is used.
  const writeBeside = async (element: Locator, side: "left" | "right", words: string) => {
    const column = (await page.locator("[data-scroll]").boundingBox())!
    const { y, height } = (await element.boundingBox())!
    const x = side === "left" ? column.x + 5 : column.x + column.width - 5
    await page.mouse.click(x, Math.min(y + height / 2, 600))
    await page.keyboard.type(words, { delay: 60 })
  }
  // A press on the left puts the caret at the beginning, so "Two " comes before "Sides". On the
  // right it goes to the end.
  await writeBeside(titleField(page), "left", "Two ")
  expect(await titleField(page).inputValue()).toBe("Two Sides")
  await insert("tabs")
  await page.keyboard.type("in the tab")
  const inTab = page.locator("[data-tab-content] [data-block-text]")
  await writeBeside(inTab, "left", "It is ")
  await expect.poll(() => inTab.allInnerTexts()).toEqual(["It is in the tab"])

  // Leaves the tab, so that the table gets a line of its own in the note.
  await writeLine(page, "")
  await insert("table")
  const cells = page.locator("[data-cell]")
  await writeBeside(cells.last(), "right", "last")
  await writeBeside(cells.first(), "left", "first")
  await expect
    .poll(() => cells.allInnerTexts())
    .toEqual(["first", expect.anything(), expect.anything(), "last"])

  await writeLine(page, "")
  // 800 times 19 characters, 15,200 in all, put in at once instead of key by key.
  await page.keyboard.insertText("On and on it goes. ".repeat(800))
  const scrollTop = () => page.locator("[data-scroll]").evaluate(scroller => scroller.scrollTop)
  // Scrolls into the middle of the paragraph, so that both of its ends can lie outside the page.
  await page.locator("[data-scroll]").evaluate(scroller => {
    scroller.scrollTop = 1000
  })
  await writeBeside(page.locator(outline).getByText("On and on"), "right", "dad had a map")
  // The caret has to go to the pressed height. If it went to an end of the paragraph, the page
  // would jump there; 30 pixels are allowed for small shifts.
  expect(Math.abs((await scrollTop()) - 1000)).toBeLessThan(30)
  await page.locator(outline).getByText("dad had a map").waitFor()
})

test("a finger writes under the text and under the whole page, and elsewhere it only reads", async () => {
  const phone = { viewport: { width: 390, height: 844 }, hasTouch: true, isMobile: true }
  const notes = [{ title: "Garden", classId: "RootNote", lines: ["Soil"] }]
  const { device, ids } = await openWithNotes(app, `Finger ${Date.now()}`, notes, phone)
  const page = await openReady(device, `/o/${ids.Garden}`)
  const line = (await page.locator(outline).getByText("Soil").boundingBox())!
  // The number of focused editors in the outline; 0 means that one is only reading.
  const isWriting = () => page.locator(`${outline} .ProseMirror-focused`).count()
  // 12 pixels above the line: a place where a finger must not start writing.
  await page.touchscreen.tap(350, line.y - 12)
  await page.waitForTimeout(200)
  expect(await isWriting()).toBe(0)
  // From the inside out: the area after the outline, the content of the scroll area and the scroll
  // area itself, each pressed 12 pixels above its lower edge.
  for (const [place, words] of [
    ["[data-outline-tail]", "fix the sink"],
    ["[data-scroll] > div", "eggs and milk"],
    ["[data-scroll]", "dad had a map"],
  ] as const) {
    // Measured in each round, since the line written before may have moved the edges.
    const { y, height } = (await page.locator(place).boundingBox())!
    await page.touchscreen.tap(150, y + height - 12)
    await page.keyboard.type(words, { delay: 60 })
    await page.locator(outline).getByText(words).waitFor()
    // Ends the writing, so that the next words need a caret from the next tap.
    await page.keyboard.press("Escape")
    await page.keyboard.press("Escape")
  }
})

test("a line of the day that is pressed while a note opens takes no words from that", async () => {
  const { page, ids } = await showNotes([{ title: "Last" }, { title: "Next" }])
  await goTo(page, "/journal")
  // The outline of the note shown before has to be gone, or the line would be written there.
  await page.locator(outline).getByText("A line").waitFor({ state: "detached" })
  await page.locator(outline).waitFor()
  await writeLine(page, "Line of today")
  const line = (await page.locator(outline).getByText("Line of today").boundingBox())!
  await goTo(page, `/o/${ids.Next}`)
  // Presses where the line of the day stood, although the page is already on its way to "Next".
  await page.mouse.click(line.x + 5, line.y + 5)
  await page.keyboard.type("dad had a map", { delay: 60 })
  await page.getByRole("main").getByRole("heading", { name: "Next" }).waitFor()
  // By now the heading says "Next", so the outline searched here is that of the opened note.
  await page.locator(outline).getByText("dad had a map").waitFor()
})

test("a page that is loaded anew on the way to another note takes the words there", async () => {
  const { page, ids } = await showNotes([{ title: "Old" }, { title: "New", lines: [] }])
  await writeLine(page, "One more line")
  // Both in one step: the reload begins before the application can draw the new note.
  await page.evaluate(hash => {
    location.hash = hash
    location.reload()
  }, `/o/${ids.New}`)
  // Waits until the old page's editor is gone, or the press could still hit the old note.
  await page.waitForFunction(() => !document.querySelector("[data-block-editor]"))
  await page.locator("[data-scroll]").waitFor()
  await page.mouse.click(700, 500)
  await page.keyboard.type("dad had a map", { delay: 60 })
  await page.locator(outline).getByText("dad had a map").waitFor()
  expect(new URL(page.url()).hash).toBe(`#/o/${ids.New}`)
})

test("whoever presses a zoomed page before its text is there writes under the zoomed line", async () => {
  const { page, ids } = await showNotes([{ title: "Zoomed", lines: ["First", "Last"] }])
  await page.locator(outline).getByText("First").waitFor()
  // The id of the first line, which the address needs for zooming into it.
  const line = await page
    .locator(`${outline} [data-block-id]`)
    .first()
    .getAttribute("data-block-id")
  await waitUntilSaved(page)
  await goTo(page, `/o/${ids.Zoomed}/z/${line}`)
  // Zoomed into "First", the page no longer shows "Last", which proves that the zoom has worked.
  await page.locator(outline).getByText("Last").waitFor({ state: "detached" })
  await page.reload()
  await page.locator("[data-scroll]").waitFor()
  await page.mouse.click(700, 500)
  await page.keyboard.type("dad had a map", { delay: 60 })
  // The zoom has to survive the early press. The words are then searched in the zoomed outline, so
  // they must stand under that line.
  await page.locator("[data-zoom-bar]").waitFor()
  await page.locator(outline).getByText("dad had a map").waitFor()
})

test("whoever presses an empty day again and again while its page loads writes in it", async () => {
  const { device, ids } = await openWithNotes(app, "Early", [{ title: "Garden" }])
  const page = await openReady(device)
  // Each round presses 60 milliseconds later than the one before, to meet different moments of
  // loading.
  for (const wait of [60, 120, 180, 240, 300, 360]) {
    await page.goto(`/app/?debug#/o/${ids.Garden}`)
    await page.locator(outline).first().waitFor()
    await page.waitForTimeout(500)
    await page.goto("/app/?debug#/journal")
    // A `goto` that changes only the hash stays in the same document, so the real loading begins
    // here.
    await page.reload()
    await page.locator(outline).first().waitFor()
    await page.waitForTimeout(wait)
    await page.mouse.click(1100, 600)
    await page.waitForTimeout(200)
    // BODY is the active element when nothing has the focus, that is, when the press was lost.
    expect(await page.evaluate(() => document.activeElement?.tagName)).not.toBe("BODY")
  }
  // Typed after the last round only, so that the day is empty in all of them.
  await page.keyboard.type("dad had a map")
  await page.locator(outline).getByText("dad had a map").waitFor()
})

test("a double click on a link leaves the note that it opens as it is", async () => {
  const { page } = await showNotes([
    { title: "First", lines: [{ to: "Second" }] },
    { title: "Second", lines: ["Only line"] },
  ])
  // The first click opens "Second", and the second one falls on the page that is just appearing.
  await page.locator(outline).getByText("Second").dblclick({ delay: 50 })
  await page.locator(outline).getByText("Only line").waitFor()
  await page.waitForTimeout(500)
  // A press that counted there could have begun a new line, which would make two rows.
  expect(await page.locator(`${outline} [data-block-row]`).count()).toBe(1)

  await goTo(page, "/notes")
  await page.locator("[data-row]").getByText("Second").click({ clickCount: 3, delay: 50 })
  await page.locator(outline).getByText("Only line").waitFor()
  await page.waitForTimeout(500)
  // Three quick clicks normally select a paragraph; here the opened note must show no selection.
  expect(await page.evaluate(() => getSelection()?.toString())).toBe("")

  // Two quick presses on a button that each page has count, though.
  await goTo(page, "/journal")
  await page.getByRole("button", { name: "Next day" }).dblclick({ delay: 50 })
  // Worked out in the page, so that its time zone counts. The "sv" locale writes dates as
  // YYYY-MM-DD, the form used in the address.
  const inTwoDays = await page.evaluate(() =>
    new Date(Date.now() + 2 * 86_400_000).toLocaleDateString("sv"),
  )
  await page.waitForURL(url => url.hash.endsWith(inTwoDays))
})

test("whoever writes elsewhere by the time that a new note is made stays there", async () => {
  const { device, ids } = await openWithNotes(app, `Maker ${Date.now()}`, [{ title: "Here" }])
  const page = await openReady(device, `/o/${ids.Here}`)
  await waitUntilSaved(page)
  await page.keyboard.press("Control+k")
  await page.getByRole("dialog").getByRole("combobox").fill("Slow one")
  await page.getByRole("option", { name: "New Concept" }).waitFor()
  // Keeps the worker with the database busy.
  const busy = page.workers().map(worker =>
    worker.evaluate(() => {
      // An empty loop blocks the worker's thread for three seconds, so that messages to it have to
      // wait. A timer would leave it free to answer.
      for (const end = Date.now() + 3000; Date.now() < end; );
    }),
  )
  // Asks for the note, which can't be made while the worker is blocked. The words typed next have
  // to be kept for it.
  await page.keyboard.press("Enter")
  await page.keyboard.type("for the new one", { delay: 20 })
  // Moves on to the old note before the new one exists. From here on, no key may be drawn into
  // that.
  await page.locator(outline).getByText("A line").click()
  await page.keyboard.type(" goes on", { delay: 20 })
  await Promise.all(busy)
  // Typed once the worker is free again, when the finished note could take over the page or the
  // caret.
  await page.keyboard.type(" and on")
  await page.locator(outline).getByText("A line goes on and on").waitFor()
  // The plus sign stands for the space in "Slow one".
  await goTo(page, "/path?p=Slow+one")
  await page.locator(outline).getByText("for the new one").waitFor()
})

test.each(["the key for new notes", "its path", "its day"])(
  "whoever leaves before a note is made by %s writes on the page that is open now",
  async way => {
    const notes = [{ title: "Here" }, { title: "There" }]
    const { device, ids } = await openWithNotes(app, `Leaver ${Date.now()}`, notes)
    const page = await openReady(device, `/o/${ids.Here}`)
    await waitUntilSaved(page)
    // Where the new note is found afterwards. For two of the ways it is also the page on which
    // writing starts; the key needs no page of its own.
    const place = way === "its day" ? "/journal/2024-05-01" : "/path?p=Slow+one"
    const start = page.getByRole("button", { name: "Start writing", exact: true })
    const isByKey = way === "the key for new notes"
    if (isByKey) {
      await page.keyboard.press("n")
      await page.keyboard.type("Slow one")
    } else {
      await goTo(page, place)
      await start.waitFor()
    }
    // Keeps the worker with the database busy.
    const busy = page.workers().map(worker =>
      worker.evaluate(() => {
        for (const end = Date.now() + 3000; Date.now() < end; );
      }),
    )
    // Starts making the note while the worker is blocked, so the words that follow are typed for a
    // note that isn't there yet.
    await (isByKey ? page.keyboard.press("Enter") : start.click())
    await page.keyboard.type("for the new one", { delay: 20 })
    await goTo(page, `/o/${ids.There}`)
    await page.locator("main").getByRole("heading", { name: "There" }).waitFor()
    await page.mouse.click(700, 500)
    await page.keyboard.type("dad had a map", { delay: 60 })
    await Promise.all(busy)
    const texts = page.locator(`${outline} [data-block-text]`)
    // Compares all lines of "There", so words meant for the new note would be noticed here.
    await expect.poll(() => texts.allInnerTexts()).toEqual(["A line", "dad had a map"])
    await goTo(page, place)
    // Matches the whole text of the line, so nothing from the other page may have been added to
    // it.
    await page.locator(outline).getByText("for the new one", { exact: true }).waitFor()
  },
)

test("a press on the free space of a page without a text leads to no caret", async () => {
  const { page } = await showNotes([{ title: "Garden" }])
  await goTo(page, "/tasks?s=next")
  await page.getByRole("heading", { name: "Next" }).first().click()
  // The key opens the field for a new task only if the press before it left no caret that would
  // take the letter as text.
  await page.keyboard.press("t")
  await page.getByRole("combobox", { name: "Quick add task" }).waitFor()
  await page.keyboard.press("Escape")
})
