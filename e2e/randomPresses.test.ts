import { afterAll, beforeAll, test } from "vitest"
import { createRandom } from "../harness/random.ts"
import { openApp, type TestApp } from "./browser.ts"
import { pressRandomly } from "./freePresses.ts"

let app: TestApp
beforeAll(async () => {
  app = await openApp()
})
afterAll(() => app.close())

/** Set these to test for longer, or to repeat a failed run. */
const { PRESSES = 20, SEED = 40_790 } = process.env
const seeds = [Number(SEED), Number(SEED) + 1]

// Most of the time passes between the keys, so two hands press at once.
test.concurrent.for(seeds)(
  "whoever presses a page and types, writes (seed %i)",
  {
    timeout: 3_600_000,
  },
  async (seed, { expect }) => {
    expect(await pressRandomly(app, createRandom(seed), Number(PRESSES))).toEqual([])
  },
)
