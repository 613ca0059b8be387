import { openApp, openPage, outline, waitUntilSaved } from "../e2e/browser.ts"
import { createAccount } from "../harness/testClient.ts"
import { spacesOfUser } from "../server/accounts/accounts.ts"
import { updateRefs } from "../server/links/blockRefs.ts"
import type { Store } from "../server/store/openStore.ts"
import { addDays } from "../src/model/dates/dayMath.ts"
import { todayString } from "../src/model/dates/timeZone.ts"
import { elapsed, type Figure, median } from "./figure.ts"
import { seedTasks } from "./tasks.ts"

const noteCount = 10_000
const dayCount = 3650
/** Together some 300,000. */
const blocksPerNote = 22

const words =
  "soil water morning letter reading garden winter plan river 学习 记忆 间隔 复习 工作 计划 memory ease factor draft talk".split(
    " ",
  )

/** The same text for the same numbers. */
const lineOf = (note: number, block: number): string =>
  Array.from({ length: 10 }, (_, n) => words[(note * 7 + block * 13 + n * n) % words.length]).join(
    " ",
  )

/** Ten years of notes and days, which link to each other. */
const seedYears = (store: Store, spaceId: string): void => {
  const now = new Date().toISOString()
  const today = todayString()
  const notes = Array.from({ length: noteCount + dayCount }, (_, n) => {
    const day = n < noteCount ? null : addDays(today, noteCount - n - 1)
    return {
      id: crypto.randomUUID(),
      title: day ?? `${words[n % words.length]} ${words[(n >> 3) % words.length]} ${n}`,
      class_id: day ? "RootDailyNote" : "RootPage",
      properties: JSON.stringify(day ? { date: day } : {}),
    }
  })
  store.transaction(() => {
    const shared = {
      space_id: spaceId,
      version: store.nextVersion(spaceId),
      created_at: now,
      updated_at: now,
    }
    notes.forEach((note, n) => {
      const day = addDays(today, -(n % dayCount))
      const written = { created_at: `${day}T01:00:00.000Z`, updated_at: `${day}T02:00:00.000Z` }
      store.writeRow("objects", { ...note, ...shared, ...written })
      for (let block = 0; block < blocksPerNote; block++) {
        const text = { type: "text", text: lineOf(n, block) }
        const target = notes[(n * 31 + block * 977) % noteCount]!
        const content = block % 8 ? [text] : [text, { type: "wikiLink", attrs: { id: target.id } }]
        const row = {
          id: crypto.randomUUID(),
          object_id: note.id,
          sort_key: `a${1000 + block}`,
          part: "notes",
          content: JSON.stringify(content),
          ...shared,
        }
        store.writeRow("blocks", row)
        updateRefs(store, undefined, row)
      }
    })
  })
}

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
  try {
    const device = await app.openDevice("Years")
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
    await app.close()
  }
}
