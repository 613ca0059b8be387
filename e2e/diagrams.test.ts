/**
 * Drawings in notes: making them, keeping them after a reload, and showing them in the note and on
 * another device.
 */
import type { Page } from "playwright-core"
import { afterAll, beforeAll, expect, test } from "vitest"
import { collectErrors, openApp, openNote, type TestApp, waitUntilSaved } from "./browser.ts"
import { openWithNotes } from "./seedNotes.ts"

let app: TestApp

beforeAll(async () => {
  app = await openApp()
})

// The question mark covers a beforeAll that failed: app was never set then, and a second error
// here would only hide the first.
afterAll(() => app?.close())

const editor = "[data-diagram-editor]"

/**
 * Drags out a box of 160 by 90 with x and y as the corner where the drag begins, in pixels of the
 * window. The four steps send moves in between, so the drag isn't one single jump.
 */
const drawBox = async (page: Page, x: number, y: number) => {
  await page.keyboard.press("r")
  await page.mouse.move(x, y)
  await page.mouse.down()
  await page.mouse.move(x + 160, y + 90, { steps: 4 })
  await page.mouse.up()
}

test("a drawing outlives a reload and arrives on another device", async () => {
  const { device, ids } = await openWithNotes(app, "Ada", [{ title: "Plan" }])
  const page = await openNote(device, ids.Plan)
  page.setDefaultTimeout(60_000)
  // Collects from here on, before the first action in the note, so the check at the very end
  // covers the reload and both ways of closing the drawing too.
  const errors = collectErrors(page)
  await page.getByText("A line").waitFor()
  await page
    .locator("[data-outline-tail]")
    .first()
    .click({ position: { x: 100, y: 10 } })
  await page.keyboard.type("/Diagram")
  await page.locator("[data-suggest] [role=option]").getByText("Diagram", { exact: true }).click()

  await page.locator(`${editor} canvas`).first().waitFor()
  await drawBox(page, 400, 300)
  await page.keyboard.press("Escape")
  await page.keyboard.press("t")
  await page.mouse.click(700, 400)
  // This one only takes back a word of an input method, and the text goes on.
  const takeBack = { key: "Escape", isComposing: true }
  await page.locator(`${editor} textarea`).dispatchEvent("keydown", takeBack)
  await page.keyboard.type("Ship it")
  await page.keyboard.press("Escape")
  // The editor is still open at this point, so the reload interrupts a drawing that wasn't
  // finished. What comes back afterwards has to be a draft.
  await page.waitForTimeout(3000)
  await waitUntilSaved(page)
  await page.reload()

  // The block counts as empty, as the drawing was never closed. Pressing it resumes the draft, and
  // only Control+Enter below turns that into a picture in the note.
  await page.locator("[data-diagram-empty]").click()
  await page.locator('[data-diagram-draft="resumed"]').waitFor()
  await page.keyboard.press("Control+Enter")
  const preview = page.locator("[data-diagram-frame] img")
  await preview.waitFor()
  await page.locator(editor).waitFor({ state: "detached" })
  await waitUntilSaved(page)
  // Reads the props of the first diagram block in any tree of the app's store, and gives undefined
  // while there is none. It is a function because the test needs them at three moments.
  const props = () =>
    page.evaluate(() => {
      const { __outline } = globalThis as unknown as {
        __outline: {
          getState(): {
            trees: Map<
              string,
              { blocks: Map<string, { kind?: string; props?: Record<string, unknown> }> }
            >
          }
        }
      }
      return [...__outline.getState().trees.values()]
        .flatMap(({ blocks }) => [...blocks.values()])
        .find(({ kind }) => kind === "diagram")?.props
    })
  const saved = await props()
  expect(saved).toMatchObject({ text: "Ship it" })

  // Only viewing the drawing must not change it, and one writes on where one was.
  await page.getByText("A line").click()
  await page.keyboard.press("End")
  await preview.click()
  await page.locator(`${editor} canvas`).first().waitFor()
  await page.waitForTimeout(500)
  await page.locator("[data-diagram-done]").click()
  await page.locator(editor).waitFor({ state: "detached" })
  expect(await props()).toEqual(saved)
  await page.keyboard.type(" goes on")
  await page.getByText("A line goes on").waitFor()

  // Going back leaves it as Done does.
  await page.evaluate(() => {
    // Both changes add to the history, which then ends with note, trash, note. That gives goBack a
    // page of the app to lead to, and goForward the way back to the note.
    const note = location.hash
    location.hash = "#/trash"
    location.hash = note
  })
  await preview.click()
  await page.locator(`${editor} canvas`).first().waitFor()
  await page.waitForTimeout(500)
  // A real change is needed here: without one the props would equal the saved ones, whether or not
  // going back keeps the drawing.
  await drawBox(page, 400, 500)
  await page.goBack()
  await page.locator(editor).waitFor({ state: "detached" })
  expect(await props()).not.toEqual(saved)
  await page.goForward()
  await preview.waitFor()

  // Resolves at once if no upload is marked. The other device is opened only afterwards, since it
  // can't show a picture that hasn't left this one.
  await page.locator("[data-asset-upload]").first().waitFor({ state: "detached" })
  const there = await openNote(await app.openDevice("Ada"), ids.Plan)
  await there.locator("[data-diagram-frame] img").waitFor()
  expect(errors).toEqual([])
}, 240_000)
