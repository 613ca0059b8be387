/*
 * Measures how long a browser takes to fetch 20,000 rows for the first time, with its database in
 * memory, in its file system and in a private window. The page is built once into a temporary
 * folder and served by the test server. Each measurement opens it in a fresh browser context,
 * awaits a promise that the page keeps on its global object, and closes the context. Building,
 * seeding and the restart must be over before the first of them.
 */
import { mkdtemp, rm } from "node:fs/promises"
import { tmpdir } from "node:os"
import { join } from "node:path"
import { fileURLToPath } from "node:url"
import { type BrowserContext, chromium } from "playwright-core"
import { build } from "vite"
import { chromiumPath } from "../e2e/chromiumPath.ts"
import { createAccount, type TestAccount } from "../harness/testClient.ts"
import { startTestServer, type TestServer } from "../harness/testServer.ts"
import type { Figure } from "./figure.ts"
import { seedObjects } from "./seedObjects.ts"

const buildPage = (outDir: string) =>
  build({
    root: fileURLToPath(new URL("page", import.meta.url)),
    base: "/app/",
    configFile: false,
    logLevel: "error",
    build: { outDir, target: "es2023" },
    worker: { format: "es" },
  })

/** Each time with a new database. */
const firstSync = async (
  context: BrowserContext,
  server: TestServer,
  { cookie }: TestAccount,
  search = "",
) => {
  const [name = "", value = ""] = cookie.split("=")
  await context.addCookies([{ name, value, url: server.url }])
  const page = await context.newPage()
  await page.goto(`${server.url}/app/${search}`)
  const { ms, rows } = await page.evaluate(
    () => (globalThis as unknown as { firstSync: Promise<{ ms: number; rows: number }> }).firstSync,
  )
  await context.close()
  // 20,000 objects were seeded, so fewer rows mean that the sync ended early and its time would
  // look too good.
  if (rows < 20_000) throw new Error(`only ${rows} rows arrived`)
  return ms
}

export const run = async (): Promise<Figure[]> => {
  const folder = await mkdtemp(join(tmpdir(), "morvi-bench-"))
  const appDir = join(folder, "app")
  await buildPage(appDir)
  const server = await startTestServer({ appDir })
  const executablePath = chromiumPath()
  const browser = await chromium.launch({ executablePath })
  let profiles = 0
  // The counter gives profile-1, profile-2 and so on, so no run finds the database of the one
  // before.
  const newProfile = () =>
    chromium.launchPersistentContext(join(folder, `profile-${++profiles}`), { executablePath })
  try {
    const account = await createAccount(server, "Bench")
    seedObjects(server.store!, account, 20_000)
    await server.restart("own process")
    // The result is dropped: this run bears the cost of a cold server and browser, which would
    // otherwise fall on the in-memory run, the divisor of both ratios.
    await firstSync(await newProfile(), server, account)
    const inMemory = await firstSync(await newProfile(), server, account, "?memory")
    const inFile = await firstSync(await newProfile(), server, account)
    const inPrivate = await firstSync(await browser.newContext(), server, account)
    return [
      { name: "first sync of 20,000 rows in the browser, in memory", value: inMemory, unit: "ms" },
      { name: "the same in its file system", value: inFile, unit: "ms" },
      { name: "file system against memory", value: inFile / inMemory, unit: "×", limit: 2.5 },
      { name: "private window against memory", value: inPrivate / inMemory, unit: "×", limit: 2.5 },
    ]
  } finally {
    await browser.close()
    await server.close()
    await rm(folder, { recursive: true, force: true })
  }
}
