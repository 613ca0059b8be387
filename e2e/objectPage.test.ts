/*
 * Checks the page of a single note in a real browser: its title, links, properties, tags and
 * foldable parts. One app serves all tests, and most of them get a page with freshly given notes
 * from showNotes, while the test of a phone's keyboard opens a device with its own settings. Many
 * steps type right after a press or a change of page, without clicking again, because where the
 * caret ends up is part of what is tested. Reloads and a second device show what was really
 * stored.
 */
import { afterAll, beforeAll, expect, test } from "vitest"
import { classIds } from "#model/objects/builtinClasses.ts"
import {
  collectErrors,
  goTo,
  openApp,
  openNote,
  openPage,
  outline,
  type TestApp,
  titleField,
  waitUntilSaved,
} from "./browser.ts"
import { openWithNotes, shareDevice } from "./seedNotes.ts"

let app: TestApp

beforeAll(async () => {
  app = await openApp()
})
afterAll(() => app.close())

/**
 * The app is passed as a function because this line runs before beforeAll has assigned it.
 */
const showNotes = shareDevice(() => app)

/**
 * Without a title as second argument showNotes opens the first note, here Gardening. Reading list
 * consists of a link to it, which is what makes a rename visible elsewhere.
 */
const notes = [
  { title: "Gardening", lines: ["Soil and seeds"] },
  { title: "Reading list", lines: [{ to: "Gardening" }] },
  { title: "Taken" },
]

test("links follow a renamed note, here and on another device", async () => {
  const { name, page, ids } = await showNotes(notes)
  const errors = collectErrors(page)
  await titleField(page).fill("The garden")
  await page.keyboard.press("Enter")
  // Reading list holds a reference to the note and not its title as text, so the new title must
  // appear there without an edit.
  await goTo(page, `/o/${ids["Reading list"]}`)
  await page.locator(outline).getByText("The garden").waitFor()

  const other = await app.openDevice(name)
  const there = await openPage(other, `/o/${ids["Reading list"]}`)
  await there.locator(outline).getByText("The garden").waitFor()
  expect(errors).toEqual([])
})

test("a block is shown by reference in a device that never opened its note", async () => {
  const { page } = await showNotes(notes, "Taken")
  await page.locator(outline).getByText("A line").click()
  await page.keyboard.press("End")
  // Two opening brackets start the search for a block, and the word after them is looked up in the
  // text of other notes. Enter takes the suggestion, so it must be visible first.
  await page.keyboard.type(" ((seeds")
  await page.locator("[data-suggest]").getByText("Soil and seeds").waitFor()
  await page.keyboard.press("Enter")
  // Takes the caret out of the line, after which the reference is expected to show the text of the
  // block.
  await titleField(page).click()
  await page.locator(`${outline} [data-block-ref]`).getByText("Soil and seeds").waitFor()
})

test("a name that is taken stays in the field, with the note that has it", async () => {
  const { page, ids } = await showNotes(notes)
  // In lower case, since titles that differ only in case count as the same. The field keeps what
  // was typed, so “taken” and not “Taken” is expected below.
  await titleField(page).fill("taken")
  await page.keyboard.press("Enter")
  await page.getByRole("alert").getByText("“Taken”").waitFor()
  // After a refused title the caret stays in it.
  await page.keyboard.type("s")
  expect(await titleField(page).inputValue()).toBe("takens")
  await page.keyboard.press("Backspace")
  await page.keyboard.press("Enter")
  await page.getByRole("alert").getByText("“Taken”").waitFor()
  expect(await titleField(page).inputValue()).toBe("taken")
  // Viewing the other note opens it in a panel and must leave the alert in place, because Merge is
  // pressed in the same alert next. Escape then leaves the dialog without merging.
  await page.getByRole("alert").getByRole("button", { name: "View" }).click()
  await page.locator(`[data-panel-object="${ids.Taken}"]`).waitFor()
  await page.getByRole("alert").getByRole("button", { name: "Merge" }).click()
  await page.getByRole("dialog").getByText("Taken").first().waitFor()
  await page.keyboard.press("Escape")

  // An empty title is refused as well, but without staying in the field. What comes back is the
  // last accepted title, Gardening, and not the refused one.
  await titleField(page).fill("")
  await page.keyboard.press("Enter")
  expect(await titleField(page).inputValue()).toBe("Gardening")
})

