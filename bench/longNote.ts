/*
 * Times three things in a note of 5,000 blocks: opening it, a movement while a block is dragged,
 * and scrolling. Five such notes are written into the store, and a device opens each once so that
 * it has them. After a reload they are opened again, this time measured by a script that runs in
 * the page. Dragging and scrolling then take place in the note that was opened last, and scrolling
 * is set against a plain page.
 */
import type { Page } from "playwright-core"
import { openApp, openPage, waitUntilSaved } from "../e2e/browser.ts"
import { createAccount } from "../harness/testClient.ts"
import type { Store } from "../server/store/openStore.ts"
import { spacesOfUser } from "../server/store/ownRows.ts"
import { stressOutline } from "../src/data/open/memoryContent.ts"
import type { BlockSpec } from "../src/model/blocks/block.ts"
import { type Figure, median } from "./figure.ts"

const seedNote = (store: Store, spaceId: string, blocks: number): string => {
  const id = crypto.randomUUID()
  const now = new Date().toISOString()
  store.transaction(() => {
    const version = store.nextVersion(spaceId)
    const shared = { space_id: spaceId, version, created_at: now, updated_at: now }
    const title = `A note of ${blocks} blocks`
    store.writeRow("objects", { id, title, class_id: "RootPage", properties: "{}", ...shared })
    // Goes down the outline depth first. A block is written before its children because they need
    // its new id as their parent; a block without children ends the descent.
    const writeBlocks = (specs: readonly BlockSpec[], parentId: string | null): void => {
      for (const [index, { content, children = [] }] of specs.entries()) {
        const blockId = crypto.randomUUID()
        // The place among siblings is padded so that it sorts as text: 7 gives a0007 and 12 gives
        // a0012, whereas a12 would come before a7. That holds for up to 10,000 siblings, and each
        // parent starts again at 0.
        store.writeRow("blocks", {
          id: blockId,
          object_id: id,
          parent_id: parentId,
          sort_key: `a${String(index).padStart(4, "0")}`,
          part: "notes",
          content: JSON.stringify(content),
          ...shared,
        })
        writeBlocks(children, blockId)
      }
    }
    writeBlocks(stressOutline(blocks), null)
  })
  return id
}

// These run in the page, as text.

const openNote = (id: string) => `new Promise(done => {
  const start = performance.now()
  const look = () => {
    const isThere =
      __outline.getState().panes.get("main")?.objectId === "${id}" &&
      document.querySelector('main :not([data-stale] *) > [data-block-row]')
    if (isThere) requestAnimationFrame(() => setTimeout(() => done(performance.now() - start)))
    else requestAnimationFrame(look)
  }
  location.hash = "/o/${id}"
  look()
})`

/** The mean time between two frames, in ms. */
const scroll = `new Promise(done => {
  const box = document.querySelector(".note-scroll")
  const frames = 240
  let left = frames
  let start
  const step = now => {
    start ??= now
    box.scrollTop += 60
    if (left-- > 0) requestAnimationFrame(step)
    else done((now - start) / frames)
  }
  requestAnimationFrame(step)
})`

/**
 * Has the same class as the application's scroll box, so one script can scroll both.
 */
const plainPage = `<div class="note-scroll" style="height: 100vh; overflow: auto">
  ${"<p>A line of ordinary text, 一段中文 and some words.</p>".repeat(5000)}</div>`

/** What one movement costs before the page can be painted, in ms. */
const dragFirstRow = async (page: Page): Promise<number> => {
  const { x, y } = (await page.locator("main [data-bullet]").first().boundingBox())!
  // The event is sent from within the page, so the time holds none of the way between test and
  // browser. Reading offsetHeight makes the browser lay out the page at once; otherwise that would
  // happen after the clock was read.
  const moveTo = (distance: number) =>
    page.evaluate<number>(`(() => {
      const place = { clientX: ${x + 60}, clientY: ${y + distance}, buttons: 1 }
      const start = performance.now()
      dispatchEvent(new MouseEvent("mousemove", place))
      document.body.offsetHeight
      return performance.now() - start
    })()`)
  // The drag begins with a real press of the mouse. The imitated movements then carry buttons: 1,
  // as if it were still held.
  await page.mouse.move(x + 10, y + 14)
  await page.mouse.down()
  const costs: number[] = []
  // Goes from 40 to 420 pixels below the bullet's top in steps of 20, so every movement arrives at
  // a new place.
  for (let step = 0; step < 20; step++) costs.push(await moveTo(40 + step * 20))
  await page.keyboard.press("Escape")
  await page.mouse.up()
  return median(costs)
}

/** A long note in the built application, on a device that has it already. */
export const run = async (): Promise<Figure[]> => {
  const app = await openApp()
  try {
    const { store } = app.server
    const [spaceId = ""] = spacesOfUser(store!, (await createAccount(app.server, "Bench")).id)
    const notes = Array.from({ length: 5 }, () => seedNote(store!, spaceId, 5000))
    const device = await app.openDevice("Bench")
    const page = await openPage(device)
    await waitUntilSaved(page)
    for (const id of notes) await page.evaluate(openNote(id))
    await page.waitForTimeout(2000)
    await page.reload()
    await waitUntilSaved(page)
    const opens: number[] = []
    // The reload has kept the address of the last note. So the first one here is already a change
    // to another note, as are all that follow; opening the note that is shown would be over at
    // once.
    for (const id of notes) {
      // Gives the note before time to finish its work, which would otherwise count for the next
      // one.
      await page.waitForTimeout(500)
      opens.push(await page.evaluate<number>(openNote(id)))
    }
    const plain = await device.newPage()
    await plain.setContent(plainPage)
    const plainFrame = await plain.evaluate<number>(scroll)
    // The plain page has been in front, and a page in the background gets few frames or none.
    await page.bringToFront()
    const drag = await dragFirstRow(page)
    // Both are mean times between frames: 17 ms against 16.7 ms would give about 1.02.
    const frame = await page.evaluate<number>(scroll)
    return [
      { name: "a note of 5,000 blocks, opened", value: median(opens), unit: "ms", limit: 600 },
      { name: "a movement while a block is dragged in it", value: drag, unit: "ms", limit: 16 },
      {
        name: "a frame while it scrolls, against a plain page as long",
        value: frame / plainFrame,
        unit: "×",
        limit: 1.05,
      },
    ]
  } finally {
    await app.close()
  }
}
