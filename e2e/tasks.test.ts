/*
 * Drives the task features in a real browser, from a line typed in a note to the lists, the day's
 * card, other devices and the server. One app is opened for the whole run, and the tests share its
 * server and devices, so what one leaves unfinished can reach the next. A test seeds notes and
 * tasks, gets a page, acts by mouse, finger or keys, and then waits for rows found by their text.
 * Changes arrive with a delay, so most results are polled. Where something has to be right at
 * once, or must not have moved, it is read a single time instead.
 */
import type { Page } from "playwright-core"
import { afterAll, beforeAll, expect, test } from "vitest"
import { addDays } from "#model/dates/dayMath.ts"
import { classIds } from "#model/objects/builtinClasses.ts"
import {
  taskDateProperty,
  taskQuadrantProperty,
  taskRepeatProperty,
  taskStatusProperty,
} from "#model/objects/builtinProperties.ts"
import {
  collectErrors,
  goTo,
  openApp,
  openReady,
  outline,
  type TestApp,
  waitUntilSaved,
  writeLine,
} from "./browser.ts"
import { seedNotes, shareDevice } from "./seedNotes.ts"

let app: TestApp

beforeAll(async () => {
  app = await openApp()
})
afterAll(() => app.close())

const phone = { viewport: { width: 390, height: 844 }, hasTouch: true, isMobile: true }
/**
 * The app is handed over as a function, because it is still unset when this line runs and is
 * filled in by beforeAll.
 */
const showNotes = shareDevice(() => app)
const showOnPhone = shareDevice(() => app, phone)

/**
 * A text given to hasText matches any part of the row and ignores case. Titles within one test
 * must therefore not contain each other: "Errand 1" would also find "Errand 10".
 */
const rowIn = (page: Page, place: string, title: string) =>
  page.locator(place).filter({ hasText: title })

const boxOf = (page: Page, place: string, title: string) =>
  rowIn(page, place, title).getByRole("checkbox")

/** The task in the card above the day's note, and in the note itself. */
const card = "[data-day-tasks] [data-task-row]"
const block = `${outline} [data-kind=task]`

/**
 * Returns only once the journal's element is visible, so callers can write a line directly
 * afterwards.
 */
const goToJournal = async (page: Page) => {
  await goTo(page, "/journal")
  await page.locator("[data-wengu]").waitFor()
}

