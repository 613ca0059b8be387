/** How the tabs of one browser share the files of the database, tried with nothing but SQLite. */
import { once } from "node:events"
import { readFile } from "node:fs/promises"
import { createServer } from "node:http"
import type { AddressInfo } from "node:net"
import { chromium, type Page } from "playwright-core"
import { expect, test } from "vitest"
import { quickDatabaseFiles } from "../scripts/quickDatabaseFiles.ts"
import { chromiumArgs, chromiumPath } from "./chromiumPath.ts"

/**
 * Runs one statement for each message. With `writes`, the worker hangs as soon as it has written so many
 * pages of the database.
 */
const worker = `
import createModule from "/dist/wa-sqlite.mjs"
import { Factory } from "/src/sqlite-api.js"
import { OPFSCoopSyncVFS } from "/src/examples/OPFSCoopSyncVFS.js"

const open = async () => {
  const module = await createModule()
  const sqlite = Factory(module)
  sqlite.vfs_register(await OPFSCoopSyncVFS.create("files", module), true)
  return { sqlite, file: await sqlite.open_v2("shared.db") }
}
const opening = open()

const hangAfter = (writes, tell) => {
  const { write } = FileSystemSyncAccessHandle.prototype
  FileSystemSyncAccessHandle.prototype.write = function (page, place) {
    const isOfDatabase = page.length === 4096 && place.at % 4096 === 0
    if (isOfDatabase && writes-- === 0) {
      tell("hangs")
      for (;;);
    }
    return write.call(this, page, place)
  }
}

onmessage = async ({ data: { sql, writes } }) => {
  const { sqlite, file } = await opening
  if (writes) hangAfter(writes, postMessage)
  const rows = []
  const run = () => sqlite.exec(file, sql, row => rows.push(row.join()))
  await navigator.locks.request("statement", run).catch(error => rows.push(String(error)))
  postMessage(rows.join())
}`

/**
 * Gives each page a worker and a function that sends it one request. The function replaces the
 * message handler each time, so a second request must wait until the first is answered.
 */
const startPage = `<script type="module">
  const worker = new Worker("/worker.js", { type: "module" })
  globalThis.run = request => new Promise(resolve => {
    worker.onmessage = ({ data }) => resolve(data)
    worker.postMessage(request)
  })
</script>`

/**
 * Serves the files of the SQLite package as they are, except for the one that shares the files
 * between tabs. That one first goes through the project's own transform, so the test runs the
 * changed code.
 */
const readModule = async (path: string): Promise<string | Buffer> => {
  const file = new URL(`../node_modules/@journeyapps/wa-sqlite${path}`, import.meta.url)
  if (!path.endsWith("/OPFSCoopSyncVFS.js")) return readFile(file)
  const transform = quickDatabaseFiles().transform as unknown as (
    code: string,
    id: string,
  ) => { code: string }
  return transform(await readFile(file, "utf8"), path).code
}

/**
 * A file that can't be read is answered with empty text instead of an error, so a stray request of
 * the browser doesn't end in an unhandled rejection.
 */
const server = createServer(async ({ url = "/" }, answer) => {
  const type =
    url === "/" ? "text/html" : url.endsWith(".wasm") ? "application/wasm" : "text/javascript"
  answer.setHeader("content-type", type)
  if (url === "/") answer.end(startPage)
  else if (url === "/worker.js") answer.end(worker)
  else answer.end(await readModule(url).catch(() => ""))
})

test("a tab undoes what another tab had half written when it was ended", async () => {
  // Port 0 lets the system choose a free one; openTab reads the number from the server, so it must
  // be listening first.
  server.listen(0, "localhost")
  await once(server, "listening")
  // With an empty path Playwright creates a temporary profile. Its tabs share the storage of one
  // origin, and thus the database.
  const device = await chromium.launchPersistentContext("", {
    executablePath: chromiumPath(),
    args: chromiumArgs,
  })
  const openTab = async () => {
    const tab = await device.newPage()
    await tab.goto(`http://localhost:${(server.address() as AddressInfo).port}`)
    return tab
  }
  // With the default of 0 the worker's write function stays as it is.
  const run = (tab: Page, sql: string, writes = 0) =>
    tab.evaluate(
      request => (globalThis as unknown as { run(request: object): Promise<string> }).run(request),
      { sql, writes },
    )
  const stays = await openTab()
  // Each text has 200 characters, from 100 random bytes, so 1000 rows need at least 200,000 bytes
  // or about 49 pages of 4096. An update of all rows thus writes far more pages than the test lets
  // through.
  await run(
    stays,
    `CREATE TABLE lines (id INTEGER PRIMARY KEY, version, text);
    INSERT INTO lines SELECT value, 1, hex(randomblob(100))
    FROM json_each('[${Array.from({ length: 1000 }, (_, index) => index)}]')`,
  )
  // The result "1000,1,1" means that all rows are there and none has the new version.
  const versions = "SELECT count(*), min(version), max(version) FROM lines"
  // The worker lets this many database pages through and hangs at the next: with 1 it stops at the
  // second page, with 5 at the sixth. Both leave the file with a mixture of old and new pages.
  for (const writes of [1, 5]) {
    const ends = await openTab()
    expect(await run(ends, versions)).toBe("1000,1,1")
    expect(await run(stays, versions)).toBe("1000,1,1")
    const change = "UPDATE lines SET version = 2, text = hex(randomblob(120))"
    expect(await run(ends, change, writes)).toBe("hangs")
    // The hanging worker still holds the lock named "statement". Closing the tab ends the worker
    // and releases the lock, without which the next statement would wait forever.
    await ends.close()
    // The old version in all rows shows that the tab that stays has undone the other's pages. The
    // next round relies on this state.
    expect(await run(stays, versions)).toBe("1000,1,1")
    // Right counts don't prove a sound file, so SQLite also checks its own structure.
    expect(await run(stays, "PRAGMA integrity_check")).toBe("ok")
  }
  await device.close()
  server.close()
})
