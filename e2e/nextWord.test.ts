/** One can see where the next word goes, and it goes there. */
import type { Page } from "playwright-core"
import { afterAll, beforeAll, expect, test } from "vitest"
import { goTo, openApp, outline, type TestApp, waitUntilSaved, writeLine } from "./browser.ts"
import { caretInSight } from "./caretInSight.ts"
import { compose } from "./fastHand.ts"
import { shareDevice } from "./seedNotes.ts"

let app: TestApp
beforeAll(async () => {
  app = await openApp()
})
afterAll(() => app.close())

const showNotes = shareDevice(() => app, { viewport: { width: 1280, height: 900 } })

/**
 * Reads the lines as they are at this moment, without waiting for any. Where the page may still be
 * changing, the tests call it inside expect.poll.
 */
const linesOf = (page: Page) => page.locator(`${outline} [data-block-text]`).allInnerTexts()

const sidebarNote = (page: Page, title: string) =>
  page.locator('[data-slot="sidebar"]').getByTitle(title, { exact: true }).last()

/** Opens the notes one after the other, so that the sidebar lists them. */
const visit = async (page: Page, ...ids: readonly (string | undefined)[]) => {
  // One after the other, so the note of the last id stays open. An undefined id is accepted by the
  // type but leads to no note, and the wait for its link would run out.
  for (const id of ids) {
    await goTo(page, `/o/${id}`)
    await page.locator(`[data-slot="sidebar"] a[href$="${id}"]`).last().waitFor()
  }
}

/** Opens the note of this title, or makes it. */
const openBySearch = async (page: Page, title: string) => {
  await page.keyboard.press("Control+k")
  await page.getByRole("dialog").waitFor()
  await page.keyboard.type(title)
  // Enter takes what the list offers at that moment, so the option with this title has to be there
  // first.
  await page.getByRole("option", { name: title }).first().waitFor()
  await page.keyboard.press("Enter")
  await page.locator("main h1", { hasText: title }).waitFor()
}

/** Shows the caret below the text of today. */
const openJournal = async (page: Page) => {
  // Leaves the journal first if it is open, so that the click really opens it again. Tests call
  // this a second time to get from the line they wrote back to the waiting caret.
  await goTo(page, "/notes")
  await page.locator('[data-slot="sidebar"]').getByText("Journal", { exact: true }).click()
  // The empty text means that the caret stands on a line of its own, not at the end of the last
  // written one.
  await expect.poll(() => caretInSight(page)).toEqual({ text: "" })
}

const manyLines = Array.from({ length: 80 }, (_, index) => `Line ${index}`)

test("whoever writes and opens a note beside goes on in the line", async () => {
  const { page, ids } = await showNotes([{ title: "Council" }, { title: "Source" }])
  // Council comes last, so it is the note in which the test goes on, while Source is listed in the
  // sidebar.
  await visit(page, ids.Source, ids.Council)
  await page.locator(`${outline} [data-block-text]`).first().click()
  await page.keyboard.press("End")
  await page.keyboard.type(" so")
  await sidebarNote(page, "Source").click({ modifiers: ["Shift"] })
  await page.locator("[data-right-panel]").getByText("Source").first().waitFor()
  // Nothing is clicked before typing, since the caret must have stayed in the line. The pause of
  // 60 milliseconds between the keys lets a late change of focus show: it would carry some of the
  // letters elsewhere.
  await page.keyboard.type("The mayor", { delay: 60 })
  // There is no space between "so" and "The", because the typing goes on exactly where it stopped.
  expect((await linesOf(page))[0]).toBe("A line soThe mayor")
})

