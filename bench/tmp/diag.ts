/*
 * Builds the small page beside it, serves it from a test server with 20,000 seeded notes, and
 * opens it once per command line argument. Each argument is a query string that sets the page's
 * options, and the result is printed next to it.
 */
import { chromium } from "playwright-core"
import { build } from "vite"
import { createAccount } from "../../harness/testClient.ts"
import { startTestServer } from "../../harness/testServer.ts"
import { seedObjects } from "../seedObjects.ts"
const appDir = "/tmp/diag-app"
await build({ root: new URL(".", import.meta.url).pathname, base: "/app/", configFile: false, logLevel: "error", build: { outDir: appDir, emptyOutDir: true, target: "es2023", minify: false }, worker: { format: "es" } })
const server = await startTestServer({ appDir })
import { mkdtempSync } from "node:fs"
const account = await createAccount(server, "Bench")
seedObjects(server.store!, account, 20000)
await server.restart("own process")
for (const search of process.argv.slice(2)) {
  // A new profile for each argument, so that every run begins with an empty database.
  const context = await chromium.launchPersistentContext(mkdtempSync("/tmp/prof-"), { executablePath: "/usr/bin/chromium" })
  const [name = "", value = ""] = account.cookie.split("=")
  await context.addCookies([{ name, value, url: server.url }])
  const page = await context.newPage()
  if (process.env.LOG) page.on("console", m => console.log(m.text().slice(0, 260)))
  page.on("pageerror", e => console.log("ERR", e.message))
  await page.goto(`${server.url}/app/${search}`)
  // firstSync is a promise in the page; evaluate waits for it and brings back its value.
  const r = await page.evaluate(() => (globalThis as any).firstSync)
  console.log(search, JSON.stringify(r))
  await context.close()
}
await server.close(); process.exit()
