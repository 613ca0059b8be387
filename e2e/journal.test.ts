/*
 * Tests the journal in a browser: a page for each day, whose note is created at once for today and
 * on request for other days. Dates are reckoned in the time zone of the devices, and a replaced
 * clock in the page lets a test move on to the next day without waiting. Tests with two devices
 * cut the connection, let both write and then check that one note is left. What a person sees is
 * checked on the page, while the number of notes of a day is read from the page's own store. Many
 * tests type without clicking first, because the place of the caret is what they test.
 */
import type { BrowserContext, Page } from "playwright-core"
import { afterAll, beforeAll, expect, test } from "vitest"
import { mergeDuplicates } from "../server/upload/datedDuplicates.ts"
import {
  accessProblems,
  collectErrors,
  goTo,
  openApp,
  openPage,
  outline,
  type TestApp,
  waitUntilSaved,
} from "./browser.ts"
import { shareDevice, shareTwoDevices } from "./seedNotes.ts"

let app: TestApp

beforeAll(async () => {
  app = await openApp({}, { hasScrollBars: true })
})
afterAll(() => app.close())

/**
 * Shanghai has no daylight saving time, so adding this moves the date there by exactly one day.
 */
const dayMs = 86_400_000

/** A date in Shanghai, the time zone of the devices. */
const dayFromNow = (distance: number): string =>
  new Date(Date.now() + distance * dayMs).toLocaleDateString("sv-SE", { timeZone: "Asia/Shanghai" })

/**
 * Swedish dates have the form 2026-03-01, the same as in the addresses and titles of the journal.
 * This one is computed once when the tests load, whereas dayFromNow looks at the clock on each
 * call.
 */
const today = dayFromNow(0)

/**
 * High enough to show the lines of a day below its cards, since lines out of sight aren't drawn.
 */
const tall = { viewport: { width: 1280, height: 1000 } }

const phone = { viewport: { width: 390, height: 844 }, hasTouch: true, isMobile: true }
/**
 * The app is handed over as a function because it is only assigned in beforeAll, after this line
 * has run.
 */
const showOnPhone = shareDevice(() => app, phone)
const showNotes = shareDevice(() => app)
const showOnTwo = shareTwoDevices(() => app, tall)

/** Waits for the notes, as the title of a day appears before them. */
const notesRead = (page: Page) => page.locator("main [role=status]").waitFor({ state: "detached" })

/** Opens the journal of a new device. */
const openJournal = async (device: BrowserContext): Promise<Page> => {
  const page = await openPage(device)
  await page.locator("main h1").waitFor()
  await notesRead(page)
  // Waits until the overlay has faded out, since it catches all keys.
  await page.locator("[data-first-sync]").waitFor({ state: "detached" })
  return page
}

/** Leads to today's note, with a clock that can be set forward, as on a device that wakes up. */
const goToToday = async (page: Page): Promise<void> => {
  // Only the current time is shifted: a Date made from arguments keeps its value. Steps add up, so
  // two calls with one day each lead two days ahead. The closing undefined is the result of the
  // script, which would otherwise be a function that can't be sent back. A reload of the page
  // would bring the real clock back.
  await page.evaluate(`{
    const RealDate = Date
    let ahead = 0
    globalThis.Date = class extends RealDate {
      constructor(...args) {
        if (args.length) super(...args)
        else super(RealDate.now() + ahead)
      }
      static now() { return RealDate.now() + ahead }
    }
    globalThis.setClockForward = ms => {
      ahead += ms
    }
    undefined
  }`)
  await goTo(page, "/journal")
  await waitForDay(page, today)
  await page.locator(outline).waitFor()
}

/** The page keeps its clock, so later tests can't share it. */
const setClockForward = (page: Page, ms: number) =>
  page.evaluate(by => {
    const { setClockForward } = globalThis as unknown as { setClockForward(ms: number): void }
    setClockForward(by)
  }, ms)

const waitForDay = async (page: Page, day: string) => {
  // The title alone isn't enough to read or count notes, so the wait for the notes has to follow
  // it.
  await page.getByRole("heading", { level: 1, name: day }).waitFor()
  await notesRead(page)
}

