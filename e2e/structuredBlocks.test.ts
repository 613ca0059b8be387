/** Tables, tabs and embedded notes, edited and checked after a reload. */
import type { Page } from "playwright-core"
import { afterAll, beforeAll, expect, test } from "vitest"
import {
  collectErrors,
  goTo,
  openApp,
  outline,
  reloadReady,
  type TestApp,
  titleField,
  waitUntilSaved,
  writeLine,
} from "./browser.ts"
import { shareDevice } from "./seedNotes.ts"

/**
 * Assigned in `beforeAll` and shared by the tests below, so it may be read in a test or a
 * callback, but not while the file is still loading.
 */
let app: TestApp

beforeAll(async () => {
  app = await openApp()
})

// After a failed start `app` is still undefined; the `?.` keeps the clean-up from adding an error
// of its own.
afterAll(() => app?.close())

/**
 * This line runs before `beforeAll`, hence a function that looks `app` up later and not `app`
 * itself.
 */
const showNotes = shareDevice(() => app)

/** With the formats that spreadsheets and this application write to the clipboard. */
const paste = (page: Page, flavors: Readonly<Record<string, string>>) =>
  page.evaluate(texts => {
    // Built inside the page because a `DataTransfer` exists there and not in the test; what
    // crosses over is a plain record of type and text.
    const clipboardData = new DataTransfer()
    for (const [type, text] of Object.entries(texts)) clipboardData.setData(type, text)
    // A scripted paste makes the browser insert nothing by itself, so whatever appears was put
    // there by a handler of the page.
    const event = new ClipboardEvent("paste", { clipboardData, bubbles: true, cancelable: true })
    // Takes the first editor in document order without regard to focus, and throws if there is
    // none.
    document.querySelector(".ProseMirror")!.dispatchEvent(event)
  }, flavors)

const insert = async (page: Page, name: string) => {
  await page.keyboard.type(`/${name}`)
  // Enter must not arrive before the list offers the entry. The loose match ignores case and
  // accepts a longer label, so `table` also finds "Table".
  await page.locator("[data-suggest]").getByText(name, { exact: false }).first().waitFor()
  await page.keyboard.press("Enter")
}

test("a table, tabs and an embedded note are written in where they stand", async () => {
  const notes = [
    { title: "Garden", lines: ["Beans"] },
    { title: "Week", lines: ["Start"] },
  ]
  const { page, ids } = await showNotes(notes, "Week")
  const errors = collectErrors(page)
  await writeLine(page, "")

  await insert(page, "table")
  // No click leads into the table: the keys rely on the first cell having the focus, so its editor
  // has to be there first.
  await page.locator('[data-cell="0:0"] .ProseMirror').waitFor()
  await page.keyboard.type("Book")
  // A press between two buttons of the toolbar leaves the caret where it is.
  await page.locator(".table-tools-gap").first().click()
  await page.keyboard.press("Tab")
  await page.keyboard.type("Author")
  await page.keyboard.press("Tab")
  // The two Tabs have led past 0:0 and 0:1, so these two rows of two columns follow "Book" and
  // "Author". The exact list of six also shows that the closing line break makes no empty row.
  await paste(page, { "text/plain": "Emma\tAusten\nDracula\tStoker\n" })
  // A function, so that each poll reads the cells anew, and the same check serves again after the
  // reload.
  const cells = () => page.locator("[data-cell]").allInnerTexts()
  const written = ["Book", "Author", "Emma", "Austen", "Dracula", "Stoker"]
  await expect.poll(cells).toEqual(written)
  // `insert` types wherever the caret is, so the caret must leave the cells first. A `/tabs` typed
  // into one of them would show in the second comparison with `written`.
  await page.keyboard.press("Control+Enter")

  await insert(page, "tabs")
  // `allInnerTexts` would count hidden lines as well, so the lists of one item hold only if the
  // lines of the closed tab are not in the page at all.
  const inTab = page.locator("[data-tab-content] [data-block-text]")
  await page.keyboard.type("in the first")
  expect(await inTab.allInnerTexts()).toEqual(["in the first"])
  await page.getByRole("tab", { name: "Tab 2" }).click()
  await inTab.click()
  await page.keyboard.type("in the second")
  await page.getByRole("tab", { name: "Tab 2" }).dblclick()
  // The line break is sent as the Enter key and ends the naming; the wait after it looks for a tab
  // of the new name.
  await page.keyboard.type("Later\n")
  await page.getByRole("tab", { name: "Later" }).waitFor()

  await page.locator("[data-block-text]").first().click()
  await page.keyboard.press("End")
  // The embed refers to its note by id, and `expanded` shows the note's own lines, which can then
  // be edited in place.
  const link = { type: "wikiLink", attrs: { id: ids.Garden } }
  const embed = { kind: "embed", content: [link], props: { display: "expanded" } }
  await paste(page, {
    "application/x-plenk-os-blocks": JSON.stringify({ version: 1, blocks: [embed] }),
  })
  const embedded = page.locator("[data-embed-expanded] [data-block-text]")
  await embedded.getByText("Beans").click()
  await page.keyboard.press("End")
  await page.keyboard.type(" and peas")

  // A reload before saving is done could drop the last keys, and the checks below would fail for
  // that reason alone.
  await waitUntilSaved(page)
  await page.reload()
  await expect.poll(cells).toEqual(written)
  await expect.poll(() => embedded.allInnerTexts()).toEqual(["Beans and peas"])
  await page.getByRole("tab", { name: "Later" }).click()
  await expect.poll(() => inTab.allInnerTexts()).toEqual(["in the second"])
  expect(errors).toEqual([])
})