test("a task written in a note is the same one everywhere, and goes and comes with its block", async () => {
  const { name, page } = await showNotes([{ title: "Plans" }])
  const errors = collectErrors(page)
  await goToJournal(page)
  await writeLine(page, "/task")
  await page.keyboard.press("Enter")
  await page.keyboard.type("Call the dentist")
  // Enter at the end of a task starts another one, which the passport test below makes use of.
  // Backspace comes in between so that the next line isn't typed as a task.
  await page.keyboard.press("Enter")
  await page.keyboard.press("Backspace")
  await page.keyboard.type("Some other line")
  await rowIn(page, card, "Call the dentist").waitFor()
  await boxOf(page, block, "Call the dentist").click()
  // A ticked task leaves the open rows of the card and is counted on this button. Pressing it
  // brings the row back into view, and only then can its box be read.
  await page.getByRole("button", { name: "1 done today" }).click()
  await expect.poll(() => boxOf(page, card, "Call the dentist").isChecked()).toBe(true)

  const other = await app.openDevice(name)
  const there = await openReady(other, "/tasks?s=all", "[data-task-row]")
  // Both are locators, which look the element up anew at each use. They go on working after the
  // row has been deleted and restored, until the task gets another name.
  const [here, away] = [
    boxOf(page, block, "Call the dentist"),
    boxOf(there, "[data-task-row]", "Call the dentist"),
  ]
  await expect.poll(() => away.isChecked()).toBe(true)
  // While the second device is offline, its change shows there but must not be seen here. Once it
  // is online again, the same change has to arrive without another press.
  await other.setOffline(true)
  await away.click()
  await expect.poll(() => away.isChecked()).toBe(false)
  expect(await here.isChecked()).toBe(true)
  await other.setOffline(false)
  await expect.poll(() => here.isChecked()).toBe(false)

  await rowIn(page, block, "Call the dentist").hover()
  await rowIn(page, block, "Call the dentist").getByRole("button", { name: "Task menu" }).click()
  await page.getByRole("menuitem", { name: "Delete" }).click()
  // The deletion is made on the block, yet the row on the other device goes as well, so the task
  // itself is deleted and not just its line. The undo has to bring back both.
  await away.waitFor({ state: "detached" })
  await page.keyboard.press("ControlOrMeta+z")
  await away.waitFor()
  // By pressing, since phones don't have the keys.
  const deleteAndUndo = async (device: Page, place: string, title: string) => {
    const row = rowIn(device, place, title)
    await row.hover()
    await row.getByRole("button", { name: "Task menu" }).click()
    await device.getByRole("menuitem", { name: "Delete" }).click()
    // The row has to be gone before Undo is pressed. Otherwise the last wait could be satisfied by
    // the old row, and the undo would go untested.
    await row.waitFor({ state: "detached" })
    await device.getByRole("button", { name: "Undo" }).click()
    await row.waitFor()
  }
  await deleteAndUndo(page, block, "Call the dentist")
  await rowIn(page, card, "Call the dentist").waitFor()

  await rowIn(page, block, "Call the dentist").hover()
  await rowIn(page, block, "Call the dentist").getByRole("button", { name: "Task menu" }).click()
  await page.getByRole("menuitem", { name: "Rename" }).click()
  await page.getByRole("textbox", { name: "Task", exact: true }).fill("Call the doctor")
  // Pressing another line takes the focus out of the name field, which is what finishes the
  // renaming here, as there is no Enter. The typing that follows checks that the caret stays in
  // the line that was pressed.
  await page.locator(outline).getByText("Some other line").click()
  // The press lands somewhere within the text, so End is needed for the addition to stand after
  // its last word.
  await page.keyboard.press("End")
  await page.keyboard.type(", longer")
  await page.locator(outline).getByText("Some other line, longer").waitFor()
  await rowIn(page, block, "Call the doctor").waitFor()
  // When the new name has arrived, the earlier deletion and its undo have arrived too.
  await deleteAndUndo(there, "[data-task-row]", "Call the doctor")
  // Saving is awaited before the errors are compared, so that a write that fails late still
  // counts.
  await waitUntilSaved(page)
  expect(errors).toEqual([])
})

test("the palette makes a task of the line that is written in", async () => {
  const { page } = await showNotes([{ title: "Plans" }])
  const errors = collectErrors(page)
  // The line is left with the caret in it, and no text is selected. The palette has to find the
  // line by the caret alone.
  await writeLine(page, "Water the plants")
  await page.keyboard.press("Control+k")
  await page.getByRole("option", { name: "Turn into a task", exact: true }).click()
  await boxOf(page, block, "Water the plants").waitFor()
  expect(errors).toEqual([])
})

