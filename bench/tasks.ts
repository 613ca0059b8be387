/*
 * Measures in a real browser how long a click in the task lists takes, with 5,000 tasks in the
 * account. seedTasks fills the store, and another benchmark uses it too. The page then syncs and
 * rests before each section is opened three times and five tasks are ticked. The times are taken
 * inside the page, so the way between the test and the browser is not in them.
 */
import { openApp, openPage, waitUntilSaved } from "../e2e/browser.ts"
import { createAccount } from "../harness/testClient.ts"
import type { Store } from "../server/store/openStore.ts"
import { spacesOfUser } from "../server/store/ownRows.ts"
import { addDays } from "../src/model/dates/dayMath.ts"
import { todayString } from "../src/model/dates/timeZone.ts"
import {
  taskCompletedProperty,
  taskDateProperty,
  taskQuadrantProperty,
  taskStatusProperty,
} from "../src/model/objects/builtinProperties.ts"
import { taskSections } from "../src/model/tasks/taskSections.ts"
import { type Figure, median } from "./figure.ts"

const taskCount = 5000
/**
 * Tasks 0 to 499 are open, the other 4,500 are done.
 */
const openCount = 500

/**
 * The empty list is a task without a status, which every fifth open task gets.
 */
const statuses = [[], ["next"], ["doing"], ["waiting"], ["someday"]]

/**
 * Everything follows from n, so that a run gets the same mix relative to today. Open tasks have
 * days from 30 back to 29 ahead. Task 21, for example, is "next" (21 % 5 = 1) but has neither
 * quadrant nor date, as 21 divides by 3 and by 7.
 */
const propertiesOf = (n: number) => {
  const day = addDays(todayString(), (n % 60) - 30)
  // Where n divides by 7 the spread gets 0, which adds no key. Done tasks were completed 0 to 899
  // days ago: n = 1,000 gives 100 days.
  return n < openCount
    ? {
        [taskStatusProperty.id]: statuses[n % 5],
        [taskQuadrantProperty.id]: n % 3 ? [`q${(n % 4) + 1}`] : [],
        ...(n % 7 && { [taskDateProperty.id]: day }),
      }
    : {
        [taskStatusProperty.id]: ["done"],
        [taskCompletedProperty.id]: `${addDays(todayString(), -n % 900)}T09:30`,
      }
}

export const seedTasks = (store: Store, spaceId: string): void => {
  const now = new Date().toISOString()
  store.transaction(() => {
    // One version for all the rows, as they are written in one transaction.
    const version = store.nextVersion(spaceId)
    for (let n = 0; n < taskCount; n++) {
      store.writeRow("objects", {
        id: crypto.randomUUID(),
        space_id: spaceId,
        title: `A task with an ordinary title, number ${n}`,
        class_id: "RootTask",
        properties: JSON.stringify(propertiesOf(n)),
        version,
        created_at: now,
        updated_at: now,
      })
    }
  })
}

/** What a click costs until the page can be painted with its result, in ms. Runs in the page. */
const costOfClick = (target: string, isDone: string) => `new Promise(done => {
  const start = performance.now()
  const look = () => {
    if (!(${isDone})) return
    watch.disconnect()
    document.body.offsetHeight
    done(performance.now() - start)
  }
  const watch = new MutationObserver(look)
  watch.observe(document.body, { subtree: true, childList: true, attributes: true })
  document.querySelector('${target}').click()
  look()
})`

/** A frame of a common screen. */
const frame = 1000 / 60

/** The lists of somebody who has kept tasks for years. */
export const run = async (): Promise<Figure[]> => {
  const app = await openApp()
  try {
    const { store } = app.server
    const [spaceId = ""] = spacesOfUser(store!, (await createAccount(app.server, "Bench")).id)
    seedTasks(store!, spaceId)
    const device = await app.openDevice("Bench")
    const page = await openPage(device, "/tasks?s=inbox")
    // Its first sync brings them all.
    page.setDefaultTimeout(120_000)
    await waitUntilSaved(page)
    await page.locator("[data-task-row]").first().waitFor()
    // Work that goes on after the first rows appear should not fall into the first click.
    await page.waitForTimeout(3000)
    // The click is over at the first change of the document that makes the section's element
    // present. costOfClick then reads offsetHeight, which forces the layout, so that its cost is
    // counted as well.
    const open = (section: string) =>
      page.evaluate<number>(
        costOfClick(
          `a[href*="s=${section}"]`,
          `document.querySelector("[data-tasks-section=${section}]")`,
        ),
      )
    const figures: Figure[] = []
    for (const section of taskSections) {
      const costs: number[] = []
      for (let round = 0; round < 3; round++) {
        // A section must be left before it can be opened again. The inbox is left for "waiting",
        // the others for the inbox.
        const other = section === "inbox" ? "waiting" : "inbox"
        // The time of this step is not kept.
        await open(other)
        await page.waitForTimeout(200)
        costs.push(await open(section))
        await page.waitForTimeout(200)
      }
      const name = `the list "${section}" of ${taskCount} tasks, opened`
      // Two frames of 60 a second, about 33 ms.
      figures.push({ name, value: median(costs), unit: "ms", limit: 2 * frame })
    }
    const ticks: number[] = []
    for (let n = 0; n < 5; n++) {
      // Looked up anew in each round, since the task ticked before no longer matches.
      const row = page.locator("[data-task-row]:has([aria-checked=false])").first()
      // Names the row by its id. A selector for just the first open box would match the next task
      // after the tick, and the wait would not end.
      const box = `[data-task-row="${await row.getAttribute("data-task-row")}"] [aria-checked=false]`
      // It may leave the list.
      ticks.push(await page.evaluate<number>(costOfClick(box, `!document.querySelector('${box}')`)))
      await page.waitForTimeout(200)
    }
    figures.push({ name: "a task, ticked", value: median(ticks), unit: "ms", limit: frame })
    return figures
  } finally {
    await app.close()
  }
}
