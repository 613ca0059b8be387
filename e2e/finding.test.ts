import { afterAll, beforeAll, expect, test } from "vitest"
import { collectErrors, goTo, openApp, outline, type TestApp } from "./browser.ts"
import { shareDevice } from "./seedNotes.ts"

let app: TestApp

beforeAll(async () => {
  app = await openApp()
})
afterAll(() => app.close())

const showNotes = shareDevice(() => app)

test("whoever scrolls through hundreds of hits still reads every note, and writes in each hit", async () => {
  const notes = Array.from({ length: 3000 }, (_, n) => ({
    title: `Log ${n}`,
    lines: [`Wind from the north on day ${n}`, `Only in the note ${n}`],
  }))
  const { page, ids } = await showNotes([{ title: "Start" }, ...notes])
  const errors = collectErrors(page)
  await goTo(page, "/search?q=wind")
  const cards = page.locator("[data-search-page-note]")
  await cards.first().waitFor()
  const seen = 690
  while ((await cards.count()) < seen) {
    const count = await cards.count()
    await cards.last().scrollIntoViewIfNeeded()
    await expect.poll(() => cards.count()).toBeGreaterThan(count)
  }
  await cards.last().locator("[data-search-hit] [data-block-text]").waitFor()
  const titles = await cards.evaluateAll(each =>
    each.map(card => card.getAttribute("data-search-page-note")!),
  )

  const hit = cards.nth(seen - 2).locator("[data-search-hit] [data-block-text]")
  await hit.click()
  await page.keyboard.press("End")
  await page.keyboard.type(", calm")
  await expect.poll(() => hit.innerText()).toMatch(/^Wind from the north on day \d+, calm$/)

  for (const title of [titles[seen - 1]!, titles[300]!, "Log 2999", "Log 0"]) {
    await goTo(page, `/o/${ids[title]}`)
    const text = `Only in the note ${title.slice(4)}`
    await page.locator(outline).getByText(text, { exact: true }).waitFor({ timeout: 5000 })
  }
  expect(await page.getByText("hasn’t reached this device").count()).toBe(0)
  expect(errors).toEqual([])
})
