import { mkdtemp, rm } from "node:fs/promises"
import { tmpdir } from "node:os"
import { join } from "node:path"
import { chromium, type Page } from "playwright-core"
import { appDir, signIn, waitUntilSaved } from "../e2e/browser.ts"
import { chromiumPath } from "../e2e/chromiumPath.ts"
import { createAccount } from "../harness/testClient.ts"
import { startTestServer } from "../harness/testServer.ts"
import { type Figure, median } from "./figure.ts"
import { seedObjects } from "./seedObjects.ts"

/** As text, since it runs in the page before anything else. */
const watchFrames = `
const look = () => {
  if (document.querySelector("[data-first-page] li, [data-outline]")) globalThis.shownAt = performance.now()
  else requestAnimationFrame(look)
}
requestAnimationFrame(look)`

const shownAfter = async (page: Page, address: string): Promise<number> => {
  await page.addInitScript({ content: watchFrames })
  await page.goto(address)
  const shown = await page.waitForFunction(() => (globalThis as { shownAt?: number }).shownAt)
  return Number(await shown.jsonValue())
}

/** From the navigation to the first frame with notes, on a device that has opened them before. */
export const run = async (): Promise<Figure[]> => {
  const folder = await mkdtemp(join(tmpdir(), "morvi-bench-"))
  const server = await startTestServer({ appDir })
  const device = await chromium.launchPersistentContext(folder, {
    executablePath: chromiumPath(),
  })
  try {
    seedObjects(server.store!, await createAccount(server, "Bench"), 10_000)
    await server.restart("own process")
    await signIn(device, server, "Bench")
    const address = `${server.url}/app/?debug#/journal`
    const first = await device.newPage()
    await first.goto(address)
    await waitUntilSaved(first)
    await first.evaluate(() => navigator.serviceWorker.ready.then(() => {}))
    await first.close()
    const times: number[] = []
    for (let visit = 0; visit < 7; visit++) {
      const page = await device.newPage()
      times.push(await shownAfter(page, address))
      await waitUntilSaved(page)
      await page.close()
    }
    return [{ name: "journal with 10,000 objects", value: median(times), unit: "ms", limit: 700 }]
  } finally {
    await device.close()
    await server.close()
    await rm(folder, { recursive: true, force: true })
  }
}