/**
 * The click lands in the middle of the first line, so behind a short text the caret stands at its
 * end. With an empty text this only sets the caret. A line must already be there, as on a day
 * whose note has begun.
 */
const write = async (page: Page, text: string) => {
  await page.locator(`${outline} [data-block-text]`).first().click()
  await page.keyboard.type(text)
}

/**
 * Returns without waiting for the note to go; callers that go on wait for its text to be detached.
 */
const deleteNote = async (page: Page) => {
  await page.getByRole("button", { name: "More", exact: true }).last().click()
  await page.getByRole("menuitem", { name: "Delete" }).click()
}

/** The notes of the day in the page's store. */
const notesOf = (page: Page, day: string): Promise<{ id: string; text: string }[]> =>
  page.evaluate(date => {
    type Tree = { blocks: Map<string, { content: { text?: string }[] }> }
    type Note = { id: string; properties: { date?: string }; deletedAt?: number }
    const { __outline } = globalThis as unknown as {
      __outline: { getState(): { objects: Map<string, Note>; trees: Map<string, Tree> } }
    }
    // Notes are found by their date property and not by their title, and deleted ones don't count.
    // A note whose blocks aren't loaded is still counted, with an empty text.
    const { objects, trees } = __outline.getState()
    return [...objects.values()]
      .filter(({ properties, deletedAt }) => properties.date === date && !deletedAt)
      .map(({ id }) => {
        const blocks = [...(trees.get(id)?.blocks.values() ?? [])]
        // A part without text adds nothing, since join writes undefined as an empty string.
        const texts = blocks.map(({ content }) => content.map(({ text }) => text).join(""))
        // Sorted, so that the result doesn't depend on the order of the blocks in the map: the
        // blocks "two" and "one" give "one|two".
        return { id, text: texts.sort().join("|") }
      })
  }, day)

/**
 * Records the positions of the calendar and the title in every frame, until the returned function
 * is called.
 */
const watchHead = async (page: Page): Promise<() => Promise<string[]>> => {
  // Each frame adds one string of rounded tops and heights to a set, such as "80+240 340+48".
  // Frames that look alike add nothing, so a single entry means that neither element moved,
  // changed its height or was missing for a frame in between.
  await page.evaluate(`
    globalThis.places = new Set()
    const look = () => {
      const places = ["nav[data-note-visualization]", "h1"].map(selector => {
        const box = document.querySelector("main " + selector)?.getBoundingClientRect()
        return box ? Math.round(box.top) + "+" + Math.round(box.height) : "gone"
      })
      globalThis.places.add(places.join(" "))
      requestAnimationFrame(look)
    }
    look()
  `)
  // Spread into an array, because the entries of a Set would be lost on the way to the test.
  return () => page.evaluate("[...globalThis.places]")
}

test("today is there on a fresh account, and the next day and back moves nothing", async () => {
  const device = await app.openDevice("Day", tall)
  const page = await openJournal(device)
  const errors = collectErrors(page)
  await waitUntilSaved(page)
  // The line has the caret without any press.
  await page.locator(`${outline} [contenteditable]:focus`).waitFor()
  await page.keyboard.type("first words")
  await page.locator(outline).getByText("first words").waitFor()
  await waitForDay(page, today)
  const places = await watchHead(page)

  await page.getByRole("button", { name: "Next day" }).click()
  await waitForDay(page, dayFromNow(1))
  // Other days have their date in the address, while today is the bare #/journal, as the way back
  // shows.
  expect(new URL(page.url()).hash).toBe(`#/journal/${dayFromNow(1)}`)
  await page.getByRole("button", { name: "Start writing" }).click()
  await page.locator(outline).waitFor()
  await page.getByRole("button", { name: "Previous day" }).click()
  await page.getByText("first words").waitFor()
  expect(new URL(page.url()).hash).toBe("#/journal")
  await page
    .getByRole("link", { name: dayFromNow(1), exact: true })
    .first()
    .click()
  await waitForDay(page, dayFromNow(1))
  await page.getByRole("button", { name: "Today", exact: true }).click()
  await page.getByText("first words").waitFor()

  // Four changes of day lie between the first frame and this one, with and without a note on the
  // page.
  expect(await places()).toHaveLength(1)
  // Coming back to today twice must find the note that is there and not begin another.
  expect(await notesOf(page, today)).toHaveLength(1)
  expect(errors).toEqual([])
  await device.close()
})