test("whoever looks something up, beside the text or in its place, goes on in the line", async () => {
  const lines = [["See ", { to: "Source" }, " first"], "A line"]
  const { page } = await showNotes([{ title: "Council", lines }, { title: "Source" }])
  const rows = page.locator(`${outline} [data-block-text]`)
  const link = rows.first().locator("[data-wiki-link]")
  // Row 0 contains the link itself, and row 1 does not. In the second round the panel is already
  // open from the first.
  for (const row of [0, 1]) {
    // A plain click on the link would follow it, so the row is pressed 300 pixels from its left
    // edge.
    await rows.nth(row).click({ position: { x: 300, y: 10 } })
    await page.keyboard.press("End")
    await link.click({ modifiers: ["Shift"] })
    await page.locator("[data-right-panel]").getByText("Source").first().waitFor()
    await page.keyboard.type(" goes on", { delay: 60 })
  }
  expect(await linesOf(page)).toEqual(["See Source first goes on", "A line goes on"])
  await link.click()
  await page.locator("main h1", { hasText: "Source" }).waitFor()
  await page.goBack()
  // The caret comes back to the line in which the last words were typed, not to the one whose link
  // was followed. Typing waits for it, since early keys could be lost.
  await expect.poll(() => caretInSight(page)).toEqual({ text: "A line goes on" })
  await page.keyboard.type(" again", { delay: 60 })
  expect(await linesOf(page)).toEqual(["See Source first goes on", "A line goes on again"])
  // The same way there and back once more, now with the search instead of a link.
  await openBySearch(page, "Source")
  await page.goBack()
  await expect.poll(() => caretInSight(page)).toEqual({ text: "A line goes on again" })
})

test("whoever begins another note from a text and goes back goes on in the line", async () => {
  const { page } = await showNotes([{ title: "Council" }])
  await page.locator(`${outline} [data-block-text]`).first().click()
  await page.keyboard.press("End")
  // No note has this title yet, so the search makes one. The next words are typed without a click
  // and must land in its text.
  await openBySearch(page, "Roof garden")
  await page.keyboard.type("Moss", { delay: 60 })
  await page.locator(outline).getByText("Moss").waitFor()
  await page.goBack()
  await expect.poll(() => caretInSight(page)).toEqual({ text: "A line" })
})

test("whoever looks something up in another tab goes on in the line", async () => {
  const { page, ids } = await showNotes([
    { title: "Draft", lines: ["It begins", "and ends"] },
    { title: "Record" },
  ])
  const tabs = page.locator("[data-workspace-tab]").getByRole("tab")
  // After the double click, the next address opens without replacing this tab: the first tab still
  // leads back to Draft further down.
  await tabs.first().dblclick()
  await page.locator(`${outline} [data-block-text]`).first().click()
  await page.keyboard.press("End")
  await page.keyboard.type(" here")
  await goTo(page, `/o/${ids.Record}`)
  // Sets a caret in the second note too, so that coming back has to restore the place in Draft and
  // cannot just keep the last caret.
  await page.locator(outline).getByText("A line").click()
  await tabs.first().click()
  await page.locator(outline).getByText("It begins").waitFor()
  // Only the tab was clicked, not the text. The words must follow " here" in the first line, where
  // the caret was left.
  await page.keyboard.type(" and now", { delay: 60 })
  await expect.poll(() => linesOf(page)).toEqual(["It begins here and now", "and ends"])
  // The counterpart to the double click at the start, since the tests of this file have showNotes
  // in common.
  await tabs.first().dblclick()
})

test("whoever goes from a note to the journal writes there, and then goes on in the note", async () => {
  const { page } = await showNotes([{ title: "Draft" }])
  const tabs = page.locator("[data-workspace-tab]").getByRole("tab")
  const text = page.locator(outline)
  await tabs.first().dblclick()
  await goTo(page, "/journal")
  await page.locator("main h1").getByText(/^\d/).waitFor()
  // Two ways into the journal, by its tab and by the sidebar. The loop takes each of them once,
  // from the same note.
  const toJournal = [tabs.last(), page.locator('[data-slot="sidebar"]').getByText("Journal")]
  let draft = "A line"
  for (const [index, journal] of toJournal.entries()) {
    await tabs.first().click()
    await text.getByText(draft, { exact: true }).click()
    await page.keyboard.press("End")
    await page.keyboard.type(" on")
    await journal.click()
    await page.locator("main h1").getByText(/^\d/).waitFor()
    // The number tells the rounds apart, since both write into the same day.
    await page.keyboard.type(`Rain ${index}`, { delay: 60 })
    await text.getByText(`Rain ${index}`).waitFor()
    await page.goBack()
    await text.getByText(`${draft} on`, { exact: true }).waitFor()
    await page.keyboard.type(" and on", { delay: 60 })
    // Keeps pace with what the round has typed, " on" before the journal and " and on" after it.
    // "A line" becomes "A line on and on", which the next round looks for as an exact text.
    draft += " on and on"
    await expect.poll(() => linesOf(page)).toEqual([draft])
  }
  await tabs.first().dblclick()
})

