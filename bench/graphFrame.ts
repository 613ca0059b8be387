// What a frame of the graph costs the page while its layout moves. AGAINST names another build to
// compare with, which takes turns with this one.
import type { Page } from "playwright-core"
import { openApp, openPage, type TestApp, waitUntilSaved } from "../e2e/browser.ts"
import { createAccount } from "../harness/testClient.ts"
import { spacesOfUser } from "../server/store/ownRows.ts"
import { type Figure, median, quantile } from "./figure.ts"
import { linkEnds } from "./graphLayout.ts"
import { seedObjects } from "./seedObjects.ts"

const [notes, links] = [10_000, 20_000]
const rounds = 5

/**
 * Writes the notes and links straight into the server's store, before a device is opened, so that
 * everything comes with the first sync and no syncing disturbs the frames that are measured later.
 */
const openGraph = async (app: TestApp): Promise<Page> => {
  const store = app.server.store!
  const account = await createAccount(app.server, "Bench")
  const [space_id = ""] = spacesOfUser(store, account.id)
  const ids = seedObjects(store, account, notes)
  const ends = linkEnds(notes, links)
  store.transaction(() => {
    // The list is flat: places i and i + 1 hold the source and the target of one link, both as
    // indexes into ids. Ends of [4, 9, 0, 2] link ids[4] to ids[9] and then ids[0] to ids[2].
    for (let i = 0; i < ends.length; i += 2) {
      const [object_id, target_id] = [ids[ends[i]!]!, ids[ends[i + 1]!]!]
      store.writeRow("refs", {
        id: crypto.randomUUID(),
        space_id,
        object_id,
        block_id: crypto.randomUUID(),
        target_type: "object",
        target_id,
        target_object_id: target_id,
        part: "notes",
      })
    }
  })
  const device = await app.openDevice("Bench")
  // An init script runs before the page's own scripts, so the application already gets the wrapped
  // requestAnimationFrame. All callbacks of one frame receive the same timestamp, and a new entry
  // begins only when it changes: two callbacks of 0.3 and 0.5 ms in one frame make a single entry
  // of 0.8.
  await device.addInitScript(countFrames)
  const page = await openPage(device)
  await waitUntilSaved(page)
  await page.locator("[data-first-sync]").waitFor({ state: "detached" })
  return page
}

// These run in the page, as text.

/** Adds up what all callbacks of a frame take. */
const countFrames = `{
  const request = requestAnimationFrame
  globalThis.frameCosts = []
  let last
  globalThis.requestAnimationFrame = run => request(now => {
    const start = performance.now()
    run(now)
    if (now !== last) frameCosts.push(0)
    last = now
    frameCosts[frameCosts.length - 1] += performance.now() - start
  })
}`

/** The same number of discs and lines on an ordinary canvas, which a new graph would begin with. */
const plainCanvas = `new Promise(done => {
  const canvas = document.createElement("canvas")
  canvas.width = innerWidth
  canvas.height = innerHeight
  document.body.replaceChildren(canvas)
  const context = canvas.getContext("2d")
  const place = () => [Math.random() * innerWidth, Math.random() * innerHeight]
  const places = Array.from({ length: ${notes} }, place)
  frameCosts.length = 0
  const draw = () => {
    context.clearRect(0, 0, innerWidth, innerHeight)
    context.beginPath()
    for (let i = 0; i < ${links}; i++) {
      context.moveTo(...places[i % ${notes}])
      context.lineTo(...places[(7 * i + 1) % ${notes}])
    }
    context.stroke()
    for (const [x, y] of places) {
      context.beginPath()
      context.arc(x, y, 3, 0, 7)
      context.fill()
    }
    if (frameCosts.length < 20) requestAnimationFrame(draw)
    else done(frameCosts)
  }
  requestAnimationFrame(draw)
})`

/** A graph that is opened again begins its layout anew. */
const measure = async (page: Page): Promise<number[]> => {
  // Changing only the hash keeps the page loaded, and with it the wrapper and its list of costs.
  await page.evaluate(`location.hash = "/graph"`)
  await page.locator("[data-graph-ready=true]").waitFor()
  // Until all notes are clear.
  await page.waitForTimeout(1500)
  // Drops what opening the graph has cost, so that only the frames of the next three seconds
  // count.
  await page.evaluate("frameCosts.length = 0")
  await page.waitForTimeout(3000)
  const costs = await page.evaluate<number[]>("frameCosts")
  await page.evaluate(`location.hash = "/journal"`)
  // The next round must not find this graph still there, or it would measure a layout that has
  // already come to rest.
  await page.locator("[data-graph-canvas]").waitFor({ state: "detached" })
  return costs
}

export const run = async (): Promise<Figure[]> => {
  const against = process.env.AGAINST
  // This build has to stay first: graphs[0] is the page that draws the plain canvas, and only the
  // later ones carry the folder of the other build in their figures' names.
  const apps = [await openApp()]
  try {
    // Opened inside the try, so that the first application is closed even if this one fails to
    // start.
    if (against) apps.push(await openApp({ appDir: against }))
    const graphs: { readonly page: Page; readonly costs: number[] }[] = []
    for (const app of apps) graphs.push({ page: await openGraph(app), costs: [] })
    for (let round = 0; round < rounds; round++) {
      // The frames of all rounds go into one list for each build, so the medians below are taken
      // over frames and not over rounds.
      for (const { page, costs } of graphs) costs.push(...(await measure(page)))
    }
    // Comes last because it replaces the whole body of the page. Both builds are divided by this
    // one value: a frame of 0.8 ms against a plain one of 8 ms gives 0.1.
    const plain = median(await graphs[0]!.page.evaluate<number[]>(plainCanvas))
    return graphs.flatMap(({ costs }, i): Figure[] => {
      const value = median(costs)
      const build = i === 0 ? "" : `, ${against}`
      return [
        { name: `a frame while the layout moves${build}`, value, unit: "ms", limit: 1 },
        { name: "the same against an ordinary canvas", value: value / plain, unit: "×" },
        {
          name: "a quarter of the frames take less than",
          value: quantile(costs, 0.25),
          unit: "ms",
        },
      ]
    })
  } finally {
    for (const app of apps) await app.close()
  }
}