test("a description shows all of its lines, wherever they break", async () => {
  const description = "How cities along great rivers have kept their memory in songs, maps and law"
  const { page } = await showNotes([
    { title: "Rivers", classId: classIds.article, properties: { description } },
  ])
  await page.getByRole("button", { name: "Expand properties" }).click()
  const field = page.getByRole("textbox", { name: "Short description" })
  // Tries the 300 widths from 150 to 449 pixels and returns those at which the text is cut off.
  // Reading scrollHeight forces a new layout for each width, and the loop never pauses, so a
  // height that is only corrected in a later callback would be reported as cut.
  const cutAt = await field.evaluate(element => {
    const cell = element.closest<HTMLElement>(".property-value")!
    return Array.from({ length: 300 }, (_, at) => 150 + at).filter(width => {
      cell.style.width = `${width}px`
      // Without its padding, the field still shows the last line.
      return element.scrollHeight - element.clientHeight > 10
    })
  })
  // Comparing with an empty list, instead of counting, makes a failure name the widths concerned.
  expect(cutAt).toEqual([])
})

test("a double click adds one tag, and the list stays in its place for the next", async () => {
  const names = ["summer", "winter", "spring", "autumn"]
  const { page } = await showNotes([
    { title: "Seasons" },
    ...names.map(title => ({ title, classId: classIds.tag })),
  ])
  await page.locator("[data-meta]").hover()
  await page.getByRole("button", { name: "Expand properties" }).click()
  await page.getByRole("button", { name: "Add a tag" }).click()
  // Rounded, so that fractions of a pixel don't count as a move.
  const placeOf = async () => {
    const box = await page.getByPlaceholder("Search or create a tag").boundingBox()
    return [Math.round(box!.x), Math.round(box!.y)]
  }
  // Measured before the first tag is added, as the new chips could push the field away.
  const place = await placeOf()
  const chips = page.locator("[data-tags-row] [data-tag-chip]")
  // The first round presses option 0 and expects one chip, the second presses option 1 and expects
  // two. If a chosen tag left the list, option 1 would be a different one by then. If both halves
  // of a double click counted, the number of chips would be wrong.
  for (const count of [1, 2]) {
    // The row above is still there.
    await page
      .getByRole("option")
      .nth(count - 1)
      .dblclick()
    await expect.poll(() => chips.count()).toBe(count)
    expect(await placeOf()).toEqual(place)
  }
  await waitUntilSaved(page)
  // The polling above is content with a moment at which the number is right. Counting again after
  // saving also catches a chip that is added or removed late.
  expect(await chips.count()).toBe(2)
})

test("a taken name that was left with the window can be taken back", async () => {
  const { page } = await showNotes([{ title: "A/B" }, { title: "A/C" }])
  // A title with a path is shown as separate parts until it is edited, so the field only exists
  // after this press.
  await page.locator("[data-path-title] button").last().click()
  await titleField(page).fill("A/C")
  // Imitates a window that loses the focus: the field is blurred while the document says that it
  // has no focus. The replacement is a property of the document itself, so deleting it uncovers
  // the browser's own method again. This has to happen before the field gets the focus back, or
  // the return would still look like an absence.
  await titleField(page).evaluate(async (field: HTMLElement) => {
    document.hasFocus = () => false
    field.blur()
    await new Promise(done => setTimeout(done, 300))
    Reflect.deleteProperty(document, "hasFocus")
    field.focus()
  })
  // The taken name was never accepted, so Escape has to end the editing and bring back the path.
  await page.keyboard.press("Escape")
  await page.locator("[data-path-title]").waitFor()
})