test("whoever reads today and ticks a task gives commands then", async () => {
  const { page } = await showNotes([{ title: "Garden" }])
  await goTo(page, "/journal")
  await page.locator("main h1").waitFor()
  // A caret that comes back first selects its line.
  await page.keyboard.press("Escape")
  // The second Escape also gives up the selected line, so that "t" is a command and not a letter
  // in the text.
  await page.keyboard.press("Escape")
  await page.keyboard.press("t")
  await page.getByRole("dialog").waitFor()
  await page.keyboard.type("Buy milk today")
  await page.keyboard.press("Enter")
  await page.getByRole("dialog").waitFor({ state: "detached" })
  // Leaves the journal and opens it from the sidebar, so that a caret is waiting when the task is
  // ticked.
  await goTo(page, "/notes")
  await page.locator('[data-slot="sidebar"]').getByText("Journal", { exact: true }).click()
  await expect.poll(() => caretInSight(page)).toEqual({ text: "" })
  const box = page
    .locator("main")
    .getByRole("checkbox", { name: /Buy milk/ })
    .first()
  await box.click()
  // A fixed pause, because the test is about something that must not happen: a poll could pass
  // before a late caret comes back.
  await page.waitForTimeout(300)
  expect(await caretInSight(page)).toBeNull()
  // With no caret in sight, the same key must open the dialog again instead of writing a "t".
  await page.keyboard.press("t")
  await page.getByRole("dialog").waitFor()
  await page.keyboard.press("Escape")
})

test("from the caret below today's text, the keys for it lead into the last line", async () => {
  const { page } = await showNotes([{ title: "Garden" }])
  await openJournal(page)
  await page.keyboard.type("Rain")
  await expect.poll(async () => (await linesOf(page)).at(-1)).toBe("Rain")
  // Each key starts from a newly opened journal, with the caret below the text. Backspace only
  // moves the caret up: "Rain" keeps all its letters.
  for (const key of ["ArrowUp", "Backspace"]) {
    await openJournal(page)
    await page.keyboard.press(key)
    await expect.poll(() => caretInSight(page), { message: key }).toEqual({ text: "Rain" })
  }
})

test("lines that one selects while the caret only waits take the keys", async () => {
  const { page } = await showNotes([{ title: "Garden" }])
  await openJournal(page)
  await page.keyboard.type("Soil\nSun\nSalt")
  await expect.poll(async () => (await linesOf(page)).at(-1)).toBe("Salt")
  // Opening the journal anew takes the caret out of "Salt" and lets it wait below, which is the
  // state that the test is about.
  await openJournal(page)
  const [sun, salt] = await Promise.all(
    ["Sun", "Salt"].map(text => page.locator(outline).getByText(text).boundingBox()),
  )
  // The drag begins in the free space right of the text, at the height of "Sun", and ends at the
  // height of "Salt", so it covers both lines.
  await page.mouse.move(1000, sun!.y + 5)
  await page.mouse.down()
  await page.mouse.move(900, salt!.y + 5, { steps: 5 })
  await page.mouse.up()
  // The waiting caret must not catch this key. It belongs to the selected lines, and "Soil" is
  // left as the last one.
  await page.keyboard.press("Delete")
  await expect.poll(async () => (await linesOf(page)).at(-1)).toBe("Soil")
})

