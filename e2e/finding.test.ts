/*
 * Checks that what a search finds leads to the right place: from the search page, from the dialog
 * that Control+k opens, from a list of cards and from the find bar of a note. The tests share the
 * app that `beforeAll` starts, and each gets a page with its own seeded notes from `showNotes`.
 * Two of them hold back or swallow the requests to `/api/read/search`, so that Enter surely comes
 * before the server's answer, however fast the machine is.
 */
import { afterAll, beforeAll, expect, test } from "vitest"
import {
  collectErrors,
  goTo,
  openApp,
  outline,
  type TestApp,
  waitUntilSaved,
  writeLine,
} from "./browser.ts"
import { shareDevice } from "./seedNotes.ts"

let app: TestApp

beforeAll(async () => {
  app = await openApp()
})
afterAll(() => app.close())

/**
 * Takes a function because this line runs while the module loads, when `beforeAll` hasn't set
 * `app` yet.
 */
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
  // Each round scrolls to the last card and waits for more of them. If the list stops growing
  // before 690, the poll fails, so the loop can't run forever.
  while ((await cards.count()) < seen) {
    const count = await cards.count()
    await cards.last().scrollIntoViewIfNeeded()
    await expect.poll(() => cards.count()).toBeGreaterThan(count)
  }
  await cards.last().locator("[data-search-hit] [data-block-text]").waitFor()
  // The titles are read before the edit below, so the indexes used later refer to the order at
  // this moment.
  const titles = await cards.evaluateAll(each =>
    each.map(card => card.getAttribute("data-search-page-note")!),
  )

  // A locator searches anew on each use. The poll below therefore also requires that the edited
  // card is still at index 688.
  const hit = cards.nth(seen - 2).locator("[data-search-hit] [data-block-text]")
  await hit.click()
  await page.keyboard.press("End")
  await page.keyboard.type(", calm")
  await expect.poll(() => hit.innerText()).toMatch(/^Wind from the north on day \d+, calm$/)

  // Two notes from the list and the two ends of the seeded range. `slice(4)` cuts off "Log ", so
  // "Log 2999" leads to "Only in the note 2999"; `exact` keeps note 30 from passing with the text
  // of note 300.
  for (const title of [titles[seen - 1]!, titles[300]!, "Log 2999", "Log 0"]) {
    await goTo(page, `/o/${ids[title]}`)
    const text = `Only in the note ${title.slice(4)}`
    await page.locator(outline).getByText(text, { exact: true }).waitFor()
  }
  expect(await page.locator("[data-offline-uncached-notice]").count()).toBe(0)
  expect(errors).toEqual([])
})

test("Enter that comes before the texts are searched opens the line with the word, and makes no note", async () => {
  const { page, ids } = await showNotes([{ title: "Start" }, { title: "Tea", lines: ["Oolong"] }])
  let answer = () => {}
  // The callback of a promise runs at once, so `answer` is already the real resolver when the
  // route below is set up.
  const isAnswered = new Promise<void>(resolve => {
    answer = resolve
  })
  await page.route("**/api/read/search", async route => {
    await isAnswered
    await route.continue()
  })
  await page.keyboard.press("Control+k")
  await page.getByRole("dialog").getByRole("combobox").fill("oolong")
  // The entry for a new note is offered while the request is still held. Enter is pressed in just
  // this state, and the answer is let through only afterwards.
  await page.locator("[data-search-create]").first().waitFor()
  await page.keyboard.press("Enter")
  answer()
  await page.waitForURL(url => url.hash.startsWith(`#/o/${ids.Tea}/b/`))
})

test("on a slow line, Enter in the search opens the line that is on the device at once", async () => {
  const { page, ids } = await showNotes([{ title: "Start" }, { title: "Tea", lines: ["Sencha"] }])
  // Opens the note once and leaves it, so that its line has been loaded on this device before the
  // search requests are stopped.
  await goTo(page, `/o/${ids.Tea}`)
  await page.locator(outline).getByText("Sencha").waitFor()
  await goTo(page, `/o/${ids.Start}`)
  // A handler that neither continues nor fulfils a request leaves it pending. Only what is on the
  // device can lead to the line within the 3 seconds below.
  await page.route("**/api/read/search", () => {})
  await page.keyboard.press("Control+k")
  await page.getByRole("dialog").getByRole("combobox").fill("sencha")
  await page.locator("[data-search-create]").first().waitFor()
  await page.keyboard.press("Enter")
  await page.waitForURL(url => url.hash.startsWith(`#/o/${ids.Tea}/b/`), { timeout: 3000 })
  await page.unroute("**/api/read/search")
})

