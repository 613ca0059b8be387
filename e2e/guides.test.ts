/*
 * Drives a browser through the guides: a note with first steps that tick themselves, the news, and
 * a guide that opens on its own. One app serves the tests, and each opens a device under its own
 * name through the same helper, which hands the page over once the first sync has ended. The last
 * test writes a guide into the shared store and leaves it there, so a test added after it would
 * run with that guide present.
 */
import type { Page } from "playwright-core"
import { afterAll, beforeAll, expect, test } from "vitest"
import { openApp, openPage, outline, type TestApp, waitUntilSaved, writeLine } from "./browser.ts"

let app: TestApp

beforeAll(async () => {
  app = await openApp()
})
// When openApp fails, app is still undefined here, and a plain call would add a second error to
// the first.
afterAll(() => app?.close())

const open = async (name: string): Promise<Page> => {
  const page = await openPage(await app.openDevice(name))
  await waitUntilSaved(page)
  await page.locator("[data-whats-new]").waitFor()
  await page.locator("[data-first-sync]").waitFor({ state: "detached" })
  return page
}

const modal = "[data-guide-modal]"

test("newcomers find a note whose steps tick themselves, and then what is new", async () => {
  const page = await open("newcomer")
  // This count doesn't wait, so it relies on the first sync being over.
  expect(await page.locator(modal).count()).toBe(0)
  await page.getByRole("button", { name: "First steps, not seen yet" }).click()
  await page.getByRole("heading", { name: "Welcome, newcomer" }).waitFor()
  await page.keyboard.press("Enter")
  const step = (id: string) => page.locator(`${outline} [data-guide-step="${id}"]`)
  await step("write").waitFor()
  expect(await step("write").isChecked()).toBe(false)
  // Counted from zero, so this is the third line of the note.
  await page.locator(`${outline} [data-block-text]`).nth(2).click()
  await page.keyboard.type("My first line")
  // Typing alone has to tick the step, as the test never clicks its box.
  await page.locator(`${outline} [data-guide-step="write"][data-done]`).waitFor()
  expect(await step("indent").isChecked()).toBe(false)

  await page.locator("[data-whats-new]").click()
  await page.keyboard.press("Escape")
  await page.locator('[data-whats-new="related-notes"]').click()
  await page.getByRole("button", { name: "Show me" }).click()
  const ring = page.locator('[data-guide-highlight="ai-related"]')
  await ring.waitFor()
  await page.getByRole("switch", { name: "Related notes" }).click()
  await ring.waitFor({ state: "detached" })
})

test("a note that is long in coming takes nobody away from writing", async () => {
  const page = await open("writer")
  let goOn = () => {}
  // The executor runs at once, so goOn already releases the requests when the route is set up.
  // Later requests pass without a wait, since the promise stays resolved.
  const isSlow = new Promise<void>(resolve => {
    goOn = resolve
  })
  await page.route("**/api/guides/**", async route => {
    await isSlow
    await route.continue()
  })
  await page.locator("[data-whats-new]").click()
  await page.locator("[data-guide-cta]").click()
  await writeLine(page, "My own")
  goOn()
  await page.getByText("Your guide is ready").waitFor()
  // No click comes before this, so the words join the line only if the caret has stayed in it.
  await page.keyboard.type(" words")
  await page.locator(outline).getByText("My own words").waitFor()
  await page.getByRole("button", { name: "Open", exact: true }).click()
  await page.locator(`${outline} [data-guide-step]`).first().waitFor()
})

test("a guide that comes by itself waits for whoever is writing, and until nothing else is open", async () => {
  const page = await open("busy")
  await writeLine(page, "In the middle")
  app.server.store!.writeRow("guides", {
    id: "tour",
    name: "Tour",
    entry: JSON.stringify({ trigger: "auto", modal: { title: "Look", cta: "Go" } }),
    landing: JSON.stringify({ kind: "route", path: "/notes" }),
    starts_at: "2020-01-01T00:00:00Z",
  })
  // The sentence comes out whole only if no dialog takes the keys during the pauses.
  for (const text of [" of", " a", " sentence"]) {
    await page.waitForTimeout(1000)
    await page.keyboard.type(text)
  }
  await page.locator(outline).getByText("In the middle of a sentence").waitFor()
  await page.getByRole("button", { name: "Account menu of busy" }).click()
  await page.getByRole("menuitem", { name: "Settings" }).click()
  await page.locator("[data-settings]").waitFor()
  // Longer than the pause after which the user counts as not writing.
  await page.waitForTimeout(6000)
  expect(await page.locator(modal).count()).toBe(0)
  // With the settings closed, nothing holds the guide back any longer, and the click below waits
  // for it to appear.
  await page.keyboard.press("Escape")
  await page.locator(modal).getByRole("button", { name: "Go" }).click()
  await page.waitForURL(/#\/notes/)
})