test("an empty day shows its caret, and takes what is written behind Enter", async () => {
  const { page } = await showNotes([{ title: "Garden" }])
  await goTo(page, "/journal/2026-03-04")
  await page.locator("[data-start-writing]").waitFor()
  // Enter starts the writing here. It adds no line of its own, as the single expected line shows.
  await page.keyboard.press("Enter")
  await page.keyboard.type("Good morning", { delay: 30 })
  await expect.poll(() => linesOf(page)).toEqual(["Good morning"])
})

test("an empty day shows its caret and takes what is typed, however one comes there", async () => {
  const { page, ids } = await showNotes([{ title: "Garden" }])
  // Goes to another note, sets the caret in its line, presses the given keys there and returns to
  // the day by the history of the browser.
  const backFromNote = async (...keys: readonly string[]) => {
    await goTo(page, `/o/${ids.Garden}`)
    await page.locator(outline).getByText("A line").click()
    for (const key of keys) await page.keyboard.press(key)
    await page.goBack()
  }
  // Each way starts on the open day and has to end on it. The names go into the messages, so a
  // failure tells which way broke.
  const ways: Readonly<Record<string, () => Promise<unknown>>> = {
    "by its address": async () => {},
    "back from a line": () => backFromNote(),
    "back from a note that was read": () => backFromNote("Escape", "Escape"),
    "by loading it anew": () => page.reload(),
    "with a press between the tabs": async () => {
      // The press must come after the caret has appeared, since the test is whether the caret
      // outlasts it.
      await expect.poll(() => caretInSight(page)).toEqual({ text: "" })
      const { x, y, width, height } = (await page.locator("[data-tab-strip]").boundingBox())!
      // Ten pixels from the right end of the strip and at half its height, to meet the strip
      // itself and not a tab.
      await page.mouse.click(x + width - 10, y + height / 2)
    },
  }
  for (const [index, [way, come]] of Object.entries(ways).entries()) {
    for (const hasNote of [false, true]) {
      const message = `${way}, ${hasNote ? "with" : "without"} a note`
      // Each round has its own day, so none finds text from an earlier one. The way with index 0
      // uses 2026-05-10 without a note and 2026-04-10 with one.
      await goTo(page, `/journal/2026-0${hasNote ? 4 : 5}-1${index}`)
      await page.locator("[data-start-writing]").waitFor()
      if (hasNote) {
        // The click begins a note for the day, but nothing is typed. The day then has a note and
        // is still empty.
        await page.locator("[data-start-writing]").click()
        await page.locator(`${outline} .ProseMirror-focused`).waitFor()
      }
      await come()
      // Makes sure that the right day is shown again before the caret is looked for. For index 3
      // the heading contains "-13".
      await page.locator("main h1", { hasText: `-1${index}` }).waitFor()
      await expect.poll(() => caretInSight(page), { message }).toEqual({ text: "" })
      await page.keyboard.type("Good morning", { delay: 30 })
      // Exactly one line is expected, so a lost first letter fails the test, and so does an empty
      // line above the text.
      await expect.poll(() => linesOf(page), { message }).toEqual(["Good morning"])
    }
  }
})

test("a note without text that one opens by a link takes what is typed", async () => {
  const { page } = await showNotes([
    { title: "Plans", lines: [["See ", { to: "Garden" }]] },
    { title: "Garden", lines: [] },
  ])
  await page.locator(outline).getByRole("link", { name: "Garden" }).click()
  await page.locator("main h1", { hasText: "Garden" }).waitFor()
  // The note was opened by a click on a link, not on its text, and still the caret must be ready
  // in it.
  await expect.poll(() => caretInSight(page)).toEqual({ text: "" })
  await page.keyboard.type("Moss", { delay: 30 })
  await expect.poll(() => linesOf(page)).toEqual(["Moss"])
})

