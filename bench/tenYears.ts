/*
 * Times daily use of an account with ten years of notes and 5,000 tasks. It runs a served copy of
 * the app through three settings: repeated visits with one browser profile, a new device over a
 * slow line, and moves between screens in a page that is already open. Seeding comes first, then
 * the server restarts in its own process, and then the measurements follow one another. The build
 * copy and the profile share a temporary folder, which is removed last.
 */
import { mkdtemp, rm } from "node:fs/promises"
import { tmpdir } from "node:os"
import { join } from "node:path"
import { appDir, openApp, openPage, outline } from "../e2e/browser.ts"
import { openSlowLine } from "../harness/slowLine.ts"
import { createAccount } from "../harness/testClient.ts"
import { spacesOfUser } from "../server/store/ownRows.ts"
import { addDays } from "../src/model/dates/dayMath.ts"
import { todayString } from "../src/model/dates/timeZone.ts"
import { pause } from "../src/shared/lib/pause.ts"
import { elapsed, type Figure, median } from "./figure.ts"
import { seedYears } from "./seedYears.ts"
import { seedTasks } from "./tasks.ts"
import { openVisitor, watchBuilds } from "./visitor.ts"

/** A browser keeps the compiled application from the third visit on, unless tests drive it. */
const laterVisits = 7

/** What somebody meets every day who has kept all notes here for ten years. */
export const run = async (): Promise<Figure[]> => {
  const folder = await mkdtemp(join(tmpdir(), "morvi-bench-"))
  const watch = await watchBuilds()
  const build = join(folder, "app")
  // The server gets the copy that `watch` made, and `watch` is later asked when a visit became
  // editable.
  await watch.copyOf(appDir, build)
  const app = await openApp({ appDir: build })
  const { store } = app.server
  const account = await createAccount(app.server, "Years")
  const [spaceId = ""] = spacesOfUser(store!, account.id)
  seedYears(store!, spaceId)
  seedTasks(store!, spaceId)
  await app.server.restart("own process")
  const figures: Figure[] = []
  // Without a limit the key is left out altogether instead of being undefined.
  const take = (name: string, value: number, limit?: number) =>
    figures.push({ name, value, unit: "ms", ...(limit && { limit }) })
  const { url } = app.server
  // All visits share this profile on disk, so later ones find what the first has stored.
  const visitor = await openVisitor(join(folder, "profile"), url, account.cookie)
  try {
    const visit = async () => {
      // Asked for before the tab opens, so that the moment cannot pass unheard.
      const editable = watch.next("editable")
      const tab = await visitor.open(`${url}/app/#/journal`, 1)
      const time = await editable
      // The browser is at rest again, and the first time has downloaded all that it needs offline.
      await pause(4000)
      await tab.close()
      await pause(500)
      return time
    }
    // Has to be the first call, while the profile is still empty.
    take("first visit of a new device", await visit())
    const later: number[] = []
    for (let n = 0; n < laterVisits; n++) later.push(await visit())
    // The median of seven, which also evens out the visits before the browser keeps compiled code.
    take("a later visit", median(later), 1500)

    const device = await app.openDevice("Years")
    device.setDefaultTimeout(180_000)
    const ready = `${outline} [data-block-text]`
    const page = await openPage(device)
    await page.locator(ready).first().waitFor()
    // Text can show before the sync is through, so the marker of the first sync must be gone as
    // well.
    await page.locator("[data-first-sync]").waitFor({ state: "detached" })
    await page.waitForTimeout(5000)

    // 1.25 million bytes a second are 10 Mbit/s, and 25 ms of delay in each direction make the 50
    // ms of the figure's name.
    const line = await openSlowLine(app.server.port, { bytesPerSecond: 1.25e6, delayMs: 25 })
    const second = await app.openDevice("Years", { baseURL: line.url })
    second.setDefaultTimeout(180_000)
    // The time ends when text is visible and the first sync is over, not at the first sign of the
    // page.
    const overSlowLine = await elapsed(async () => {
      const far = await openPage(second)
      await far.locator(ready).first().waitFor()
      await far.locator("[data-first-sync]").waitFor({ state: "detached" })
    })
    await second.close()
    line.close()
    // To send the rows as they are would take the line twenty seconds.
    take("first visit of a device, 10 Mbit/s, 50 ms", overSlowLine, 15_000)

    // Goes to a route three times from the same plain screen and waits for an element that matches
    // `sign`. Starting elsewhere matters: with the hash already at the route nothing would change,
    // and the sign would be there at once.
    const go = async (name: string, route: string, sign: string, limit?: number) => {
      const times: number[] = []
      for (let n = 0; n < 3; n++) {
        await page.evaluate(`location.hash = "#/shortcuts"`)
        await page.getByRole("heading", { name: "Keyboard shortcuts" }).waitFor()
        await page.waitForTimeout(300)
        // The clock runs in the page and looks once a frame, so a figure is exact to about a
        // frame. After 60 seconds the promise fails with the figure's name. JSON.stringify puts
        // the texts into the script as quoted strings.
        times.push(
          await page.evaluate<number>(`new Promise((done, fail) => {
            const start = performance.now()
            location.hash = ${JSON.stringify(`#/${route}`)}
            const look = () => {
              const time = performance.now() - start
              if (document.querySelector(${JSON.stringify(sign)})) done(time)
              else if (time > 60_000) fail(new Error(${JSON.stringify(`${name} never came`)}))
              else requestAnimationFrame(look)
            }
            look()
          })`),
        )
      }
      // The first time also loads the screen's code.
      take(name, median(times), limit)
    }
    await go("the journal", "journal", ready, 200)
    // 1,825 days are five times 365.
    await go("a day five years ago", `journal/${addDays(todayString(), -1825)}`, ready, 500)
    await go("all notes", "notes", "[data-row-id], [data-object-row], tbody tr", 300)
    await go("the tasks", "tasks?s=inbox", "[data-task-row]", 200)
    await go("the search page", "search?q=factor%20river", "mark, [data-search-page-note]", 1000)
    await go("the graph", "graph", "main canvas", 1000)
    await go("the health check", "health-check", "[data-health-check] svg path", 3000)
    return figures
  } finally {
    // Browsers and server go first, since they use files in the folder that is deleted at the end.
    await visitor.close()
    await app.close()
    watch.close()
    // The retries help where a file is still held for a moment after the closing.
    await rm(folder, { recursive: true, force: true, maxRetries: 5 })
  }
}
