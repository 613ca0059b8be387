/*
 * Tests the cards that show a linked note when the pointer rests on its link. The notes form a
 * chain, Home to Garden to Roses, so that a card can open another card from a link inside it. The
 * test then writes in the first card and checks when it stays and when it closes.
 */
import type { Page } from "playwright-core"
import { afterAll, beforeAll, expect, test } from "vitest"
import {
  collectErrors,
  openApp,
  openPage,
  outline,
  type TestApp,
  waitUntilSaved,
} from "./browser.ts"
import { openWithNotes } from "./seedNotes.ts"

let app: TestApp
let page: Page
let errors: string[]

/**
 * Makes the note long enough for the mouse wheel to scroll it.
 */
const filler = Array.from({ length: 60 }, (_, index) => `Line ${index}`)

beforeAll(async () => {
  app = await openApp()
  const notes = [
    { title: "Home", lines: ["first", { to: "Garden" }, ...filler] },
    { title: "Garden", lines: ["Roses", { to: "Roses" }, "Tulips"] },
    { title: "Roses", lines: ["Red ones"] },
  ]
  const { device, ids } = await openWithNotes(app, "Ann", notes)
  page = await openPage(device, `/o/${ids.Home}`)
  errors = collectErrors(page)
  await waitUntilSaved(page)
  await page.locator(`${outline} [data-block-row]`).first().waitFor()
})
afterAll(() => app?.close())

/**
 * Depth 0 is the card opened from the page, depth 1 the one opened from within that card.
 */
const card = (depth: number) => page.locator(`[data-peek="${depth}"]`)

test("resting on a link shows the note, which can be written in and stays while it is", async () => {
  const link = page.locator(`${outline} [data-wiki-link]`).first()
  // Previews come once the page has time for them.
  const isShown = async () => {
    // Leaves the link first, so that each try enters it afresh.
    await page.mouse.move(1000, 650)
    await link.hover()
    await page.waitForTimeout(700)
    return card(0).isVisible()
  }
  await expect.poll(isShown).toBe(true)
  await card(0).getByText("Tulips").waitFor()
  await card(0).locator("[data-wiki-link]").hover()
  await card(1).getByText("Red ones").waitFor()
  await card(0).getByText("Tulips").hover()
  await card(1).waitFor({ state: "detached" })

  await card(0).getByText("Tulips").click()
  await page.keyboard.press("End")
  await page.keyboard.type(" in spring")
  // The pointer leaves the card and the page scrolls, yet the "!" must still land in the card's
  // line.
  await page.mouse.move(1000, 600)
  await page.mouse.wheel(0, 300)
  await page.waitForTimeout(500)
  await page.keyboard.type("!")
  await expect.poll(() => card(0).innerText()).toContain("Tulips in spring!")
  await page.mouse.click(900, 600)
  await card(0).waitFor({ state: "detached" })
  expect(errors).toEqual([])
})