test("the keys for searching the note work when the panel has just been closed", async () => {
  const { page } = await showNotes([
    { title: "Minutes", lines: [{ to: "Witness" }] },
    { title: "Witness" },
  ])
  await page
    .locator(outline)
    .getByRole("link", { name: "Witness" })
    .click({ modifiers: ["Shift"] })
  const panel = page.locator("[data-right-panel]")
  await panel.getByRole("button", { name: "Close the right panel" }).click()
  // The pressed button disappears together with the panel. The keys that follow must reach the
  // note all the same.
  await panel.waitFor({ state: "detached" })
  await page.keyboard.press("Control+f")
  await page.locator("[data-note-find-bar]").waitFor()
  await page.keyboard.press("Escape")
})

test("in an opened tab one writes", async () => {
  const { page } = await showNotes([{ title: "Tabbed" }])
  await page.locator(`${outline} [data-block-text]`).first().click()
  await page.keyboard.press("End")
  await page.keyboard.press("Enter")
  await page.keyboard.type("/tabs")
  await page.locator("[data-suggest] [role=option]").first().waitFor()
  await page.keyboard.press("Enter")
  await page.locator("[data-tab-content] .ProseMirror-focused").waitFor()
  await page.keyboard.type("first")
  const tabs = page.locator("[data-outline] [role=tab]")
  await tabs.nth(1).click()
  // Only the head of the second tab was clicked. The pause between the keys would show if a letter
  // were taken for something other than text.
  await page.keyboard.type("dad had a map", { delay: 60 })
  // The text of the first tab is not in the list, so "first" has stayed where it was written.
  await expect
    .poll(() => page.locator("[data-tab-content] [data-block-text]").allInnerTexts())
    .toEqual(["dad had a map"])
})

test("the first word of an input method stands at the caret below today's text until it is whole", async () => {
  const { page, device } = await showNotes([{ title: "Garden" }])
  // The keyboard of Playwright types finished characters only. A word that is still being composed
  // has to be sent through the DevTools protocol.
  const devtools = await device.newCDPSession(page)
  await openJournal(page)
  await page.keyboard.type("Fog")
  await page.locator(outline).getByText("Fog").waitFor()
  await openJournal(page)
  // Taken while the caret waits below "Fog", to show later that the unfinished word adds no line
  // and the finished one adds a single line.
  const before = await linesOf(page)
  await devtools.send("Input.imeSetComposition", {
    text: "dajia",
    selectionStart: 5,
    selectionEnd: 5,
  })
  await expect.poll(() => caretInSight(page)).toEqual({ text: "dajia" })
  // The composed letters are visible at the caret but do not belong to the note yet.
  expect(await linesOf(page)).toEqual(before)
  // The candidates show beside the field.
  const distance = await page.evaluate(() => {
    const line = document.querySelector("[data-coming-line]")!.getBoundingClientRect()
    const field = document.activeElement!.getBoundingClientRect()
    return Math.hypot(line.left - field.left, line.top - field.top)
  })
  expect(distance).toBeLessThan(20)
  // Ends the composition: the finished word replaces the five composed letters.
  await devtools.send("Input.insertText", { text: "大家" })
  await expect.poll(() => linesOf(page)).toEqual([...before, "大家"])
})

test("a word of an input method takes the place of selected lines", async () => {
  const { page, device } = await showNotes([{ title: "Lists", lines: ["one", "two", "three"] }])
  await page.locator(`${outline} [data-block-text]`).first().click()
  await page.keyboard.press("Escape")
  // Escape has selected the first line as a whole, and this takes in the second one. The composed
  // word then replaces both, and "three" stays.
  await page.keyboard.press("Shift+ArrowDown")
  const devtools = await device.newCDPSession(page)
  await compose(devtools, "dajia", "大家")
  await expect.poll(() => linesOf(page)).toEqual(["大家", "three"])
  await page.keyboard.press("Escape")
  // This word is begun but never finished. The selected line must go as soon as composing starts,
  // and the unfinished "d" does not count as a line.
  await devtools.send("Input.imeSetComposition", { text: "d", selectionStart: 1, selectionEnd: 1 })
  await expect.poll(() => linesOf(page)).toEqual(["three"])
})