test("what one types while new tabs still load is in them", async () => {
  const { page } = await showNotes([{ title: "Week", lines: ["Start"] }])
  let letThrough = () => {}
  // A promise runs its callback at once, so `letThrough` is already the real resolver when the
  // first request comes to wait on `held`.
  const held = new Promise<void>(resolve => {
    letThrough = resolve
  })
  // Has to be set before the reload: a module that the page has already loaded would not be
  // requested again, and nothing would be held up.
  await page.route(/\/TabsBlock-/, async route => {
    await held
    await route.continue()
  })
  await reloadReady(page)
  await writeLine(page, "")
  await insert(page, "tabs")
  // Typed while the request is still held. Released any earlier, the tabs could be ready in time
  // and the test would show nothing.
  await page.keyboard.type("in the first")
  letThrough()
  const inTab = page.locator("[data-tab-content] [data-block-text]")
  await expect.poll(() => inTab.allInnerTexts()).toEqual(["in the first"])
})

test("whoever drags a tab to another place, or opens and closes its menu, goes on writing", async () => {
  const { page } = await showNotes([{ title: "Week", lines: ["Start"] }])
  await writeLine(page, "")
  await insert(page, "tabs")
  await page.keyboard.type("This")
  // Found by name and not by place: after the drag, `first` is still "Tab 1", although it then
  // stands second.
  const [first, second] = [1, 2].map(at => page.getByRole("tab", { name: `Tab ${at}` }))
  // Four pixels from the left edge of "Tab 1" means a drop before it, hence the order "Tab 2",
  // "Tab 1".
  await second!.dragTo(first!, { targetPosition: { x: 4, y: 10 } })
  await expect.poll(() => page.locator("[data-tab]").allInnerTexts()).toEqual(["Tab 2", "Tab 1"])
  // Nothing is clicked in the text after the drag, so these words arrive only if the caret is back
  // in the line with "This".
  await page.keyboard.type(" goes")
  // A click on the tab that is already open brings up its menu, and a second one closes it.
  // Waiting for it to be gone keeps " on" from being typed into the menu.
  await first!.click()
  await page.getByRole("menu").waitFor()
  await first!.click()
  await page.getByRole("menu").waitFor({ state: "detached" })
  await page.keyboard.type(" on")
  const inTab = page.locator("[data-tab-content] [data-block-text]")
  expect(await inTab.allInnerTexts()).toEqual(["This goes on"])
})

test("a tab has the name that somebody was still typing when they left the note", async () => {
  const { page, ids } = await showNotes([{ title: "Plan" }, { title: "Garden" }])
  await writeLine(page, "")
  await insert(page, "tabs")
  await page.getByRole("tab", { name: "Tab 2" }).dblclick()
  // No Enter follows, so the name is still being edited when the note is left.
  await page.keyboard.type("Later")
  await goTo(page, `/o/${ids.Garden}`)
  // Going back before the other note is on screen might never leave the first one, and the name
  // would not be put to the test.
  await expect.poll(() => titleField(page).inputValue()).toBe("Garden")
  await page.goBack()
  await page.getByRole("tab", { name: "Later" }).waitFor()
})