test("a checkbox in a note takes its line along when it is dragged, and ticks when it is clicked", async () => {
  const { page } = await showNotes([{ title: "Week", lines: ["Monday", "Tuesday"] }])
  const errors = collectErrors(page)
  // The two tasks are made in different ways, by brackets at the start of a line and by the
  // command, and both must behave alike below.
  await writeLine(page, "[] Make copies")
  await page.keyboard.press("Enter")
  await page.keyboard.type("/task")
  await page.keyboard.press("Enter")
  await page.keyboard.type("Call the parents")
  await page.locator(outline).getByText("Monday").click()
  // Finds blocks of whichever kind, since the plain lines "Monday" and "Tuesday" are needed as
  // places to drop on.
  const row = (text: string) => page.locator(`${outline} [data-block-id]`).filter({ hasText: text })
  const boxes = ["Make copies", "Call the parents"].map(text => row(text).getByRole("checkbox"))
  const goBelow = async (text: string) => {
    const { x, y, height } = (await row(text).boundingBox())!
    // The point lies 4 pixels above the lower edge, so that the drop goes below the line and not
    // above it. The steps send several moves on the way, as a hand would, instead of one jump.
    await page.mouse.move(x + 30, y + height - 4, { steps: 5 })
  }
  for (const box of boxes) {
    await box.hover()
    await page.mouse.down()
    await goBelow("Monday")
    // The drop line shows that the drag has begun and has found its place. Releasing earlier could
    // drop nothing.
    await page.locator("[data-drop-line]").waitFor()
    await page.mouse.up()
  }
  // Both are dropped directly below "Monday", one after the other. The second pushes the first
  // down, so "Call the parents" ends up above "Make copies".
  await expect
    .poll(() => page.locator(outline).innerText())
    .toMatch(/Monday\s+Call the parents\s+Make copies\s+Tuesday/)
  for (const box of boxes) {
    // The drag began with a press on the box, and that press must not have ticked it.
    expect(await box.isChecked()).toBe(false)
    await box.click()
    await expect.poll(() => box.isChecked()).toBe(true)
    // Dragged away and back, it stays as it is.
    await box.hover()
    await page.mouse.down()
    await goBelow("Tuesday")
    // Escape ends the drag while the button is still down. The release then happens over the box
    // where the press began, which a browser may take for a click, and the tick must survive that.
    await page.keyboard.press("Escape")
    await box.hover()
    await page.mouse.up()
    expect(await box.isChecked()).toBe(true)
  }
  expect(errors).toEqual([])
})

test("a task that is still being typed when the page is closed is on the lists afterwards", async () => {
  const { page } = await showNotes([{ title: "Plans" }])
  const errors = collectErrors(page)
  await goToJournal(page)
  // The code that creates tasks is loaded when the page is idle.
  await writeLine(page, "/task")
  await page.keyboard.press("Enter")
  await page.keyboard.type("Book a table")
  await page.keyboard.press("Enter")
  // Seeing this first task in the card proves that the code for creating tasks has loaded. The
  // second one then tests only what happens when the page goes away.
  await rowIn(page, card, "Book a table").waitFor()
  await page.keyboard.type("Renew the passport")
  // No Enter and no wait for saving comes before the reload, so the task has to be made from the
  // text that was left behind.
  await page.reload()
  await rowIn(page, card, "Renew the passport").waitFor()
  await rowIn(page, block, "Renew the passport").getByRole("checkbox").waitFor()
  expect(errors).toEqual([])
})

test("a done task that is typed again says so, after a reload too, and has its box on its page", async () => {
  const done = { [taskStatusProperty.id]: ["done"] }
  // The slash is part of the title, although a slash also begins a command in a note. The whole
  // title must match that of the done task, and it comes back in the name of the button.
  const title = "Fix login/logout"
  const task = { title, classId: classIds.task, properties: done }
  const { page } = await showNotes([{ title: "Plans" }, task])
  await writeLine(page, "/task")
  await page.keyboard.press("Enter")
  await page.keyboard.type(title)
  await page.keyboard.press("Enter")
  await page.keyboard.type("Some other line")
  const warning = page.locator("[data-task-conflict]").filter({ hasText: "is done already" })
  await warning.waitFor()
  // Only what has been saved can come back after the reload, so the warning is looked for again in
  // a page that knows nothing of the typing.
  await waitUntilSaved(page)
  await page.reload()
  await warning.getByRole("button", { name: `Open “${title}”` }).click()
  const head = page.locator(".page-head").filter({ has: page.locator("[data-path-title]") })
  await expect.poll(() => head.getByRole("checkbox").isChecked()).toBe(true)
  await head.getByText("Deadline").waitFor()
})