test("a title keeps the caret beside a pressed button, and what was typed until then", async () => {
  const { page } = await showNotes([{ title: "Garden" }])
  // Found by a part of its name in any case, so that it is still found if its label changes with
  // the first press.
  const star = page.getByRole("button", { name: /favorites/i }).last()
  await page.locator("main h1 textarea").click()
  await page.keyboard.press("End")
  await page.keyboard.type(" in")
  await star.click()
  // The title is not clicked again: the button must have left the focus in the field, with the
  // caret behind " in".
  await page.keyboard.type(" spring")
  await star.click()
  await page.keyboard.press("Escape")
  expect(await page.locator("main h1 textarea").inputValue()).toBe("Garden in spring")

  await page.locator(`${outline} [data-bullet]`).last().click({ button: "right" })
  await page.getByRole("menuitem", { name: "Turn into a task" }).click()
  const task = page.locator(`${outline} [data-task-block]`)
  await task.waitFor()
  await page.keyboard.press("Enter")
  await page.keyboard.type(" to sow")
  // Waits for the field only after typing, so letters that come right behind Enter have to arrive
  // in it too.
  await task.locator("input").waitFor()
  await page.locator(`${outline} .task-box`).click()
  await page.keyboard.type(" and water")
  await page.keyboard.press("Enter")
  // The value of an input is not part of innerText, so this can pass only once Enter has turned
  // the field back into text.
  await expect.poll(() => task.innerText()).toContain("A line to sow and water")
})

test("buttons of the find bar and of embedded lists leave the focus where one is typing", async () => {
  const { page } = await showNotes([{ title: "Garden", lines: ["rose", "reed"] }])
  const first = page.locator(`${outline} [data-block-text]`).first()
  await first.click()
  await page.keyboard.press("Control+f")
  // Neither "rose" nor "reed" contains "rx", so the button for the next match is disabled at this
  // point.
  await page.keyboard.type("rx", { delay: 60 })
  const next = page.getByRole("button", { name: "Next match", disabled: true })
  // Playwright would wait for a disabled button to become enabled; force presses it anyway, as a
  // hand would. The Backspace after it must still reach the field and leave "r".
  await next.click({ force: true })
  await page.keyboard.press("Backspace")
  await page.getByRole("button", { name: "Next match", disabled: false }).click()
  // The field held "r" when the button was pressed, so "ree" shows that the focus was still there.
  await page.keyboard.type("ee")
  expect(await page.locator("[data-note-find-bar] input").first().inputValue()).toBe("ree")
  await page.keyboard.press("Escape")

  await writeLine(page, "/query")
  await page.locator("[data-suggest]").getByText("Query").waitFor()
  await page.keyboard.press("Enter")
  const options = page.locator("[data-query-block]").getByRole("button", { name: "Options" })
  await options.waitFor()
  await first.click()
  await page.keyboard.press("End")
  await options.click()
  await page.getByRole("menu").waitFor()
  // Escape may close only the menu. The next letter has to go to the end of "rose", where the
  // caret was before the menu opened.
  await page.keyboard.press("Escape")
  await page.getByRole("menu").waitFor({ state: "detached" })
  await page.keyboard.type("s")
  expect((await linesOf(page))[0]).toBe("roses")
})

test("whoever ticks a task off while adding others goes on in the new one", async () => {
  const { page } = await showNotes([{ title: "Garden" }])
  await goTo(page, "/tasks")
  await page.locator("[data-new-task]").first().click()
  await page.keyboard.type("Bread")
  await page.keyboard.press("Enter")
  const bread = page.locator("main").getByRole("checkbox", { name: /Bread/ })
  await bread.waitFor()
  await page.keyboard.type("Green")
  // Ticks off the first task in the middle of a word. The rest is typed without a click, and one
  // task named "Green beans" proves that it reached the same field.
  await bread.click()
  await page.keyboard.type(" beans")
  await page.keyboard.press("Enter")
  await page
    .locator("main")
    .getByRole("checkbox", { name: /Green beans/ })
    .waitFor()
})

