/*
 * Does random things to notes and tasks and checks that undo leads back through exactly the states
 * before them. A state is the text that look makes of the app's store. The test keeps these texts
 * as a stack whose last entry is where the page should be now; a deed that lasts adds one, and
 * each undo is compared with the last. The deeds draw their choices from one seeded source, so
 * that a failed run can be repeated.
 */
import type { Page } from "playwright-core"
import { afterAll, beforeAll, expect, test } from "vitest"
import { classIds } from "#model/objects/builtinClasses.ts"
import { taskQuadrantProperty } from "#model/objects/builtinProperties.ts"
import type { OutlineState } from "#model/store/outlineState.ts"
import { createRandom, type Random } from "../harness/random.ts"
import { goTo, openApp, outline, type TestApp } from "./browser.ts"
import { shareDevice } from "./seedNotes.ts"

let app: TestApp
beforeAll(async () => {
  app = await openApp()
})
afterAll(() => app.close())

const showNotes = shareDevice(() => app)

/** Set these to test for longer, or to repeat a failed run. */
const { DEEDS = 12, SEED = 1 } = process.env

/** All that deeds can change: the live notes and tasks with their properties, favorites, and the loaded texts. */
const look = (page: Page): Promise<string> =>
  page.evaluate(daily => {
    // This function runs in the page, so it can use nothing from this file but the argument it is
    // given.
    const { __outline } = globalThis as unknown as { __outline: { getState(): OutlineState } }
    const { objects, trees, favorites } = __outline.getState()
    // Leaves out deleted objects, daily notes and keys for which there is no object.
    const isOwn = (key: string) => {
      const object = objects.get(key)
      return object && !object.deletedAt && object.objectClassId !== daily
    }
    // Entries are sorted so that properties set in another order, or put back by undo, still give
    // the same text.
    const records = [...objects.values()].flatMap(({ id, title, objectClassId, properties }) =>
      isOwn(id)
        ? JSON.stringify([title, objectClassId, Object.entries(properties).sort(), id])
        : [],
    )
    const texts = [...trees].flatMap(([key, { blocks }]) =>
      isOwn(key)
        ? [...blocks.values()].flatMap(({ id, content }) =>
            content.length ? JSON.stringify([id, content]) : [],
          )
        : [],
    )
    // Sorting the lines makes the order in which the store holds objects and blocks irrelevant.
    return [...records, ...texts, `Favorites ${favorites}`].sort().join("\n")
  }, classIds.dailyNote)

interface Hand {
  readonly page: Page
  readonly random: Random
  readonly ids: Readonly<Record<string, string>>
  /**
   * The number of the round, which gives each new task, note or added text words of its own.
   */
  readonly count: number
}

const showTasks = async ({ page }: Hand, section: string) => {
  await goTo(page, `/tasks?s=${section}`)
  const shown = page.locator(`[data-tasks-section=${section}]`)
  await shown.waitFor()
  return shown
}

/** Null if the earlier deeds have left none. */
const pickTask = async (hand: Hand, section = "all") => {
  const shown = await showTasks(hand, section)
  const tasks = shown.locator("[data-task-row], [data-unsorted] li")
  const count = await tasks.count()
  // Draws a number only if there is a task, so what a seed leads to also depends on what the page
  // shows.
  return count ? tasks.nth(hand.random.below(count)) : null
}

/** Leaves any field or dialog of the deed before, which would take the key. */
const pressCommand = async (hand: Hand, key: string) => {
  await showTasks(hand, "all")
  await hand.page.getByRole("dialog").waitFor({ state: "detached" })
  await hand.page.getByRole("heading", { level: 1 }).click()
  await hand.page.keyboard.press(key)
}

/**
 * Makes a deed out of a choice in the menu of a random task. Without any task it does nothing, and
 * the test passes over the round.
 */
const inMenu = (choose: (hand: Hand) => Promise<unknown>) => async (hand: Hand) => {
  const task = await pickTask(hand)
  if (!task) return
  await task.hover()
  await task.getByRole("button", { name: "Task menu" }).click()
  await hand.page.getByRole("menu").waitFor()
  await choose(hand)
}

/**
 * Serve as property values for the first tasks as well as in the selectors of the menu and the
 * board.
 */
const quadrants = ["q1", "q2", "q3", "q4"]

/**
 * The test draws from these names, so adding, removing or moving a deed changes what a given seed
 * does.
 */