test("errands that come back are done again, also by who has left the page without Enter", async () => {
  // The date lies in the past, so a task that kept it when it was done again would be marked as
  // late. The count of "late" near the end rules that out.
  const done = { [taskStatusProperty.id]: ["done"], [taskDateProperty.id]: "2025-01-02" }
  const errands = ["Shopping", "Laundry", "Post"]
  const tasks = errands.map(title => ({ title, classId: classIds.task, properties: done }))
  const { page } = await showNotes([{ title: "Plans" }, ...tasks])
  const errors = collectErrors(page)
  await goTo(page, "/tasks?s=done")
  // A row in this list shows that done tasks have reached the device. Before that, a typed title
  // would have nothing to collide with. The way on is a link and not a new load of the page.
  await page.locator("[data-task-row]").first().waitFor()
  await page.getByRole("link", { name: "Today" }).click()
  const row = (title: string) => rowIn(page, "[data-task-row]", title)
  const again = page.getByRole("button", { name: "Do it again" })
  await page.getByRole("button", { name: "New task" }).click()
  await page.keyboard.type("Shopping")
  await page.keyboard.press("Enter")
  await again.click()
  await row("Shopping").waitFor()

  // The field for new tasks stays open after the last one, so typing goes on without another press
  // of the button.
  await page.keyboard.type("Laundry")
  await page.keyboard.press("Enter")
  await again.waitFor()
  // The next text becomes another task, and the title that is taken stays to be corrected.
  await page.keyboard.type("Ironing")
  await page.keyboard.press("Enter")
  await row("Ironing").waitFor()
  // The field with the refused title stands before the empty one that took "Ironing", hence the
  // first of the two.
  const taken = page.getByRole("textbox", { name: "New task" }).first()
  expect(await taken.inputValue()).toBe("Laundry")
  // Escape gives the title up, so "Laundry" remains done and is missing from the count at the end.
  await taken.press("Escape")
  await again.waitFor({ state: "detached" })
  await page.getByRole("button", { name: "New task" }).click()

  await page.keyboard.type("Post")
  // Leaving by a link stands in for Enter here. The question about the title therefore appears on
  // the next page, and has to be answerable from there.
  await page.getByRole("link", { name: "All notes" }).click()
  await page.getByText("“Post” is done already.").waitFor()
  await again.click()
  await page.getByRole("link", { name: "Tasks" }).first().click()
  await row("Post").waitFor()
  // The three are "Shopping" and "Post", which were done again, and the new "Ironing".
  expect(await page.locator("[data-task-row]").count()).toBe(3)
  expect(await page.getByText("late").count()).toBe(0)
  expect(errors).toEqual([])
  // The next test takes the notes off the server, where these tasks must not arrive afterwards.
  const arrived = app.server.store!.db.prepare(
    `SELECT count(*) FROM objects
     WHERE title IN ('Shopping', 'Ironing', 'Post') AND properties NOT LIKE '%"done"%'`,
  )
  // Tasks that are still done are left out of the count, so it reaches three only when both
  // reopened tasks and the new one are on the server. pluck gives the number itself instead of a
  // row.
  await expect.poll(() => arrived.pluck().get()).toBeGreaterThanOrEqual(3)
})

/** Between two ticks of somebody who goes down a list. */
const tickPause = 300

/**
 * The Swedish locale writes year, month and day in the order and form that task dates have here.
 * The time zone is fixed, so the day doesn't depend on where the tests run.
 */
const today = new Date().toLocaleDateString("sv-SE", { timeZone: "Asia/Shanghai" })

/**
 * Counts days from today, with negative numbers for the past, and puts the time directly behind
 * the date: 0 and "T09:00" give today's date followed by T09:00. Further properties are spread
 * last, so a date among them would win.
 */
const taskOn = (title: string, days: number, time = "", properties = {}) => ({
  title,
  classId: classIds.task,
  properties: { [taskDateProperty.id]: `${addDays(today, days)}${time}`, ...properties },
})

const daily = { [taskRepeatProperty.id]: { unit: "day", every: 1, basis: "calendar" } }