test("arrow keys lead over a task and on in the text above it", async () => {
  const { page } = await showNotes([{ title: "Plan", lines: ["one", "Water the plants", "three"] }])
  const rows = page.locator(`${outline} [data-block-text]`)
  await rows.nth(1).click()
  await page.locator(`${outline} [data-bullet]`).nth(1).click({ button: "right" })
  await page.getByRole("menuitem", { name: "Turn into a task" }).click()
  await page.locator("[data-task-block]").waitFor()
  await rows.last().click()
  await page.keyboard.press("Home")
  await page.keyboard.press("ArrowUp")
  // The task is taken as a whole on the way up, instead of getting a caret in its text.
  await page.locator("[data-selection-head] [data-task-block]").waitFor()
  await page.keyboard.press("ArrowUp")
  // Shows where the caret has arrived: "one" turns into "on" only if it stands behind the last
  // letter.
  await page.keyboard.press("Backspace")
  expect(await caretInSight(page)).toEqual({ text: "on" })
})

test("a long note that was opened to be read scrolls by keys", async () => {
  const { page } = await showNotes([{ title: "Short" }, { title: "Long", lines: manyLines }])
  await page.keyboard.press("Control+k")
  await page.getByRole("dialog").waitFor()
  await page.keyboard.type("Long")
  await page.getByRole("option", { name: "Long" }).first().waitFor()
  await page.keyboard.press("Enter")
  await page.locator(outline).getByText("Line 3", { exact: true }).waitFor()
  const top = () => page.evaluate(() => document.querySelector("[data-scroll]")!.scrollTop)
  let last = await top()
  // Each position is compared with the one before, so the order counts: there has to be room below
  // for the first three keys, and PageUp needs the way they have covered.
  for (const [key, isDown] of [
    ["ArrowDown", true],
    ["PageDown", true],
    ["Space", true],
    ["PageUp", false],
    ["End", true],
    ["Home", false],
  ] as const) {
    await page.keyboard.press(key)
    // Gives the scrolling time to finish. A value read halfway would be a wrong start for the next
    // comparison.
    await page.waitForTimeout(400)
    const now = await top()
    if (isDown) expect(now, key).toBeGreaterThan(last)
    else expect(now, key).toBeLessThan(last)
    last = now
  }
  await page.getByRole("button", { name: /^Notifications/ }).click()
  await page.getByRole("dialog").waitFor()
  await page.keyboard.press("Escape")
  await page.getByRole("dialog").waitFor({ state: "detached" })
  // After Home the note is at its top again. Opening and closing the notifications must not keep
  // Space from scrolling it.
  await page.keyboard.press("Space")
  await expect.poll(top).toBeGreaterThan(last)
})

test("a press behind a formula leads behind it, and not into it", async () => {
  const { page } = await showNotes([{ title: "Sums", lines: ["So $\\frac{a}{b}$ holds", "next"] }])
  const formula = page.locator(`${outline} [data-math=inline]`)
  const { x, y, width, height } = (await formula.boundingBox())!
  // One pixel behind the right edge of the formula and at half its height, where a press could
  // easily be taken for one on the formula.
  await page.mouse.click(x + width + 1, y + height / 2)
  await page.keyboard.type("!")
  // The exclamation mark stands behind the closing dollar sign, so it belongs to the text and not
  // to the formula.
  expect((await linesOf(page))[0]).toBe("So $\\frac{a}{b}$! holds")
})

test("undo leaves the caret behind what comes back", async () => {
  const { page } = await showNotes([{ title: "Notes", lines: ["See you tomorrow"] }])
  await page.locator(`${outline} [data-block-text]`).first().click()
  await page.keyboard.press("End")
  // Leaves "See you tomor". A single undo has to bring back all three letters.
  for (let n = 0; n < 3; n++) await page.keyboard.press("Backspace")
  await page.keyboard.press("Control+z")
  // If the caret had stayed behind "tomor", these words would split the restored "tomorrow".
  await page.keyboard.type(" at nine")
  expect(await linesOf(page)).toEqual(["See you tomorrow at nine"])
  await waitUntilSaved(page)
})