test("undoing the deletion of today's note brings it and the caret back at once, offline too", async () => {
  const device = await app.openDevice("Undoer", tall)
  const page = await openJournal(device)
  await page.locator(`${outline} [contenteditable]:focus`).waitFor()
  await page.keyboard.type("first words")
  // The note must be stored before the connection is cut, so that what follows tests the undoing
  // alone.
  await waitUntilSaved(page)
  // The entries of the menu are loaded with its first opening, which needs the network.
  await page.getByRole("button", { name: "More", exact: true }).last().click()
  await page.getByRole("menuitem", { name: "Delete" }).waitFor()
  await page.keyboard.press("Escape")
  await device.setOffline(true)
  await deleteNote(page)
  await page.locator(outline).getByText("first words").waitFor({ state: "detached" })
  // Deleting today's note leaves an empty line with the caret in its place. Undo is only pressed
  // once this is there, so the caret really has to move back.
  await page.locator(`${outline} [contenteditable]:focus`).waitFor()
  await page.getByRole("button", { name: "Undo", exact: true }).click()
  await page.locator(outline).getByText("first words").waitFor()
  await page.keyboard.type("and on")
  const texts = page.locator(`${outline} [data-block-text]`)
  // The words typed after the undo stand in a line of their own, below the one that came back.
  await expect.poll(() => texts.allInnerTexts()).toEqual(["first words", "and on"])
})

test("a newcomer who types at once writes in today's note, and gives no commands", async () => {
  const device = await app.openDevice("Hasty", tall)
  // Doesn't use openJournal, which waits for the notes; this test types as early as it can.
  const page = await openPage(device)
  await page.locator(`[data-start-writing], ${outline}`).first().waitFor()
  await page.locator("[data-first-sync]").waitFor({ state: "detached" })
  // As soon as a person could type.
  await page.waitForTimeout(100)
  // The pause between the letters lets each one arrive alone, as from a person. Outside a text
  // field a "t" opens the quick entry for tasks, so the whole phrase in the note shows that no
  // letter was taken as a command.
  await page.keyboard.type("note to self", { delay: 60 })
  await page.locator(outline).getByText("note to self").waitFor()
  await device.close()
})

test("a low window opens today at its top, and follows the caret from the first letter on", async () => {
  const device = await app.openDevice("Low", { viewport: { width: 1280, height: 300 } })
  const page = await openJournal(device)
  const line = page.locator(`${outline} [contenteditable]:focus`)
  await line.waitFor()
  const scrolled = () => page.evaluate("document.querySelector('[data-scroll]').scrollTop")
  // The caret is already in the line, but that alone must not scroll the title out of sight.
  expect(await scrolled()).toBe(0)
  await page.keyboard.type("f")
  await expect.poll(scrolled).toBeGreaterThan(0)
  // Compared with the height of the window: the top of the line has to be inside it.
  expect((await line.boundingBox())!.y).toBeLessThan(300)
  await device.close()
})

