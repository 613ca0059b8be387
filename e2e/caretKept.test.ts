/** The caret comes back to its letters, also if another device has changed the text around them meanwhile. */
import { afterAll, beforeAll, expect, test } from "vitest"
import { newTableCells } from "#model/kinds/table.ts"
import { openApp, outline, type TestApp } from "./browser.ts"
import { shareDevice } from "./seedNotes.ts"

let app: TestApp

beforeAll(async () => {
  app = await openApp()
})
afterAll(() => app.close())

/**
 * Takes a function instead of the app itself, because this line runs while the module loads and
 * `app` is only set later, in beforeAll.
 */
const showNotes = shareDevice(() => app)

const textOf = (text: string) => [{ type: "text", text }]

const cells = [["Monday", "Soup"].map(textOf), ["Tuesday", "Rice"].map(textOf)]

test.each([
  ["a dialog", "Control+k"],
  ["the search bar", "Control+f"],
  ["the structure of the note", "Control+m"],
])("after %s one writes on at the same letters", async (_, key) => {
  const lines = ["Dinner with Ada", "Table", "Buy bread", "Buy apples"]
  const { page, ids } = await showNotes([{ title: "Week", lines }])
  // `change` counts lines from 0 in the order of this list: 0 is the dinner, 1 the table, 3 the
  // apples. A deleted line only gets a `deleted_at` and still comes back from the query, so the
  // numbers stay valid.
  const store = app.server.store!
  /** Changes a line like another device of the same person. */
  const change = (line: number, columns: Record<string, unknown>): void => {
    const rows = store.db
      .prepare("SELECT * FROM blocks WHERE object_id = ? ORDER BY sort_key")
      .all(ids.Week) as {
      id: string
      space_id: string
    }[]
    const version = store.nextVersion(rows[line]!.space_id)
    const updated_at = new Date().toISOString()
    // The order of the spreads matters: the old row first, then the changed columns, and last the
    // new version and time, so that no old version is written again.
    store.writeRow("blocks", { ...rows[line]!, ...columns, version, updated_at })
  }
  const changeTable = (rows: unknown) =>
    change(1, { kind: "table", content: "[]", props: JSON.stringify({ cells: rows }) })
  changeTable(cells)
  const text = page.locator(outline)
  await text.locator("table").waitFor()

  await text.getByText("Dinner with Ada").click()
  await page.keyboard.press("Home")
  // Six steps from the start of the line put the caret right behind “Dinner”.
  for (let at = 0; at < "Dinner".length; at++) await page.keyboard.press("ArrowRight")
  await page.keyboard.press(key)
  await page.locator("input:focus, section:focus").waitFor()
  // Puts 13 letters before the caret, so that its place goes from 6 to 19. A caret that only
  // remembered the number 6 would write into “Late dinner” instead. The change has to wait until
  // the focus has left the text, which the line above makes sure of.
  change(0, { content: JSON.stringify(textOf("Late dinner: Dinner with Ada")) })
  await text.getByText("Late dinner: Dinner with Ada").waitFor()
  await page.keyboard.press("Escape")
  await page.waitForTimeout(300)
  await page.keyboard.type(" at six")
  await text.getByText("Late dinner: Dinner at six with Ada").waitFor()

  // Below a dialog the text keeps its caret, and its line stays in sight as it is.
  if (key === "Control+k") return

  await text.getByText("Rice").click()
  await page.keyboard.press("End")
  await page.keyboard.press(key)
  await page.locator("input:focus, section:focus").waitFor()
  // A row on top moves “Rice” from the second row to the third, so the caret has to follow its
  // cell and not the number of the row. The third row exists only once the change has arrived,
  // which is why the next line waits for it.
  changeTable([newTableCells[0], ...cells])
  await text.locator("tr").nth(2).waitFor()
  await page.keyboard.press("Escape")
  await page.waitForTimeout(300)
  await page.keyboard.type(" and peas")
  await text.getByText("Rice and peas").waitFor()

  await text.getByText("Buy apples").click()
  await page.keyboard.press(key)
  await page.locator("input:focus, section:focus").waitFor()
  // Here the line of the caret itself goes away. What is typed afterwards has to land at the end
  // of the line above, “Buy bread”.
  change(3, { deleted_at: new Date().toISOString() })
  await text.getByText("Buy apples").waitFor({ state: "detached" })
  await page.keyboard.press("Escape")
  await page.waitForTimeout(300)
  await page.keyboard.type(" and butter")
  await text.getByText("Buy bread and butter").waitFor()
})

test("an open dialog keeps the keys when its control goes away, and gives them back when it closes", async () => {
  const { page } = await showNotes([{ title: "Emma", lines: ["Chapter"] }])
  const text = page.locator(outline)
  const field = page.getByRole("dialog").locator("input:focus")
  await text.getByText("Chapter").click()
  await page.keyboard.press("Control+k")
  await field.waitFor()
  const isInDialog = await page.getByRole("dialog").evaluate(async dialog => {
    // Removing the focused button makes the browser drop the focus to the body, outside the
    // dialog. The dialog gets one frame to take it back before the check.
    const button = dialog.appendChild(document.createElement("button"))
    button.focus()
    button.remove()
    await new Promise(requestAnimationFrame)
    return dialog.contains(document.activeElement)
  })
  expect(isInDialog).toBe(true)
  // As names do that one ends with Enter.
  await field.evaluate(element => element.blur())
  await page.keyboard.press("Escape")
  await page.keyboard.type(" one")
  await text.getByText("Chapter one").waitFor()
})
