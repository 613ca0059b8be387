// What one does all day must not take longer for having written much: each figure is the work of the
// page with 10,000 notes against that with 100, both measured in turns.
import type { Page } from "playwright-core"
import { openApp, openReady, outline, type TestApp, titleField } from "../e2e/browser.ts"
import { createAccount } from "../harness/testClient.ts"
import { waitUntil } from "../harness/waitUntil.ts"
import type { Store } from "../server/store/openStore.ts"
import { spacesOfUser } from "../server/store/ownRows.ts"
import { addDays } from "../src/model/dates/dayMath.ts"
import { todayString } from "../src/model/dates/timeZone.ts"
import { classIds } from "../src/model/objects/builtinClasses.ts"
import { type Figure, median } from "./figure.ts"

/**
 * The order counts: run takes the first writer as the divisor of every ratio.
 */
const sizes = [100, 10_000] as const
const rounds = Number(process.env.ROUNDS ?? 7)

/** How many times the work with 100 notes that with 10,000 may be. */
const limits: Readonly<Record<string, number>> = {
  "a saved letter": 1.5,
  "a letter written on another device": 1.5,
}
const usualLimit = 2

const words = "soil water letter garden winter plan river memory ease factor draft talk".split(" ")

/** Ordinary notes with two of 30 tags, a day for every tenth and a task for every twentieth. */
const seedLibrary = (store: Store, spaceId: string, count: number): void => {
  const tags = Array.from({ length: 30 }, () => crypto.randomUUID())
  store.transaction(() => {
    const version = store.nextVersion(spaceId)
    // The age is in hours, so note n was written n + 1 hours ago and a higher n is older. Tags are
    // given none and count as one hour old.
    const write = (id: string, title: string, class_id: string, properties = {}, age = 0) => {
      const time = new Date(Date.now() - (age + 1) * 3_600_000).toISOString()
      const row = { id, title, class_id, properties: JSON.stringify(properties), version }
      store.writeRow("objects", { ...row, space_id: spaceId, created_at: time, updated_at: time })
    }
    for (const [n, id] of tags.entries()) write(id, `${words[n % 12]}${n}`, classIds.tag)
    for (let n = 0; n < count; n++) {
      const id = crypto.randomUUID()
      // The first word changes with each note and the second with every eighth: n = 8 gives "ease
      // water 8". The number keeps titles apart.
      const title = `${words[n % 12]} ${words[(n >> 3) % 12]} ${n}`
      // Only every tenth note uses this, and for those n / 10 is whole: n = 0 gives yesterday, n =
      // 30 the day four days ago.
      const date = addDays(todayString(), -1 - n / 10)
      // Of 100 notes, 10 become days, 5 become tasks (1, 21, 41, 61 and 81) and 85 become pages.
      if (n % 10 === 0) write(id, date, classIds.dailyNote, { date }, n)
      else if (n % 20 === 1) write(id, title, classIds.task, {}, n)
      else write(id, title, classIds.page, { tags: [tags[n % 30], tags[(n * 7) % 30]] }, n)
    }
  })
}

/** What a page does that nobody touches. */
const idle = "nothing"

type Work = (action: () => Promise<unknown>) => Promise<number>

/** How long the page's thread works, in ms. What others do on the machine doesn't count. */
const watchWork = async (page: Page): Promise<Work> => {
  const devtools = await page.context().newCDPSession(page)
  // With threadTicks the durations are the thread's own working time instead of time on the clock,
  // so waiting costs nothing.
  await devtools.send("Performance.enable", { timeDomain: "threadTicks" })
  const read = async () => {
    const { metrics } = await devtools.send("Performance.getMetrics")
    // The metric is a growing sum in seconds. It means something only as the difference between
    // two readings.
    return metrics.find(({ name }) => name === "TaskDuration")!.value * 1000
  }
  return async action => {
    const before = await read()
    await action()
    // Until it has nothing more to do, however slow the machine is.
    for (let last = 0, now = await read(); now - last > 5; now = await read()) {
      // Ends when 600 ms have brought no more than 5 ms of work. Readings of 900, 960 and 963 wait
      // twice: 900 and 60 are too much, 3 is not.
      last = now
      await page.waitForTimeout(600)
    }
    return (await read()) - before
  }
}

const goTo = (page: Page, route: string) => page.evaluate(`location.hash = "${route}"`)