test("the way back from a hit leads to the same place of a list, and to what was unfolded there", async () => {
  // The long line repeats its phrase 2 to 8 times, for example 5 times in entry 10, so the cards
  // differ in height and a place can't be restored by assuming equal ones.
  const entries = Array.from({ length: 80 }, (_, n) => ({
    title: `Entry ${n}`,
    lines: [
      `Wind: ${"a long report about the weather of that day ".repeat(2 + (n % 7))}`,
      { to: "Storm" },
    ],
  }))
  const { page, ids } = await showNotes([{ title: "Storm" }, ...entries])
  const cards = page.locator("[data-list-card]")
  const topOf = (id: string | null) =>
    page.locator(`[data-list-card="${id}"]`).evaluate(card => card.getBoundingClientRect().top)

  // Opens the card after `at`, edits its note and goes back. The position is measured on the card
  // `at` itself, found by its id, because the edit moves the visited note to another index.
  const visitAndReturn = async (at: number) => {
    await cards.nth(at).evaluate(card => card.scrollIntoView({ block: "start" }))
    await cards.nth(at).locator("[data-block-text]").first().waitFor()
    await page.mouse.wheel(0, -20)
    await page.waitForTimeout(500)
    const [first, next] = [at, at + 1].map(each => cards.nth(each).getAttribute("data-list-card"))
    const top = await topOf(await first!)
    await page.locator(`[data-list-card="${await next}"] header a`).click()
    await expect.poll(() => page.url()).toContain(await next!)
    // The most recently edited note comes first in lists.
    await writeLine(page, "Seen")
    await waitUntilSaved(page)
    await page.goBack()
    await expect.poll(async () => Math.abs((await topOf(await first!)) - top)).toBeLessThan(3)
    await page.waitForTimeout(1000)
    // Measured again after a second, since content that is drawn late could still push the card
    // away from a place that was right at first.
    expect(Math.abs((await topOf(await first!)) - top)).toBeLessThan(3)
  }

  await goTo(page, `/o/${ids.Storm}`)
  // Unfolds the list twice, from 20 to 40 to 60 cards; the last round only waits. Cards 50 and 51,
  // which the visit uses, don't exist before that.
  for (const count of [20, 40, 60]) {
    await expect.poll(() => cards.count()).toBe(count)
    if (count < 60) await page.getByRole("button", { name: /more/ }).last().click()
  }
  await visitAndReturn(50)
  expect(await cards.count()).toBe(60)

  await goTo(page, "/search?q=wind")
  await cards.nth(29).waitFor()
  await cards.last().scrollIntoViewIfNeeded()
  // The visit needs the cards 45 and 46, so the higher index has to be there first.
  await cards.nth(46).waitFor()
  await visitAndReturn(45)
})

test("in a note one goes on where something was found, and replaces only what was typed exactly", async () => {
  const { page } = await showNotes([
    {
      title: "Letters",
      lines: [
        "An IC₅₀ of 3",
        ...Array.from({ length: 200 }, (_, n) => `Line ${n}`),
        'He “said” "no"',
        { to: "Say" },
        "They say so",
      ],
    },
    { title: "Say" },
  ])
  const bar = page.locator("[data-note-find-bar]")
  const field = bar.getByPlaceholder("Find")
  const count = bar.locator("[data-find-count]")
  const last = page.locator(outline).getByText("They say so")
  await page.locator(outline).getByText("An IC₅₀").click()
  await page.keyboard.press("Control+f")
  await field.fill("ic50")
  await expect.poll(() => count.innerText()).toBe("1 of 1")
  await field.fill("they say")
  await last.waitFor()
  await expect.poll(() => last.boundingBox().then(box => box!.y)).toBeLessThan(700)
  const top = (await last.boundingBox())!.y
  // Closing the bar leaves the caret behind the match: "they say" was found, so "!" gives "They
  // say! so". The line may move by less than 3 pixels.
  await page.keyboard.press("Escape")
  await page.keyboard.type("!")
  const written = page.locator(outline).getByText("They say! so")
  expect(Math.abs((await written.boundingBox())!.y - top)).toBeLessThan(3)

  await page.keyboard.press("Control+f")
  await page.keyboard.type('"')
  await bar.getByRole("button", { name: "Replace", exact: true }).click()
  await page.keyboard.type("'")
  expect(await field.inputValue()).toBe('"')
  // Only the two straight quotes around "no" count; the curly ones around "said" don't match and
  // must survive the replacement.
  await expect.poll(() => count.innerText()).toBe("1 of 2")
  await bar.getByRole("button", { name: "Replace all" }).click()
  await page.locator(outline).getByText("He “said” 'no'").waitFor()
  await field.fill("say")
  await bar.getByPlaceholder("Replace").fill("tell")
  await bar.getByRole("button", { name: "Replace all" }).click()
  // The word occurs in "They say! so" and in the link to "Say". The first is replaced, while the
  // link keeps its title and is reported.
  await page.getByText("1 match replaced. Left in links: 1").waitFor()
  await page.locator(outline).getByText("They tell! so").waitFor()
  await page.keyboard.press("Escape")
  await page.keyboard.type("?")
  const lines = page.locator(`${outline} [data-block-text]`)
  // The caret ends up behind the link that was left, so the typed "?" turns its line into "Say?".
  await expect.poll(() => lines.allInnerTexts()).toContain("Say?")
})