test("a finger presses what it sees, not the buttons of the page's head", async () => {
  const { page } = await showOnPhone([{ title: "Garden" }])
  await goTo(page, "/journal")
  await waitForDay(page, today)
  // The note of a new day replaces the page that was shown until it was created.
  await page.locator(outline).waitFor()
  await waitUntilSaved(page)
  // The name of the week, which a mouse uncovers beside Monday
  expect(await page.locator(".calendar-week").isVisible()).toBe(false)
  // The button takes up room although it isn't shown yet, so it has a box to aim at.
  const unseen = page.getByRole("button", { name: "Add cover" })
  const { x, y, width, height } = (await unseen.boundingBox())!
  // A tap at bare coordinates hits whatever lies there, whereas a tap through the locator would
  // insist on the button itself. That no cover was added is checked further down, after the way
  // back.
  await page.touchscreen.tap(x + width / 2, y + height - 4)
  const other = page.locator(".calendar-day:not([aria-current])").first()
  const day = (await other.boundingBox())!
  await page.touchscreen.tap(day.x + day.width / 2, day.y + day.height - 4)
  // Needs a date in the address, so it isn't met by the bare #/journal of today.
  await expect.poll(() => page.url()).toMatch(/#\/journal\/[\d-]+$/)
  await page.goBack()
  await waitForDay(page, today)
  expect(await page.locator("[data-object-cover]").count()).toBe(0)

  // Now that the buttons are visible, one tap is enough.
  const head = (await unseen.boundingBox())!
  // A point 20 pixels to the right of the button and at half its height, which is in the head but
  // on no button that the test knows.
  const beside = [head.x + head.width + 20, head.y + head.height / 2] as const
  // On a phone the pointer stays where it was tapped; in this test it returns to the mouse.
  await page.mouse.move(...beside)
  await page.touchscreen.tap(...beside)
  await page.getByRole("button", { name: "Add icon" }).tap()
  await page.getByRole("dialog").waitFor()
  await page.touchscreen.tap(350, 430)
  await page.getByRole("dialog").waitFor({ state: "detached" })
  // A tap on the title of a day shows the buttons, like a tap on any other title.
  await page.locator(outline).tap({ position: { x: 100, y: 10 } })
  await page.getByRole("button", { name: `Title ${today}` }).tap()
  // The locator looks for the button again at each use, so it still fits after the page has
  // changed.
  await unseen.tap()
  await page.locator("[data-object-cover]").waitFor()
})

test("a finger on the first letter of a line writes there, and neither ticks nor zooms", async () => {
  const { page } = await showOnPhone([{ title: "Garden", lines: ["one"] }])
  // Types nothing and only puts the caret into the line, for the keys that follow.
  await write(page, "")
  for (const key of ["End", "Enter", "Control+Enter"]) await page.keyboard.press(key)
  await page.keyboard.type("more")
  const rows = page.locator(`${outline} [data-block-text]`)
  for (const text of ["one", "more"]) {
    // Three pixels from the left edge is at the first letter. The "!" typed next shows where the
    // caret went: "!one" if it stands before the letter, "one!" if at the end.
    await rows.filter({ hasText: text }).tap({ position: { x: 3, y: 14 } })
    await page.keyboard.type("!")
  }
  expect(await rows.allInnerTexts()).toEqual(["!one", "!more"])
  // A tap that ticked a line instead of setting the caret would leave a checked box here.
  expect(await page.locator(`${outline} [aria-checked=true]`).count()).toBe(0)
})

test("a finger folds a branch on a tablet", async () => {
  const { page } = await showOnPhone([{ title: "Garden", lines: ["one"] }])
  // Only the size changes; the device still has touch, as a tablet does.
  await page.setViewportSize({ width: 820, height: 1180 })
  await write(page, "")
  // Makes a second line and indents it, so that "one" has a branch to fold.
  for (const key of ["End", "Enter", "Tab"]) await page.keyboard.press(key)
  await page.keyboard.type("more")
  const rows = page.locator(`${outline} [data-block-text]`)
  expect(await rows.allInnerTexts()).toEqual(["one", "more"])
  await page.getByRole("button", { name: "Fold: one" }).tap()
  // Reads the rows at once without polling, so the branch has to be gone as soon as the tap is
  // done.
  expect(await rows.allInnerTexts()).toEqual(["one"])
})

test("the keyboard of a phone covers neither the line that is written nor the end", async () => {
  const { page } = await showOnPhone([{ title: "Garden" }])
  await goTo(page, "/journal")
  await waitForDay(page, today)
  await page.locator(outline).waitFor()
  await write(page, "0")
  // Together with the 0 written before, this makes sixteen lines, enough to bring the last one
  // below the keyboard that opens later.
  for (let line = 1; line < 16; line++) {
    await page.keyboard.press("Enter")
    await page.keyboard.type(`${line}`)
  }
  // Simulated, since browsers in tests have no on-screen keyboard. Later tests can't share the page.
  const visible = 500
  // Changes the height that the page reads and sends the event a real keyboard would cause. The
  // property belongs to the object itself afterwards and hides the browser's own value.
  const openKeyboard = (height: number) =>
    page.evaluate(shown => {
      Object.defineProperty(visualViewport, "height", { value: shown, configurable: true })
      visualViewport!.dispatchEvent(new Event("resize"))
    }, height)
  const bottom = () => page.evaluate(() => document.activeElement!.getBoundingClientRect().bottom)
  // Some browsers push the whole page up while the keyboard is open.
  await page.evaluate("globalThis.pushes = []; scrollBy = (...by) => pushes.push(by)")
  // Makes sure the line would be covered; otherwise the check after the keyboard opens would prove
  // nothing.
  expect(await bottom()).toBeGreaterThan(visible)
  await openKeyboard(visible)
  // Checked without polling, so the line must have moved by the time the event has been handled.
  expect(await bottom()).toBeLessThan(visible)
  await page.keyboard.press("Enter")
  expect(await bottom()).toBeLessThan(visible)
  // The window's scrollBy was replaced by a recorder, so an entry would mean that the page tried
  // to scroll as a whole instead of within itself.
  expect(await page.evaluate("pushes")).toEqual([])

  await page.keyboard.type("/date")
  await page.getByRole("option").first().tap()
  // The dialog has to lie wholly between the top of the window and the upper edge of the keyboard,
  // at 500.
  const expectInSight = async (name: string) => {
    const { y, height } = (await page.getByRole("dialog", { name }).boundingBox())!
    expect(y).toBeGreaterThan(0)
    expect(y + height).toBeLessThan(visible)
  }
  await expectInSight("")
  await page.keyboard.press("Escape")
  await page.getByRole("button", { name: "Show the sidebar" }).tap()
  await page.getByRole("button", { name: "Account menu" }).tap()
  await page.getByRole("menuitem", { name: "Settings" }).tap()
  await page.getByRole("dialog", { name: "Settings" }).waitFor()
  await expectInSight("Settings")
})

test("another day gets its note only when asked for, with the keyboard alone", async () => {
  const { page } = await showNotes([{ title: "Garden" }])
  await goTo(page, "/journal/2026-01-31")
  await waitForDay(page, "2026-01-31")
  // From a 31st, the next month must be February and not March.
  await page.getByRole("button", { name: "January 2026" }).press("Enter")
  await page.getByRole("button", { name: "Next month" }).press("Enter")
  await page.getByRole("button", { name: "February 2026" }).waitFor()
  // Leafing through the months changes the calendar only, not the day that is shown.
  await waitForDay(page, "2026-01-31")

  // Focused once and pressed twice: the second Enter only works if the button keeps the focus
  // while the day changes.
  await page.getByRole("button", { name: "Next day" }).focus()
  await page.keyboard.press("Enter")
  await waitForDay(page, "2026-02-01")
  await page.keyboard.press("Enter")
  await waitForDay(page, "2026-02-02")
  // Looking at a day must not create a note for it.
  expect(await notesOf(page, "2026-02-02")).toEqual([])
  expect(await accessProblems(page)).toEqual([])

  // Goes through the page as a keyboard user would, with a limit so that a button out of reach
  // can't loop forever. In that case the wait below fails.
  for (let tabs = 0; tabs < 80; tabs++) {
    if (await page.locator("[data-start-writing]:focus").count()) break
    await page.keyboard.press("Tab")
  }
  await page.locator("[data-start-writing]:focus").waitFor()
  await page.keyboard.press("Enter")
  await page.locator(`${outline} [contenteditable]:focus`).waitFor()
  await page.keyboard.type("typed at once")
  await waitUntilSaved(page)
  // The lengths of the lists are compared too, so this also means exactly one note; its id is left
  // open.
  expect(await notesOf(page, "2026-02-02")).toMatchObject([{ text: "typed at once" }])
  expect(await notesOf(page, "2026-02-01")).toEqual([])

  // The user types before the caret is there.
  await page.goto(page.url().replace(/#.*/, "#/journal/2026-02-03"))
  await waitForDay(page, "2026-02-03")
  // The second click of the pair must not begin a second note, and the typing doesn't wait for the
  // caret.
  await page.locator("[data-start-writing]").dblclick()
  await page.keyboard.type("typed and left")
  await page.getByRole("button", { name: "Previous day" }).click()
  await waitForDay(page, "2026-02-02")
  // Polled, as the day was left right after the last letter and its note may still be on the way
  // into the store.
  await expect.poll(() => notesOf(page, "2026-02-03")).toMatchObject([{ text: "typed and left" }])

  // After a reload nothing is left in memory, so the text has to come from what was saved.
  await page.reload()
  await page.getByText("typed at once").waitFor()
})

test("a file that is dropped on a day without a note begins it", async () => {
  const { page } = await showNotes([{ title: "Garden" }])
  await goTo(page, "/journal/2026-03-01")
  await waitForDay(page, "2026-03-01")
  // The events are made inside the page, because a drag of a file from outside can't be done with
  // the mouse of the test. They bubble, so a listener on an element around the title receives them
  // as well.
  await page.locator("main h1").evaluate(target => {
    const dataTransfer = new DataTransfer()
    dataTransfer.items.add(new File(["words"], "words.txt", { type: "text/plain" }))
    for (const type of ["dragover", "drop"]) {
      const options = { bubbles: true, cancelable: true, dataTransfer }
      target.dispatchEvent(new DragEvent(type, options))
    }
  })
  await page.locator(`${outline} [data-kind=file]`).getByText("words.txt").waitFor()
})

test("two notes of one day become one, around the caret of whoever writes in it", async () => {
  const day = "2026-03-01"
  const devices = await showOnTwo([{ title: "Garden" }])
  const pages = devices.map(({ page }) => page)
  for (const { device, page } of devices) {
    await goTo(page, `/journal/${day}`)
    await waitForDay(page, day)
    await waitUntilSaved(page)
    // Both days are open and empty before the connection goes. Each device then begins a note
    // without knowing of the other's, which is how two notes of one day come about.
    await device.setOffline(true)
  }
  // Waits for the connection that the tabs share, which may still be offline for a while.
  await Promise.all(pages.map(page => page.getByRole("button", { name: "Start writing" }).click()))
  for (const [index, page] of pages.entries()) {
    await page.locator(`${outline} [contenteditable]:focus`).waitFor()
    await page.keyboard.type(`writer ${index + 1}`)
    await waitUntilSaved(page)
    await devices[index]!.device.setOffline(false)
    const { store } = app.server
    // Each text must have reached the server's database before the merge, which works on that
    // database and could otherwise miss one of the two notes.
    const isThere = store!.db.prepare("SELECT 1 FROM blocks WHERE content LIKE ?")
    await expect.poll(() => isThere.get(`%writer ${index + 1}%`)).toBeTruthy()
  }
  // What the server does when nobody has written for a while.
  mergeDuplicates(app.server.store!, new Date(Date.now() + 61_000))
  const [first, second] = pages as [Page, Page]
  for (const page of pages) {
    await page.locator(outline).getByText("writer 1").waitFor()
    await page.locator(outline).getByText("writer 2").waitFor()
  }
  await second.locator(`${outline} [contenteditable]:focus`).waitFor()
  // Typed without a click: the words land behind "writer 2" only if the merge left the caret where
  // it was.
  await second.keyboard.type(" goes on")
  await first.locator(outline).getByText("writer 2 goes on").waitFor()
  for (const page of pages) expect(await notesOf(page, day)).toHaveLength(1)
})

test("whoever writes in today's note while another device deletes it goes on in a new one", async () => {
  const [{ page: laptop }, { page: phone }] = await showOnTwo([{ title: "Garden" }])
  for (const page of [laptop, phone]) await goToToday(page)
  await write(laptop, "Call Tom")
  // The phone must show the text before it deletes, so that it deletes the very note the laptop is
  // writing in.
  await phone.locator(outline).getByText("Call Tom").waitFor()
  await deleteNote(phone)
  await laptop.getByText("Call Tom").waitFor({ state: "detached" })
  // No click comes before this, so the caret must have moved into the new note by itself.
  await laptop.keyboard.type("Rain")
  await phone.locator(outline).getByText("Rain").waitFor()
})

test("whoever has only opened today's note writes in the new one when another device deletes it", async () => {
  const { name, page: phone } = await showNotes([{ title: "Garden" }])
  await goToToday(phone)
  await write(phone, "Call Tom")
  // A second device under the same name, which sees the phone's text. Unlike in the test before,
  // nothing is clicked or typed on it before the deletion.
  const laptop = await openJournal(await app.openDevice(name))
  await laptop.locator(outline).getByText("Call Tom").waitFor()
  // The caret waits behind the text.
  await laptop.locator("textarea:focus").waitFor({ state: "attached" })
  await deleteNote(phone)
  await laptop.getByText("Call Tom").waitFor({ state: "detached" })
  await laptop.keyboard.type("Rain")
  await phone.locator(outline).getByText("Rain").waitFor()
})

test("a day that two devices began offline is one note with the words of both", async () => {
  const tomorrow = dayFromNow(1)
  const devices = await showOnTwo([{ title: "Garden" }])
  // Both devices begin in step, with today's note saved, so that only the next day differs between
  // them.
  for (const { page } of devices) {
    await goToToday(page)
    await waitUntilSaved(page)
  }
  for (const [index, { device, page }] of devices.entries()) {
    await device.setOffline(true)
    // The open page has to notice the new day itself. The note of that day then appears without a
    // press, although the device is offline.
    await setClockForward(page, dayMs)
    await waitForDay(page, tomorrow)
    await page.locator(outline).waitFor()
    await write(page, `device ${index + 1}`)
    await waitUntilSaved(page)
  }
  // Only after both have written; a device that was online earlier would receive the other's note
  // instead of beginning its own.
  for (const { device } of devices) await device.setOffline(false)
  for (const { page } of devices) {
    await page.getByText("device 1").waitFor()
    await page.getByText("device 2").waitFor()
    expect(await notesOf(page, tomorrow)).toHaveLength(1)
  }
})

test("a page left open shows the new day, where one writes on; at midnight one stays in the note", async () => {
  const { page } = await showNotes([{ title: "Garden" }])
  await goToToday(page)
  const topOf = async (day: string) =>
    (await page.getByRole("heading", { level: 1, name: day }).boundingBox())!.y
  const top = await topOf(today)
  await write(page, "one")
  // Six new lines below the first make "seven" the seventh, so the caret is far down when the day
  // changes.
  for (let line = 0; line < 6; line++) await page.keyboard.press("Enter")
  await page.keyboard.type("seven")
  await setClockForward(page, dayMs)
  const tomorrow = dayFromNow(1)
  await waitForDay(page, tomorrow)
  await page.keyboard.type("Good morning. ")
  await expect.poll(() => notesOf(page, tomorrow)).toMatchObject([{ text: "Good morning. " }])
  // The title must not jump, although the note below it went from seven lines to a new one.
  expect(await topOf(tomorrow)).toBe(top)

  // Shanghai is 8 hours ahead of UTC, so the remainder is the time since midnight there. At 21:00
  // it is 21 hours, which leaves 3. That the page's clock is a day ahead doesn't alter the time of
  // day.
  const untilMidnight = dayMs - ((Date.now() + 8 * 3_600_000) % dayMs)
  await setClockForward(page, untilMidnight - 4000)
  await write(page, "one ")
  // Fifty pauses of 100 ms take at least 5 seconds, longer than the 4 left, so midnight passes
  // while the letters are typed.
  for (let n = 0; n < 50; n++) {
    await page.keyboard.type("x")
    await page.waitForTimeout(100)
  }
  await waitUntilSaved(page)
  // The test's own clock hasn't moved, so dayFromNow(1) is still the day that has just ended for
  // the page. All fifty letters belong in its note.
  expect(await notesOf(page, dayFromNow(1))).toMatchObject([
    { text: `Good morning. one ${"x".repeat(50)}` },
  ])
  // The address now names the note itself and no longer the journal, which is why the page stays
  // with it after midnight.
  expect(new URL(page.url()).hash).toMatch(/^#\/o\//)
  await page.getByRole("button", { name: "Today", exact: true }).click()
  // If the test runs on March 1, the first step led to March 2 and midnight to March 3, two days
  // from now.
  await waitForDay(page, dayFromNow(2))
})