test("a line pasted over a title can be undone", async () => {
  const { device, page } = await showNotes(notes)
  await device.grantPermissions(["clipboard-read", "clipboard-write"])
  await titleField(page).click()
  // Both line breaks turn into spaces, also the one at the end, which is why “a whole line ” is
  // expected with a space after it.
  await page.evaluate(() => navigator.clipboard.writeText("a whole\nline\n"))
  await page.keyboard.press("Control+a")
  await page.keyboard.press("Control+v")
  expect(await titleField(page).inputValue()).toBe("a whole line ")
  // A single undo must bring back the old title, so the paste and the replaced line breaks have to
  // be one step.
  await page.keyboard.press("Control+z")
  expect(await titleField(page).inputValue()).toBe("Gardening")
})

test("Enter leads out of a title whose last word a phone's keyboard still composes", async () => {
  const userAgent = "Mozilla/5.0 (Linux; Android 14) Chrome/130.0 Mobile Safari/537.36"
  // The user agent is a setting of the device, so this test can't use the shared one.
  const { device, ids } = await openWithNotes(app, "Phone", notes, { userAgent })
  const page = await openNote(device, ids.Gardening)
  await titleField(page).click()
  await page.keyboard.press("End")
  const devtools = await device.newCDPSession(page)
  const range = { selectionStart: 3, selectionEnd: 3 }
  // Leaves “tip” at the end of the title as a word that is still being composed, with the caret
  // after its third letter. Enter arrives in this state. The word must stay in the title, giving
  // “Gardeningtip”, and the caret must go to the start of the first line, so that “Good ” lands
  // before “Soil and seeds”.
  await devtools.send("Input.imeSetComposition", { text: "tip", ...range })
  await page.keyboard.press("Enter")
  await page.keyboard.type("Good ")
  await page.locator(outline).getByText("Good Soil and seeds").waitFor()
  expect(await titleField(page).inputValue()).toBe("Gardeningtip")
})

test("a title is kept when the page goes away under the caret", async () => {
  const { page, ids } = await showNotes(notes, "Reading list")
  await titleField(page).waitFor()
  await goTo(page, `/o/${ids.Gardening}`)
  // The value of a text field isn't part of the page's text, so it is read from the element again
  // and again until it matches.
  const isShown = (title: string) =>
    page.waitForFunction(
      text => document.querySelector<HTMLTextAreaElement>("main textarea")?.value === text,
      title,
    )
  await isShown("Gardening")
  await titleField(page).click()
  await page.keyboard.type(" at night")
  // No Enter comes before leaving, so the title has to be saved by the change of page itself.
  // Going forward again shows whether it was.
  await page.goBack()
  await isShown("Reading list")
  await page.goForward()
  await isShown("Gardening at night")

  await titleField(page).click()
  await page.keyboard.type(" and ")
  // The user looks at another window and comes back.
  await page.evaluate(() => {
    Object.defineProperty(document, "visibilityState", { value: "hidden", configurable: true })
    document.dispatchEvent(new Event("visibilitychange"))
  })
  // The tab's title shows that the unfinished name was taken over when the window was hidden. The
  // field must keep its trailing space all the same, since “day” is typed directly after it and
  // “and day” is expected.
  await page.waitForFunction(() => document.title.includes("at night and"))
  await page.keyboard.type("day")
  await page.reload()
  await waitUntilSaved(page)
  await isShown("Gardening at night and day")
})

test("a path and a day read as such until they are edited, without moving", async () => {
  const { page, ids } = await showNotes([
    { title: "Trips/Japan/Packing" },
    { title: "Trips" },
    { title: "2026-02-01/Menu" },
  ])
  const heading = page.getByRole("heading", { name: "Trips/Japan/Packing" })
  // Only the parts before the last one are links, so Packing isn't among them.
  const links = heading.getByRole("link")
  await links.first().waitFor()
  expect(await links.allTextContents()).toEqual(["Trips", "Japan"])
  const place = (await heading.boundingBox())!
  // Its line belongs to the title as a whole.
  await heading.click({ position: { x: place.width - 9, y: place.height - 9 } })
  expect(await heading.boundingBox()).toEqual(place)
  await page.keyboard.type(" list")
  await page.keyboard.press("Enter")
  await page.getByRole("heading", { name: "Trips/Japan/Packing list" }).waitFor()

  await links.getByText("Japan").click()
  await page.getByText("This path has no note of its own yet.").waitFor()
  await page.getByRole("button", { name: "Start writing" }).click()
  await page.getByRole("heading", { name: "Trips/Japan", exact: true }).waitFor()
  // One step back leads from the new note to Packing list, so beginning a note must not add a page
  // to the history.
  await page.goBack()
  await page.getByRole("heading", { name: "Trips/Japan/Packing list" }).waitFor()

  // A note that is begun on the page of a date's path is the journal's note of that day.
  await goTo(page, `/o/${ids["2026-02-01/Menu"]}`)
  await page.getByRole("heading").getByRole("link", { name: "2026-02-01" }).click()
  await page.getByRole("button", { name: "Start writing" }).click()
  await page.locator('.calendar-day[aria-current][aria-label="2026-02-01"]').waitFor()
})

