/** A press on a control leaves the caret where it is. */
import type { Page } from "playwright-core"
import { afterAll, beforeAll, expect, test } from "vitest"
import { openApp, outline, showPlace, type TestApp, titleField, writeLine } from "./browser.ts"
import { drawPicture, recordVideo, silence, type TestFile, textFile } from "./mediaFiles.ts"
import { shareDevice } from "./seedNotes.ts"

let app: TestApp

beforeAll(async () => {
  app = await openApp()
})
afterAll(() => app.close())

/**
 * Gets a function instead of the app, because the app is only assigned in beforeAll, after this
 * line has run.
 */
const showNotes = shareDevice(() => app)

const addFiles = async (page: Page, command: string, files: readonly TestFile[]) => {
  // The wait starts before the click that opens the chooser, and isn't awaited here. Started
  // later, it could miss the event.
  const chooser = page.waitForEvent("filechooser")
  await page
    .locator("[data-outline-tail]")
    .first()
    .click({ position: { x: 100, y: 10 } })
  await page.keyboard.type(`/${command}`)
  // The exact match keeps a short command such as "File" from also hitting options that merely
  // contain the word.
  await page.locator("[data-suggest] [role=option]").getByText(command, { exact: true }).click()
  await (await chooser).setFiles([...files])
}

/** The second step closes what the first one has opened. */
const presses: Readonly<Record<string, (page: Page) => Promise<unknown>>> = {
  "a picture, which is closed again": async page => {
    // Both waits matter: Escape needs an open dialog, and the caller types on at once, which must
    // not happen while the dialog is still there.
    await page.getByRole("button", { name: "Enlarge the picture" }).first().click()
    await page.getByRole("dialog").waitFor()
    await page.keyboard.press("Escape")
    await page.getByRole("dialog").waitFor({ state: "detached" })
  },
  "the free space of a file": page =>
    page
      .locator("[data-file-block]")
      .first()
      .click({ position: { x: 300, y: 10 } }),
  "the button that plays a recording": page =>
    page.locator("audio").click({ position: { x: 20, y: 20 } }),
  "a video": page => page.locator("video").click({ position: { x: 50, y: 50 } }),
  "the favourites": page =>
    page
      .getByRole("button", { name: /favorite/i })
      .first()
      .click(),
}

test("whoever presses a control while writing goes on in the line, or in the title", async () => {
  const { page } = await showNotes([{ title: "Album", lines: ["Holidays"] }])
  await addFiles(page, "Image", [await drawPicture(page, 300, 100)])
  await addFiles(page, "File", [
    textFile("list.txt", "text/plain", "eggs"),
    silence(),
    await recordVideo(page, 160, 90),
  ])
  await page.locator("video").waitFor()
  const line = page.locator(`${outline} [data-block-text]`).first()
  const title = titleField(page)
  // Each place has its own way of reading, since the title is an input with a value and the line
  // is an element with text.
  const places = {
    line: [line, () => line.innerText()],
    title: [title, () => title.inputValue()],
  } as const
  // Runs each press twice, once from the line and once from the title. The texts aren't reset, so
  // the line grows from "Holidays so sad lakes" to "Holidays so sad lakes so sad lakes" and on.
  // The pattern therefore looks only at the end, where a lost or moved caret would leave " so"
  // without its continuation.
  for (const [name, press] of Object.entries(presses)) {
    for (const [place, [field, read]] of Object.entries(places)) {
      await field.click()
      await page.keyboard.press("End")
      await page.keyboard.type(" so")
      await press(page)
      await page.keyboard.type(" sad lakes", { delay: 30 })
      expect(await read(), `${name}, from the ${place}`).toMatch(/ so sad lakes$/)
    }
  }
})

test("links can be dragged out of the page, and the caret stays meanwhile", async () => {
  const { page } = await showNotes([{ title: "Garden" }])
  await page.locator(outline).getByText("A line").click()
  await page.keyboard.press("End")
  // Not awaited yet: the promise resolves only when the mouse below starts the drag, so waiting
  // here would never end. The types are read inside the handler because the data of a drag can't
  // be read after its event.
  const dragged = page.evaluate(
    () =>
      new Promise(resolve => {
        addEventListener("dragstart", event => resolve(event.dataTransfer?.types), { once: true })
      }),
  )
  await page.getByRole("link", { name: "Tasks" }).first().hover()
  await page.mouse.down()
  await page.mouse.move(600, 500, { steps: 5 })
  // A browser adds this type when a link is dragged, so it shows that the link itself is on its
  // way and not a selection of text.
  expect(await dragged).toContain("text/uri-list")
  await page.mouse.up()
  // Nothing is clicked after the drop, so the words reach the line only if the caret has stayed
  // there.
  await page.keyboard.type(" goes on")
  await page.locator(outline).getByText("A line goes on").waitFor()
})

test("only selecting rows takes the caret away, so that Delete means the rows", async () => {
  const { page } = await showNotes([{ title: "Read" }, { title: "Drop" }])
  await showPlace(page, "/notes")
  const rows = page.locator("main [data-row]")
  // With Shift, the note opens in the right panel while the list stays, which gives the test a
  // line and rows side by side.
  await rows.getByText("Read").click({ modifiers: ["Shift"] })
  const line = page.locator("[data-right-panel] [data-block-text]").first()
  // Puts the caret into the line first, so that Delete has two possible targets when the other
  // note's row is picked.
  await line.click()
  const row = rows.filter({ hasText: "Drop" })
  await row.hover()
  await row.locator("[data-pick]").click()
  await page.keyboard.press("Delete")
  await row.waitFor({ state: "detached" })
  // The row is gone by now; the unchanged text shows that the same key press didn't also edit the
  // line.
  expect(await line.innerText()).toBe("A line")
})

test("reading a tab of a line puts no caret there, but whoever writes in one goes on in the next", async () => {
  const { page } = await showNotes([{ title: "Week", lines: ["Start"] }])
  await writeLine(page, "/tabs")
  await page.locator("[data-suggest] [role=option]").first().waitFor()
  // Enter takes the first suggestion, hence the wait for the list. Pressed earlier, it could act
  // on the line instead.
  await page.keyboard.press("Enter")
  const inTab = page.locator("[data-tab-content] [data-block-text]")
  await page.keyboard.type("one")
  await page.getByRole("tab", { name: "Tab 2" }).click()
  await page.keyboard.type("two")
  // Reading through this locator fails if it matches several elements, so it also requires that
  // only the open tab has its line in the page.
  expect(await inTab.innerText()).toBe("two")
  // From here the caret is outside the tabs. Opening Tab 1 must leave it there, so " here" goes to
  // "Start" and the tab still reads "one".
  await page.locator(outline).getByText("Start").click()
  await page.keyboard.press("End")
  await page.getByRole("tab", { name: "Tab 1" }).click()
  await page.keyboard.type(" here")
  await page.locator(outline).getByText("Start here").waitFor()
  expect(await inTab.innerText()).toBe("one")
})
