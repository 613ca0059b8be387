/*
 * Checks that shortcuts follow the characters on the user's own keyboard, and that selecting with
 * the arrow keys works in Hebrew. For the shortcuts, key events go to the browser through the
 * DevTools protocol, since a layout needs its own pairing of character and physical key. The
 * Hebrew test uses ordinary key presses and compares the selected text, in a line of a note and in
 * the title.
 */
import type { CDPSession } from "playwright-core"
import { afterAll, beforeAll, expect, test } from "vitest"
import { type KeyboardLayout, keyTyping } from "../harness/keyboardLayouts.ts"
import { openApp, outline, type TestApp, titleField } from "./browser.ts"
import { shareDevice } from "./seedNotes.ts"

let app: TestApp

beforeAll(async () => {
  app = await openApp()
})
afterAll(() => app.close())

const showNotes = shareDevice(() => app)

/**
 * The protocol packs the modifier keys into one number, so Control and Shift together are 10.
 */
const shiftBit = 8
const controlBit = 2

/** Presses the key that types the character on this keyboard. */
const press = async (
  devtools: CDPSession,
  layout: KeyboardLayout,
  character: string,
  { ctrl = false } = {},
) => {
  // The character must exist on the layout, since nothing stands in for one that is missing.
  // Whether Shift is needed also comes from the layout, as "/" takes it on a German keyboard but
  // not on an American one.
  const { key, code, shift } = keyTyping(layout, character)!
  const event = { key, code, modifiers: (shift ? shiftBit : 0) + (ctrl ? controlBit : 0) }
  await devtools.send("Input.dispatchKeyEvent", {
    type: "keyDown",
    ...event,
    ...(!ctrl && { text: key }),
  })
  await devtools.send("Input.dispatchKeyEvent", { type: "keyUp", ...event })
}

test("undo, search and help are where they stand on the keys", async () => {
  const { device, page } = await showNotes([{ title: "Keys", lines: ["one"] }])
  const devtools = await device.newCDPSession(page)
  const line = page.locator(`${outline} [data-block-text]`).first()
  // Each character is on a different physical key: the German z where Americans have y, the French
  // z on their w, and the Russian я on their z.
  for (const [layout, undo] of [
    ["German", "z"],
    ["French", "z"],
    ["Russian", "я"],
  ] as const) {
    await line.click()
    await page.keyboard.press("End")
    await page.keyboard.type(` ${layout}`)
    expect(await line.innerText()).toBe(`one ${layout}`)
    // One undo has to take back the whole word with its space, from "one German" to "one".
    await press(devtools, layout, undo, { ctrl: true })
    await expect.poll(() => line.innerText()).toBe("one")
    // The caret must be out of the text before "/" and "?" are pressed, or they would be written
    // into the line.
    await page.keyboard.press("Escape")
    await page.keyboard.press("Escape")
    await press(devtools, layout, "/")
    const search = page.getByRole("dialog")
    await search.waitFor()
    await page.keyboard.press("Escape")
    await search.waitFor({ state: "detached" })
    await press(devtools, layout, "?")
    await page.locator("[data-shortcuts]").waitFor()
    await page.goBack()
    await line.waitFor()
  }
})

test("in Hebrew the left arrow selects to the left, letters and words", async () => {
  const lines = ["שלום עולם", "one two"]
  const { page } = await showNotes([{ title: "שלום עולם", lines }])
  const selected = () =>
    page.evaluate(() => {
      // The selection inside a textarea isn't part of the document's, so it is cut out of the
      // field's value.
      const { activeElement: field } = document
      return field instanceof HTMLTextAreaElement
        ? field.value.slice(field.selectionStart, field.selectionEnd)
        : String(getSelection())
    })
  const hebrew = page.locator(`${outline} [data-block-text]`).first()
  for (const place of [hebrew, titleField(page)]) {
    await place.click()
    for (const [keys, text] of [
      ["Shift+ArrowLeft", "ש"],
      ["Control+Shift+ArrowLeft", "שלום"],
    ] as const) {
      // Hebrew begins at the right, so Home leads there and the left arrow moves forward through
      // the text, from the first letter on.
      await page.keyboard.press("Home")
      await page.keyboard.press(keys)
      // Trimmed, as a selected word may include the space behind it.
      expect((await selected()).trim()).toBe(text)
    }
  }
})