test.each(["wide", "phone"])("a morning with forty tasks, %s", async size => {
  const isPhone = size === "phone"
  // The leftovers lie one to six days back: n = 0 gives -1, n = 5 gives -6, and n = 6 begins again
  // at -1. Today has three tasks with a time and five without, which makes the 8 rows expected
  // below. Tomorrow has five.
  const { page } = await (isPhone ? showOnPhone : showNotes)([
    { title: "Plans" },
    ...Array.from({ length: 13 }, (_, n) => taskOn(`Left over ${n}`, -1 - (n % 6))),
    taskOn("Call Mara", 0, "T09:00"),
    taskOn("Standup", 0, "T09:15", daily),
    taskOn("Call the landlord", 0, "T10:30"),
    ...Array.from({ length: 5 }, (_, n) => taskOn(`Planned ${n}`, 0)),
    ...Array.from({ length: 5 }, (_, n) => taskOn(`Coming ${n}`, 1)),
  ])
  const errors = collectErrors(page)
  const group = (title: string) => page.getByRole("region", { name: title, exact: true })
  const rowsOf = (title: string) => group(title).locator("[data-task-row]")

  await goToJournal(page)
  await expect.poll(() => rowsOf("Today").count()).toBe(8)
  // The older tasks are folded away at first and are only counted on their button, so they don't
  // push the day's own tasks down.
  expect(await rowsOf("Left from earlier").count()).toBe(0)
  // Under the heading "Today" a row shouldn't repeat the day, but a time such as 10:30 must still
  // be shown.
  expect(await rowsOf("Today").getByText("Today").count()).toBe(0)
  await rowsOf("Today").getByText("10:30").waitFor()
  const { y } = (await page.locator(`${outline} [data-block-text]`).first().boundingBox())!
  // In the wide window, the first line of the note has to begin within the screen in spite of the
  // tasks above it. On the phone this isn't asked for.
  if (!isPhone) expect(y).toBeLessThan(page.viewportSize()!.height)

  await page.getByRole("button", { name: "Left from earlier 13" }).click()
  // Ten of the 13 are shown at first, so the button offers 3 more. After a visit to another page
  // all 13 are still unfolded.
  await expect.poll(() => rowsOf("Left from earlier").count()).toBe(10)
  await page.getByRole("button", { name: "Show 3 more" }).click()
  await goTo(page, "/tasks?s=today")
  await goToJournal(page)
  await expect.poll(() => rowsOf("Left from earlier").count()).toBe(13)
  const heights = await page
    .locator("[data-day-tasks] [data-task-meta]")
    .evaluateAll(chips => chips.map(each => each.getBoundingClientRect().height))
  expect(Math.max(...heights)).toBeLessThan(24)

  // The buttons change the rows that are shown.
  await goTo(page, "/tasks?s=today")
  const moveToToday = page.getByRole("button", { name: "Move all to today" })
  await group("Left from earlier").hover()
  await moveToToday.click()
  // Only the ten rows on show are moved, and the three behind "Show 3 more" stay. After the undo
  // and with all 13 unfolded, the same button moves every one, and today has 8 + 13 = 21.
  await expect.poll(() => rowsOf("Left from earlier").count()).toBe(3)
  await page.getByRole("button", { name: "Undo" }).click()
  await page.getByRole("button", { name: "Show 3 more" }).click()
  await group("Left from earlier").hover()
  await moveToToday.click()
  await expect.poll(() => rowsOf("Today").count()).toBe(21)

  // What was done today is still to be done tomorrow.
  await rowsOf("Today").filter({ hasText: "Standup" }).getByRole("checkbox").click()
  await goTo(page, "/tasks?s=upcoming")
  // Five tasks were planned for tomorrow, and the sixth is the next "Standup". Ticking a repeating
  // task moves it on to its next day, where it is open again.
  await expect.poll(() => rowsOf("Tomorrow").count()).toBe(6)
  const next = rowsOf("Tomorrow").filter({ hasText: "Standup" })
  expect(await next.getByRole("checkbox").isChecked()).toBe(false)

  // In its menu, a repeating task is done for good.
  await next.hover()
  await next.getByRole("button", { name: "Task menu" }).click()
  await page.getByRole("menuitemradio", { name: "Done" }).click()
  const ended = page.locator("[data-sonner-toast]").filter({ hasText: "“Standup” has ended" })
  // Undo has to restore the repetition too, so the task is open again and tomorrow is back at 6
  // rows.
  await ended.getByRole("button", { name: "Undo" }).click()
  await expect.poll(() => next.getByRole("checkbox").isChecked()).toBe(false)
  expect(await rowsOf("Tomorrow").count()).toBe(6)
  expect(errors).toEqual([])
})