const deeds: Readonly<Record<string, (hand: Hand) => Promise<unknown>>> = {
  tick: async hand => (await pickTask(hand))?.getByRole("checkbox").click(),
  status: inMenu(({ page, random }) => {
    const status = random.pick(["next", "waiting", "someday", "done"])
    return page.locator(`[data-task-menu-status=${status}]`).click()
  }),
  quadrant: inMenu(({ page, random }) =>
    page.locator(`[data-task-menu-quadrant=${random.pick(quadrants)}]`).click(),
  ),
  date: inMenu(async ({ page, random }) => {
    await page.getByRole("menuitem", { name: random.pick([/^Date/, /^Deadline/]) }).click()
    await page.getByRole("menuitem", { name: "Tomorrow", exact: true }).click()
  }),
  deletion: inMenu(({ page }) => page.getByRole("menuitem", { name: "Delete" }).click()),
  drag: async hand => {
    // The section with the quadrants has to be open, since the headers to drop on are looked up in
    // the page as it is.
    const task = await pickTask(hand, "quadrant")
    await task?.dragTo(hand.page.locator(`[data-quadrant=${hand.random.pick(quadrants)}] header`))
  },
  newTask: async hand => {
    await pressCommand(hand, "t")
    await hand.page.keyboard.type(`Task ${hand.count}`)
    await hand.page.keyboard.press("Enter")
  },
  newNote: async hand => {
    await pressCommand(hand, "n")
    await hand.page
      .getByRole("textbox", { name: "Title of the new note" })
      .fill(`Note ${hand.count}`)
    await hand.page.keyboard.press("Enter")
    await hand.page.getByRole("button", { name: "Concept note" }).waitFor()
  },
  type: async ({ page, ids, random }) => {
    await goTo(page, `/o/${ids[random.pick(["Plan", "Garden"])]}`)
    await page
      .getByRole("button", { name: /^Type: / })
      .first()
      .click()
    await page.locator("[data-convert-target]").nth(random.below(3)).click()
  },
  star: async ({ page, ids, random }) => {
    await goTo(page, `/o/${ids[random.pick(["Plan", "Garden"])]}`)
    await page.locator(`${outline} [data-block-text]`).first().hover()
    await page
      .getByRole("button", { name: /favorites/i })
      .first()
      .click()
  },
  words: async ({ page, ids, count, random }) => {
    // Words that follow others within a second join their step.
    await page.waitForTimeout(1000)
    await goTo(page, `/o/${ids[random.pick(["Plan", "Garden"])]}`)
    await page.locator(`${outline} [data-block-text]`).first().click()
    await page.keyboard.press("End")
    // In one piece, since a pause between the keys would begin another step.
    await page.keyboard.insertText(` and ${count}`)
  },
}

test(`undo takes back what one did last, and nothing else (seed ${SEED})`, async () => {
  // The five titles get q1 to q4 in turn, and the fifth, at index 4, gets q1 again because 4 % 4
  // is 0.
  const task = (title: string, quadrant: string) => ({
    title,
    classId: classIds.task,
    properties: { [taskQuadrantProperty.id]: [quadrant] },
  })
  const { page, ids } = await showNotes([
    { title: "Plan", lines: ["Rest"] },
    { title: "Garden", lines: ["Roses"] },
    ...["Call", "Paint", "Write", "Bake", "Clean"].map((title, at) =>
      task(title, quadrants[at % 4]!),
    ),
  ])
  // Both texts have to be loaded to be compared.
  await goTo(page, `/o/${ids.Garden}`)
  await page.locator(outline).getByText("Roses").waitFor()
  // A value from the environment is a string and the default is a number; Number accepts both.
  const random = createRandom(Number(SEED))
  const looks = [await look(page)]
  const done: string[] = []
  // Expects the page to return to the last entry of looks, so an entry that is to be undone must
  // be removed first or never added. The message names the deeds so far, which helps to find the
  // one that failed.
  const undo = async (what: string) => {
    await page.keyboard.press("Control+z")
    await expect
      .poll(() => look(page), { message: `${done.join(", ")}; undone: ${what}` })
      .toBe(looks.at(-1))
  }
  for (let count = 0; count < Number(DEEDS); count++) {
    const name = random.pick(Object.keys(deeds))
    await deeds[name]!({ page, random, ids, count })
    // Waits up to ten times 100 ms for a difference, as a deed may reach the store a little later
    // than the click.
    let now = looks.at(-1)!
    // Some deeds change nothing, as when a task gets the status that it has.
    for (let tries = 0; tries < 10 && now === looks.at(-1); tries++) {
      await page.waitForTimeout(100)
      now = await look(page)
    }
    // Undoing here would take back the deed before, since this one left no step of its own.
    if (now === looks.at(-1)) continue
    done.push(name)
    // About half the deeds are undone at once and never enter the stack. If A and C stay and B is
    // undone, the stack holds the start, A and C.
    if (random.below(2)) await undo(name)
    else looks.push(await look(page))
  }
  // Goes back through the deeds that stayed. With the start, A and C, it removes C and expects A,
  // then removes A and expects the start, which remains as the last entry.
  while (looks.length > 1) {
    looks.pop()
    await undo("all")
  }
}, 600_000)
