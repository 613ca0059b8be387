import { type ChildProcess, spawn } from "node:child_process"
import { cp, mkdtemp, readFile, rm, writeFile } from "node:fs/promises"
import { createServer } from "node:http"
import type { AddressInfo } from "node:net"
import { tmpdir } from "node:os"
import { join } from "node:path"
import { chromium } from "playwright-core"
import { appDir, signIn, waitUntilSaved } from "../e2e/browser.ts"
import { chromiumPath } from "../e2e/chromiumPath.ts"
import { createAccount } from "../harness/testClient.ts"
import { startTestServer } from "../harness/testServer.ts"
import { pause } from "../src/shared/lib/pause.ts"
import { type Figure, median } from "./figure.ts"
import { seedObjects } from "./seedObjects.ts"

/** The page itself tells when it shows notes. */
const watchFrames = (listener: string) => `<script>
const look = () => {
  const shownAt = performance.now()
  if (!document.querySelector("[data-first-page] li, [data-outline]")) requestAnimationFrame(look)
  else setTimeout(() => { new Image().src = "${listener}/?ms=" + shownAt }, 200)
}
requestAnimationFrame(look)
</script>`

const startBrowser = async (profile: string): Promise<{ browser: ChildProcess; tools: string }> => {
  const flags = ["--headless=new", "--no-sandbox", "--no-first-run", "--remote-debugging-port=0"]
  const browser = spawn(chromiumPath(), [...flags, `--user-data-dir=${profile}`, "about:blank"], {
    stdio: ["ignore", "ignore", "pipe"],
  })
  const tools = await new Promise<string>(resolve => {
    let log = ""
    browser.stderr?.on("data", text => {
      log += text
      const [, host] = /DevTools listening on ws:\/\/([^/]+)/.exec(log) ?? []
      if (host) resolve(`http://${host}`)
    })
  })
  return { browser, tools }
}

/**
 * From the navigation to the first frame with notes, on a device that has opened them before. Nothing
 * is attached to the measured tabs: with developer tools at hand the browser keeps a stack trace of
 * every error made, which costs the start some 200 ms.
 */
export const run = async (): Promise<Figure[]> => {
  const folder = await mkdtemp(join(tmpdir(), "morvi-bench-"))
  let tell = (_ms: number) => {}
  const listener = createServer(({ url = "" }, answer) => {
    answer.end()
    const ms = new URLSearchParams(url.slice(2)).get("ms")
    if (ms) tell(Number(ms))
  })
  await new Promise<void>(resolve => listener.listen(0, "127.0.0.1", resolve))
  const watch = watchFrames(`http://127.0.0.1:${(listener.address() as AddressInfo).port}`)
  const watchedApp = join(folder, "app")
  // The server would rather send the compressed page.
  const filter = (path: string) => !/index\.html\.\w+$/.test(path)
  await cp(appDir, watchedApp, { recursive: true, filter })
  const page = join(watchedApp, "index.html")
  await writeFile(page, (await readFile(page, "utf8")).replace("<head>", `<head>${watch}`))

  const server = await startTestServer({ appDir: watchedApp })
  const { browser, tools } = await startBrowser(join(folder, "profile"))
  try {
    seedObjects(server.store!, await createAccount(server, "Bench"), 10_000)
    await server.restart("own process")
    const address = `${server.url}/app/?debug#/journal`
    const attached = await chromium.connectOverCDP(tools)
    const device = attached.contexts()[0]!
    await signIn(device, server, "Bench")
    const first = await device.newPage()
    await first.goto(address)
    await waitUntilSaved(first)
    await first.evaluate(() => navigator.serviceWorker.ready.then(() => {}))
    await first.close()
    await attached.close()

    const times: number[] = []
    for (let visit = 0; visit < 9; visit++) {
      const shown = new Promise<number>(resolve => {
        tell = resolve
      })
      const opened = await fetch(`${tools}/json/new?${encodeURIComponent(address)}`, {
        method: "PUT",
      })
      const { id } = (await opened.json()) as { id: string }
      // A tab in the background draws no frames.
      await fetch(`${tools}/json/activate/${id}`)
      times.push(await shown)
      // Each visit finds the browser at rest: the page works on for a moment after its first frame.
      await pause(1000)
      await fetch(`${tools}/json/close/${id}`)
      await pause(1000)
    }
    return [{ name: "journal with 10,000 objects", value: median(times), unit: "ms", limit: 700 }]
  } finally {
    browser.kill()
    await server.close()
    listener.close()
    await rm(folder, { recursive: true, force: true, maxRetries: 5 })
  }
}