test("lines around and under tabs go into the open one, whatever is known of their folds", async () => {
  const { page, ids } = await showNotes([{ title: "Week", lines: ["Start"] }])
  await writeLine(page, "")
  // A tab is a block whose content is its name and whose children are its lines; `tab("One",
  // "first")` is the tab "One" with the single line "first".
  const tab = (name: string, line: string) => ({
    kind: "tab",
    content: [{ type: "text", text: name }],
    children: [{ content: [{ type: "text", text: line }] }],
  })
  const tabs = { kind: "tabs", content: [], children: [tab("One", "first"), tab("Two", "second")] }
  await paste(page, {
    "application/x-plenk-os-blocks": JSON.stringify({ version: 1, blocks: [tabs] }),
  })
  await page.getByRole("tab", { name: "Two" }).click()
  const inTab = page.locator("[data-tab-content] [data-block-text]")
  const shown = () => inTab.allInnerTexts()
  await expect.poll(shown).toEqual(["second"])

  await writeLine(page, "below")
  // From "below", Up has to reach "second", the line of the open tab, and pass over "first", which
  // is in the closed one.
  await page.keyboard.press("ArrowUp")
  await page.keyboard.press("End")
  await page.keyboard.type(" in")
  expect(await shown()).toEqual(["second in"])
  await page.keyboard.press("ArrowDown")
  await page.keyboard.press("Home")
  // At the start of "below", Backspace must not join it to the tab's line; the exact match further
  // down wants "below" still whole. The arrows then have to lead back into the open tab.
  await page.keyboard.press("Backspace")
  await page.keyboard.press("ArrowUp")
  await page.keyboard.press("ArrowUp")
  await page.keyboard.press("ArrowDown")
  await page.keyboard.press("Home")
  await page.keyboard.type("still ")
  expect(await shown()).toEqual(["still second in"])
  await page.locator(outline).getByText("below", { exact: true }).waitFor()

  const zoomed = await page.locator("[data-kind=tabs]").getAttribute("data-block-id")
  // Changing just the hash shows the tabs block by itself without loading the page again.
  await page.evaluate(hash => {
    location.hash = hash
  }, `/o/${ids.Week}/z/${zoomed}`)
  // "below" stands outside the tabs, so its disappearance tells that the view has changed. A click
  // before that could hit the tail of the whole note.
  await page.locator(outline).getByText("below").waitFor({ state: "detached" })
  await page
    .locator("[data-outline-tail]")
    .last()
    .click({ position: { x: 100, y: 10 } })
  await page.keyboard.type("dad had a map")
  await page.keyboard.press("Enter")
  await page.keyboard.type("and a tea")
  expect(await shown()).toEqual(["still second in", "dad had a map", "and a tea"])
  // Lines put directly under the block would be siblings of its tabs. Two unchanged names show
  // that they became lines of "Two" instead.
  expect(await page.locator("[data-tab]").allInnerTexts()).toEqual(["One", "Two"])
})

test("behind a mentioned name, Tab leads on to the next cell", async () => {
  const { page } = await showNotes([{ title: "Week" }, { title: "Ada Lovelace" }])
  await writeLine(page, "")
  await insert(page, "table")
  await page.locator('[data-cell="0:0"] .ProseMirror').waitFor()
  for (const name of ["@Ada Lovelace", "@nobody"]) {
    await page.keyboard.type(name)
    await page.keyboard.press("Tab")
  }
  await page.keyboard.type("Next")
  const cells = page.locator("[data-cell]")
  const texts = async () => (await cells.allInnerTexts()).slice(0, 3)
  await expect.poll(texts).toEqual(["Ada Lovelace", "@nobody", "Next"])
  expect(await cells.locator("[data-wiki-link]").count()).toBe(1)
})

test("text selected in a cell is indented with its table, and one goes on writing in the cell", async () => {
  const { page } = await showNotes([{ title: "Week", lines: ["Start"] }])
  await writeLine(page, "")
  await insert(page, "table")
  await page.locator('[data-cell="0:0"] .ProseMirror').waitFor()
  await page.keyboard.type("Book")
  await page.keyboard.press("Shift+Home")
  const toolbar = page.getByRole("toolbar", { name: "Text formatting" })
  await toolbar.getByRole("button", { name: "Indent", exact: true }).click()
  // The result is "dBook" and not "d": after indenting, the word is no longer selected and the
  // caret stands before it, so typing replaces nothing.
  await page.keyboard.type("d")
  expect(await page.locator('[data-cell="0:0"]').innerText()).toBe("dBook")
  await page.keyboard.press("Shift+Home")
  // `count` doesn't wait, and would also give 0 while there is no toolbar, so the toolbar has to
  // be there first.
  await toolbar.waitFor()
  expect(await toolbar.getByRole("button", { name: "Block style" }).count()).toBe(0)
})
