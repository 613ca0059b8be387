import { openApp, openPage, outline, signIn, waitUntilSaved } from "../e2e/browser.ts"
import { openOwnBrowser } from "../e2e/ownBrowser.ts"
import { openSlowLine } from "../harness/slowLine.ts"
import { createAccount } from "../harness/testClient.ts"
import { spacesOfUser } from "../server/accounts/accounts.ts"
import { addDays } from "../src/model/dates/dayMath.ts"
import { todayString } from "../src/model/dates/timeZone.ts"
import { elapsed, type Figure, median } from "./figure.ts"
import { seedYears } from "./seedYears.ts"
import { seedTasks } from "./tasks.ts"

/** What somebody meets every day who has kept all notes here for ten years. */
export const run = async (): Promise<Figure[]> => {
  const app = await openApp()
  const { store } = app.server
  const [spaceId = ""] = spacesOfUser(store!, (await createAccount(app.server, "Years")).id)
  seedYears(store!, spaceId)
  seedTasks(store!, spaceId)
  await app.server.restart("own process")
  const figures: Figure[] = []
  const take = (name: string, value: number, limit?: number) =>
    figures.push({ name, value, unit: "ms", ...(limit && { limit }) })
  // Nobody keeps ten years of notes in a private window, whose files are slower.
  const browser = await openOwnBrowser(app.server, { locale: "en-US" })
  try {
    const device = browser.context
    await signIn(device, app.server, "Years")
    device.setDefaultTimeout(180_000)
    const ready = `${outline} [data-block-text]`
    const visit = async () => {
      const page = await openPage(device)
      await page.locator(ready).first().waitFor()
      await page.locator("[data-first-sync]").waitFor({ state: "detached" })
      return page
    }
    let page = await openPage(device)
    take(
      "first visit of a new device",
      await elapsed(async () => {
        await page.close()
        page = await visit()
      }),
    )
    await waitUntilSaved(page)
    await page.waitForTimeout(5000)
    await page.close()
    const later: number[] = []
    for (let n = 0; n < 3; n++) {
      later.push(await elapsed(async () => void (page = await visit())))
      await page.waitForTimeout(2000)
      if (n < 2) await page.close()
    }
    take("a later visit", median(later), 1500)

    const line = await openSlowLine(app.server.port, { bytesPerSecond: 1.25e6, delayMs: 25 })
    const second = await app.openDevice("Years", { baseURL: line.url })
    second.setDefaultTimeout(180_000)
    const overSlowLine = await elapsed(async () => {
      const far = await openPage(second)
      await far.locator(ready).first().waitFor()
      await far.locator("[data-first-sync]").waitFor({ state: "detached" })
    })
    await second.close()
    line.close()
    // To send the rows as they are would take the line twenty seconds.
    take("first visit of a device, 10 Mbit/s, 50 ms", overSlowLine, 15_000)

    const go = async (name: string, route: string, sign: string, limit?: number) => {
      const times: number[] = []
      for (let n = 0; n < 3; n++) {
        await page.evaluate(`location.hash = "#/shortcuts"`)
        await page.getByRole("heading", { name: "Keyboard shortcuts" }).waitFor()
        await page.waitForTimeout(300)
        times.push(
          await page.evaluate<number>(`new Promise(done => {
            const start = performance.now()
            location.hash = ${JSON.stringify(`#/${route}`)}
            const look = () => document.querySelector(${JSON.stringify(sign)})
              ? done(performance.now() - start) : requestAnimationFrame(look)
            look()
          })`),
        )
      }
      // The first time also loads the screen's code.
      take(name, median(times), limit)
    }
    await go("the journal", "journal", ready, 200)
    await go("a day five years ago", `journal/${addDays(todayString(), -1825)}`, ready, 500)
    await go("all notes", "notes", "[data-row-id], [data-object-row], tbody tr", 300)
    await go("the tasks", "tasks?s=inbox", "[data-task-row]", 200)
    await go("the search page", "search?q=factor%20river", "mark, [data-search-page-note]", 1000)
    await go("the graph", "graph", "main canvas", 1000)
    await go("the health check", "health-check", "main svg path", 3000)
    return figures
  } finally {
    await browser.close()
    await app.close()
  }
}
