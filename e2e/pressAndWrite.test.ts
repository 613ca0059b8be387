import { afterAll, beforeAll, expect, test } from "vitest"
import { createRandom } from "../harness/random.ts"
import { openApp, openReady, outline, type TestApp, waitUntilSaved } from "./browser.ts"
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

test("what is typed while the page loads on an old phone's processor is written", async () => {
  // Whoever repeats this begins with an empty day.
  const device = await app.openDevice(`Slow ${Date.now()}`)
  const page = await openReady(device)
  await waitUntilSaved(page)
  const devtools = await device.newCDPSession(page)
  await devtools.send("Emulation.setCPUThrottlingRate", { rate: 6 })
  for (const words of ["fix the sink", "dad had a map"]) {
    await page.reload({ waitUntil: "commit" })
    await page.locator("textarea").waitFor({ state: "attached" })
    if (words.startsWith("dad")) await page.mouse.click(700, 500)
    await page.keyboard.type(words, { delay: 60 })
    await page.locator(outline).getByText(words).waitFor()
  }
  expect(new URL(page.url()).hash).toBe("#/journal")
})