test("a part is begun with a press, and its drawer stays closed once closed", async () => {
  const { page } = await showNotes(notes)
  const errors = collectErrors(page)
  // The second press must not hit what has moved below the pointer.
  await page.getByRole("button", { name: "Start writing agency" }).dblclick({ delay: 60 })
  // The part has headings, and the caret is in the first line below them.
  await page.locator('[data-part="agency"] [contenteditable]:focus').waitFor()
  // “Water the seeds” is typed in four pieces, with zooming between them: “Water the”, “ see”, “d”
  // and “s”. If the caret were lost or moved once, the complete text would not be found below.
  await page.keyboard.type("Water the")
  // The caret stays in the line when zooming in and out.
  await page.keyboard.press("Control+Alt+.")
  await page.locator("[data-zoom-bar]").waitFor()
  await page.keyboard.type(" see")
  await page.keyboard.press("Control+Alt+,")
  await page.locator("[data-zoom-bar] button").nth(1).waitFor({ state: "detached" })
  await page.keyboard.type("d")
  await page.keyboard.press("Control+Alt+,")
  await page.locator('[data-part="agency"] [contenteditable]:focus').waitFor()
  await page.keyboard.type("s")
  // A press at the same place could still belong to the double click.
  await page.getByRole("button", { name: "Collapse agency" }).click({ position: { x: 20, y: 15 } })
  await page.getByRole("button", { name: "Expand agency" }).getByText("Water the seeds").waitFor()
  await waitUntilSaved(page)
  await page.reload()
  // The part has content and was closed before the reload, so it must still offer to be expanded.
  await page.getByRole("button", { name: "Expand agency" }).click()
  await page.locator('[data-part="agency"]').getByText("Water the seeds").waitFor()

  // An additional empty line doesn't count as content.
  await page.getByRole("button", { name: "Start writing reference" }).click()
  await page.locator('[data-part="reference"] [contenteditable]:focus').waitFor()
  await page.keyboard.press("Enter")
  // After a while every press folds or unfolds, however fast.
  await page.getByRole("button", { name: "Collapse reference" }).click()
  // An event with a detail of 2 is what a browser sends for the second press of a double click.
  // Long after the first opening it has to count like any other press.
  await page.getByRole("button", { name: "Expand reference" }).dispatchEvent("click", { detail: 2 })
  await page.getByRole("button", { name: "Collapse reference" }).waitFor()
  await waitUntilSaved(page)
  await page.reload()

  // Enter has moved the line out from under its heading, and the user goes on there.
  const lines = page.locator('[data-part="reference"] [data-block-text]')
  // Start writing is offered again although the part was opened before, since it holds nothing but
  // its headings and empty lines.
  await page.getByRole("button", { name: "Start writing reference" }).click()
  await page.locator('[data-part="reference"] [contenteditable]:focus').waitFor()
  await page.keyboard.type("of seeds")
  await lines.getByText("of seeds", { exact: true }).waitFor()
  // Empties the line again, so that the changed heading below is the only content of the part.
  await page.keyboard.press("Control+a")
  await page.keyboard.press("Backspace")

  // Text in a heading counts as content as well.
  await lines.getByText("inbox").click()
  await page.keyboard.press("End")
  await page.keyboard.type(" of seeds")
  await waitUntilSaved(page)
  await page.reload()
  // Nothing is pressed after the reload, so the part has to be open by itself because of the words
  // in its heading.
  await lines.getByText("inbox of seeds").waitFor()
  expect(errors).toEqual([])
})