/** Rows that one works in stay until a press elsewhere. */
const goElsewhere = (page: Page) => page.locator("main h1").click()

/**
 * The titles are in alphabetical order and get rising times from T10:00 to T17:00, so sorting by
 * either gives the same list. The index becomes the second digit of the hour, which leaves room
 * for ten titles at most.
 */
const chores = ["Bins", "Beds", "Dishes", "Floors", "Ironing", "Lamps", "Plants", "Windows"]

test.each([
  ["mouse", "/journal"],
  ["mouse", "/tasks?s=today"],
  ["mouse", "/tasks?s=upcoming"],
  ["mouse", "/tasks?s=next"],
  ["mouse", "/tasks?s=quadrant"],
  ["finger", "/journal"],
  ["finger", "/tasks?s=next"],
  ["keys", "/tasks?s=today"],
])("ticking down a list by %s ticks the tasks that one sees: %s", async (hand, route) => {
  const isFinger = hand === "finger"
  // The upcoming list gets tasks for tomorrow, the other routes get them for today.
  const days = route.includes("upcoming") ? 1 : 0
  // With both a status and a quadrant, the same tasks appear in each of the lists tried here.
  const status = { [taskStatusProperty.id]: ["next"], [taskQuadrantProperty.id]: ["q1"] }
  const { name, page } = await (isFinger ? showOnPhone : showNotes)([
    { title: "Plans" },
    ...chores.map((title, n) => taskOn(title, days, `T1${n}:00`, status)),
  ])
  const errors = collectErrors(page)
  await goTo(page, route)
  const list = route === "/journal" ? "[data-day-tasks]" : "[data-tasks-section]"
  const rows = page.locator(`${list} [data-task-row]`)
  // Reads all rows in one go within the page, so the result is one moment of the list. A ticked
  // row comes out as "✓ Bins", an open one as "Bins".
  const tasks = () =>
    rows.evaluateAll(all =>
      all.map(row => {
        const isDone = row.querySelector("[aria-checked=true]") !== null
        return `${isDone ? "✓ " : ""}${row.querySelector("a")!.textContent}`
      }),
    )
  // The list may still show the tasks of the test before.
  await expect.poll(tasks).toEqual(chores)
  // By then the day has its note, too.
  await waitUntilSaved(page)
  // The middles of the boxes are measured once, before the first tick. Each press then goes to a
  // fixed point of the screen, as from somebody who trusts their eyes. If a row left or moved
  // after a tick, the next press would hit another task, and the comparison below would show it.
  const boxes = await rows.getByRole("checkbox").evaluateAll(all =>
    all.map(box => {
      const { x, y, width, height } = box.getBoundingClientRect()
      return [x + width / 2, y + height / 2] as const
    }),
  )
  const isBox = () => page.evaluate(() => document.activeElement?.role === "checkbox")
  const byKeys = async (at: number) => {
    // Only the first box is focused directly. From there Tab is pressed at least once, and again
    // until a checkbox has the focus, so a list that loses the focus after a tick sends the keys
    // to the wrong row.
    if (at === 0) await rows.getByRole("checkbox").first().focus()
    else
      do await page.keyboard.press("Tab")
      while (!(await isBox()))
    await page.keyboard.press("Space")
  }
  for (const [at, box] of boxes.slice(0, 4).entries()) {
    if (hand === "keys") await byKeys(at)
    else await (isFinger ? page.touchscreen.tap(...box) : page.mouse.click(...box))
    await page.waitForTimeout(tickPause)
  }
  const ticked = chores.map((title, at) => (at < 4 ? `✓ ${title}` : title))
  // Compared once and without polling, since the ticked rows must still be in their places at this
  // moment.
  expect(await tasks()).toEqual(ticked)
  // What another device adds shows at once.
  await seedNotes(app, name, [taskOn("Alarm", days, "T07:00", status)])
  // At 7:00 the new task sorts before all the others, yet it must not make the ticked rows leave.
  await expect.poll(tasks).toEqual(["Alarm", ...ticked])
  await goElsewhere(page)
  // The press elsewhere lets the four ticked tasks go, which leaves the new one and the last four
  // chores.
  await expect.poll(tasks).toEqual(["Alarm", ...chores.slice(4)])
  expect(errors).toEqual([])
})