/** One after the other, as somebody does them; each answers what it has cost. */
const openWriter = async (app: TestApp, count: number) => {
  const name = `Writer of ${count}`
  const { id } = await createAccount(app.server, name)
  const spaceId = spacesOfUser(app.server.store!, id)[0]!
  seedLibrary(app.server.store!, spaceId, count)
  const open = async () => {
    // Each call opens another device of the same account. It is ready for measuring only when all
    // seeded notes are in the page and nothing is left to save.
    const page = await openReady(await app.openDevice(name))
    page.setDefaultTimeout(60_000)
    await page.waitForFunction(
      `__outline.getState().objects.size >= ${count} && __outline.getState().saveState === "saved"`,
    )
    return page
  }
  /** Looking at the page would be work for it. */
  const sent = () =>
    app.server
      .store!.db.prepare<[string], number>("SELECT max(version) FROM blocks WHERE space_id = ?")
      .pluck()
      .get(spaceId) ?? 0
  const [page, other] = [await open(), await open()]
  await page.waitForTimeout(3000)
  const [work, otherWork] = [await watchWork(page), await watchWork(other)]
  // A locator looks anew each time it is used, so the last line is found again in every round,
  // also after the page has shown something else.
  const text = page.locator(`${outline} [data-block-text]`)
  const write = async () => {
    await goTo(page, "/journal")
    await text.last().click()
    await page.keyboard.press("End")
    await page.waitForTimeout(1000)
  }
  // Chosen once, so that all rounds rename the same note.
  const renamed = app.server
    .store!.db.prepare<[string, string], string>(
      "SELECT id FROM objects WHERE space_id = ? AND class_id = ? LIMIT 1",
    )
    .pluck()
    .get(spaceId, classIds.page)
  const costs = new Map<string, number[]>()
  // The map keeps the order in which the steps first came, and the figures are listed in it.
  const note = (what: string, cost: number) => costs.set(what, [...(costs.get(what) ?? []), cost])
  return {
    costs,
    round: async () => {
      // Shows how much of the other costs is there without anybody doing anything.
      note(idle, await work(async () => {}))
      await write()
      let there = 0
      // One letter is measured on both devices at once. The inner work begins with the key press
      // and ends when the upload is in the store and the other page has come to rest; the outer
      // one then waits until this page rests too. Measured one after the other, the second page
      // would already have done its part.
      const here = await work(async () => {
        there = await otherWork(async () => {
          const before = sent()
          await page.keyboard.type("x")
          await waitUntil(() => sent() > before, "the upload", 60_000)
        })
      })
      note("a saved letter", here)
      note("a letter written on another device", there)
      note("[[ and three letters", await work(() => page.keyboard.type(" [[gar", { delay: 60 })))
      await page.keyboard.press("Escape")
      // Removes the space, the two brackets and the three letters. Thus the line grows only by the
      // one saved letter in each round.
      for (let n = 0; n < 6; n++) await page.keyboard.press("Backspace")
      await page.waitForTimeout(1000)

      await goTo(page, `/notes?type=${classIds.page}`)
      await page.locator("[data-row]").first().waitFor()
      await page.waitForTimeout(500)
      const notes = page.locator("main")
      await notes.getByRole("button", { name: "Search" }).first().click()
      const field = notes.getByRole("textbox", { name: "Search" }).first()
      await field.waitFor()
      await page.waitForTimeout(500)
      note(
        "three letters of a search in all notes",
        await work(() => page.keyboard.type("riv", { delay: 60 })),
      )
      // Empties the search after its cost was read, so that the next round types into an empty
      // field again.
      await field.fill("")
      await page.waitForTimeout(500)
      note("the tag wall, opened", await work(() => goTo(page, `/notes?type=${classIds.tag}`)))
      const list = page.locator("[data-tag-overview] [role=radio]")
      note("the tag list, opened", await work(() => list.nth(1).click()))
      // Goes back to the first choice, outside the measured work, so that every round starts from
      // the same view.
      await list.nth(0).click()
      await page.waitForTimeout(500)
      note("the journal, opened", await work(() => goTo(page, "/journal")))
      // Getting to the note and into its title comes before the measuring, so only typing and
      // confirming count. The title gains one letter in each round.
      await goTo(page, `/o/${renamed}`)
      await titleField(page).click()
      await page.waitForTimeout(1000)
      const rename = async () => {
        await page.keyboard.type("x")
        await page.keyboard.press("Enter")
      }
      note("a note, renamed", await work(rename))
    },
    page,
  }
}

export const run = async (): Promise<Figure[]> => {
  const app = await openApp()
  try {
    const writers = []
    for (const count of sizes) writers.push(await openWriter(app, count))
    // The two libraries take turns within a round, so a slow phase of the machine falls on both.
    for (let n = 0; n < rounds; n++) for (const writer of writers) await writer.round()
    const [few, many] = writers
    // Both writers go through the same steps, so every name found in the costs of the small
    // library is also in those of the large one.
    return [...few!.costs].flatMap(([what, costs]): Figure[] => {
      const [a, b] = [median(costs), median(many!.costs.get(what)!)]
      // Medians of 40 and 60 ms give a ratio of 1.5. Idling gets no limit, as spreading false adds
      // nothing; a step without an entry in limits gets the usual one.
      return [
        { name: `${what}, with 100 notes`, value: a, unit: "ms" },
        { name: `${what}, with 10,000 notes`, value: b, unit: "ms" },
        {
          name: `${what}, against that`,
          value: b / a,
          unit: "×",
          ...(what !== idle && { limit: limits[what] ?? usualLimit }),
        },
      ]
    })
  } finally {
    await app.close()
  }
}
