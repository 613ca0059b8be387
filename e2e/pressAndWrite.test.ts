import { afterAll, beforeAll, expect, test } from "vitest"
import { createRandom } from "../harness/random.ts"
import { openApp, type TestApp } from "./browser.ts"
import { pressRandomly } from "./freePresses.ts"

let app: TestApp
beforeAll(async () => {
  app = await openApp()
})
afterAll(() => app.close())

/** To look longer, or again. */
const { PRESSES = 40, SEED = Date.now() % 1_000_000 } = process.env

test(`whoever presses a page and types, writes (seed ${SEED})`, async () => {
  expect(await pressRandomly(app, createRandom(Number(SEED)), Number(PRESSES))).toEqual([])
}, 3_600_000)