test("the tasks of a day stay where one sees them while one ticks them in its text and below it", async () => {
  const { page } = await showNotes([{ title: "Plans" }])
  await goToJournal(page)
  await writeLine(page, "/task")
  await page.keyboard.press("Enter")
  for (const title of chores.slice(0, 5)) {
    await page.keyboard.type(title)
    await page.keyboard.press("Enter")
    // Each task has to reach the card before the next is typed. The card is then at its full
    // height when the positions are first measured.
    await rowIn(page, card, title).waitFor()
  }
  const places = () =>
    page.locator(block).evaluateAll(rows => rows.map(row => row.getBoundingClientRect().top))
  const before = await places()
  for (const title of chores.slice(0, 4)) {
    await boxOf(page, block, title).click()
    // Each tick takes a row from the card above the text, and adds one to the list below it.
    await rowIn(page, card, title).waitFor({ state: "detached" })
    // The pause gives a late change of the layout time to happen. Polling would be content with
    // the first look, before anything had moved.
    await page.waitForTimeout(100)
    expect(await places(), title).toEqual(before)
  }
  // Whoever opens some of them again below the text presses those that one sees, too.
  const done = page.locator("[data-backlinks] [data-task-row]")
  // The second round relies on the first task staying in this list after it is opened again. If it
  // left, the row at 1 would be the third chore, and the wait for the second one would fail.
  for (const at of [0, 1]) {
    await done.nth(at).getByRole("checkbox").click()
    await boxOf(page, block, chores[at]!).and(page.locator("[aria-checked=false]")).waitFor()
  }
  expect(await done.count()).toBe(4)
})

test("the menu of a task in the middle of the window shows all its items", async () => {
  const titles = Array.from({ length: 9 }, (_, at) => `Errand ${at}`)
  const { page } = await showNotes(titles.map(title => ({ title, classId: classIds.task })))
  await goTo(page, "/tasks?s=all")
  const row = page.locator("[data-task-row]").nth(5)
  await row.hover()
  await row.getByRole("button", { name: "Task menu" }).click()
  const menu = page.getByRole("menu")
  await menu.waitFor()
  // The difference is the part of the menu that would have to be scrolled to, so 0 means that
  // every item fits.
  expect(await menu.evaluate(({ scrollHeight, clientHeight }) => scrollHeight - clientHeight)).toBe(
    0,
  )
  await page.keyboard.press("Escape")
})

test("in a low window, the picker of a task's date shows the whole month", async () => {
  const { page } = await showNotes([taskOn("Errand", 0), { title: "Plans" }], "Plans")
  await page.setViewportSize({ width: 853, height: 560 })
  await page.getByRole("link", { name: "Tasks" }).first().click()
  await page.getByRole("link", { name: "Errand" }).first().click()
  await page.getByRole("button", { name: "Deadline" }).click()
  const picker = page.getByRole("dialog", { name: "Deadline" })
  // An empty dialog would have nothing to scroll either, so the days must be there before it is
  // measured.
  await picker.getByRole("grid").waitFor()
  await expect
    .poll(() => picker.evaluate(({ scrollHeight, clientHeight }) => scrollHeight - clientHeight))
    .toBe(0)
  await page.keyboard.press("Escape")
})

test("the menu of a task leads to all options for its repetition", async () => {
  const { page } = await showNotes([{ title: "Water", classId: classIds.task }])
  await goTo(page, "/tasks?s=all")
  const row = page.locator("[data-task-row]").first()
  await row.hover()
  await row.getByRole("button", { name: "Task menu" }).click()
  await page.getByRole("menuitem", { name: "Repeat" }).click()
  await page.getByRole("menuitem", { name: "More repeat options" }).click()
  await page.getByRole("button", { name: "Custom" }).click()
  await page.locator("[data-repeat-custom]").waitFor()
})

test("tasks are dragged into a quadrant by their names", async () => {
  const urgent = { [taskQuadrantProperty.id]: ["q1"] }
  // One task starts in another quadrant and one has none, since both kinds must be movable.
  const { page } = await showNotes([
    { title: "Plans" },
    taskOn("Sorted", 0, "", urgent),
    taskOn("Unsorted", 0),
  ])
  await goTo(page, "/tasks?s=quadrant")
  const target = page.locator("[data-quadrant=q2]")
  for (const name of ["Sorted", "Unsorted"]) {
    // The name is a link, which browsers drag in a way of their own. Here that drag has to move
    // the task.
    await page.getByRole("link", { name, exact: true }).dragTo(target)
    await target.getByRole("link", { name, exact: true }).waitFor()
  }
})

test("a new task says where it is, if that isn't on the page", async () => {
  const { page } = await showNotes([{ title: "Plans" }, taskOn("Pack", 3)])
  await goTo(page, "/tasks?s=upcoming")
  await page.getByRole("button", { name: "New task" }).click()
  await page.keyboard.type("Buy a map")
  await page.keyboard.press("Enter")
  // The new task isn't in the list that is open, so the notice must name the place where it went,
  // and its button must lead there.
  const notice = page.getByText("“Buy a map” is under “Inbox”.")
  await notice.waitFor()
  await page.getByRole("button", { name: "Open", exact: true }).click()
  await rowIn(page, "[data-task-row]", "Buy a map").waitFor()
})

test("a new task that stands below the screen is seen to be there", async () => {
  // Forty rows are more than the window holds, so the new one can't be seen at the end of the
  // list. The message has to tell of it.
  const tasks = Array.from({ length: 40 }, (_, at) => taskOn(`Task ${at}`, 0))
  const { page } = await showNotes([{ title: "Plans" }, ...tasks])
  await goTo(page, "/tasks")
  await page.getByRole("button", { name: "New task" }).click()
  await page.keyboard.type("Pack a map")
  await page.keyboard.press("Enter")
  await page.locator("[data-sonner-toast]").getByText("Task added: Pack a map").waitFor()
})

test("the way back from a task leads to the same place of its quadrant", async () => {
  const urgent = { [taskQuadrantProperty.id]: ["q1"] }
  // Each task is due a day later than the one before, so the order follows the numbers and 40 rows
  // stand above "Errand 40".
  const tasks = Array.from({ length: 60 }, (_, at) => taskOn(`Errand ${at}`, at, "", urgent))
  const { page } = await showOnPhone([{ title: "Plans" }, ...tasks])
  await goTo(page, "/tasks?s=quadrant")
  const link = page.getByRole("link", { name: "Errand 40", exact: true })
  // While the link isn't drawn it has no box. The 0 then lets the poll below try again instead of
  // failing on a missing value.
  const top = async () => (await link.boundingBox())?.y ?? 0
  // Rows are drawn as they come near, and are higher then.
  for (const at of [10, 20, 30, 44]) {
    await rowIn(page, "[data-task-row]", `Errand ${at}`).scrollIntoViewIfNeeded()
    await page.getByRole("link", { name: `Errand ${at}`, exact: true }).waitFor()
  }
  const before = await top()
  await link.tap()
  // The list has to be gone before the way back is taken, or the position could be read from the
  // page that was about to be left.
  await page.locator("[data-task-row]").first().waitFor({ state: "detached" })
  await page.goBack()
  await expect.poll(async () => Math.abs((await top()) - before)).toBeLessThan(2)
})
