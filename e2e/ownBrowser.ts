import { mkdtemp, rm } from "node:fs/promises"
import { tmpdir } from "node:os"
import { join } from "node:path"
import { type BrowserContext, type BrowserContextOptions, chromium } from "playwright-core"
import { openNetwork } from "../harness/network.ts"
import type { TestServer } from "../harness/testServer.ts"
import { chromiumArgs, chromiumPath } from "./chromiumPath.ts"

/**
 * A device whose browser is a separate process, which can be closed or killed and started again.
 */
export interface OwnBrowser {
  readonly context: BrowserContext
  /** Errors on its pages, except for requests that failed without a network. */
  readonly faults: string[]
  /** Elements that have moved although the user had done nothing. */
  readonly jumps: string[]
  setOffline(isOffline: boolean): Promise<void>
  /** Closes the browser normally, and starts it again. */
  restart(): Promise<void>
  /** Kills the browser, as in a power cut, and starts it again. */
  crash(): Promise<void>
  /** Closes the browser for good. */
  close(): Promise<void>
}

/**
 * Messages about a missing network, some of which only come when it is back. The sync client gives
 * no reason when a web socket doesn't open.
 */
const offlineFault =
  /net::ERR_|Failed to (fetch|connect)|The web socket closed|Socket closed unexpectedly|Sync error$/

/**
 * Longer than the half second for which browsers excuse movements after a key, since a busy machine
 * needs more.
 */
const watchLayout = `{
  let touchedAt = -Infinity
  const touch = () => { touchedAt = performance.now() }
  for (const type of ["keydown", "pointerdown", "pointerup"]) addEventListener(type, touch, true)
  new PerformanceObserver(list => {
    for (const { value, startTime, sources } of list.getEntries()) {
      // Smaller movements don't count, such as a mark that appears or tools that grow in their
      // corner.
      if (startTime < touchedAt + 3000 || value < 0.003) continue
      // This notice is allowed to move the text, as it says that some of it may be missing.
      if (document.querySelector("[data-offline-uncached-notice]")) continue
      const placeOf = ({ x, y, width, height }) => [x, y, width, height].map(Math.round).join(" ")
      const moved = sources.map(({ node, previousRect, currentRect }) =>
        [placeOf(previousRect), placeOf(currentRect), (node?.outerHTML ?? node?.textContent)?.slice(0, 150)].join(" | "))
      console.debug("layout jump", value, ...moved)
    }
  }).observe({ type: "layout-shift", buffered: true })
}`

export const openOwnBrowser = async (
  server: TestServer,
  { isWholeBrowser, ...options }: BrowserContextOptions & { readonly isWholeBrowser?: boolean },
): Promise<OwnBrowser> => {
  const network = await openNetwork(server.port)
  const profile = await mkdtemp(join(tmpdir(), "morvi-browser-"))
  const faults: string[] = []
  const jumps: string[] = []
  let offline = false
  let wasOffline = false

  const start = async (): Promise<BrowserContext> => {
    const started = await chromium.launchPersistentContext(profile, {
      ...options,
      baseURL: network.url,
      executablePath: chromiumPath(isWholeBrowser),
      args: chromiumArgs,
      offline,
    })
    started.setDefaultTimeout(45_000)
    started.on("weberror", fault => faults.push(String(fault.error().stack)))
    started.on("console", message => {
      const text = message.text()
      if (text.startsWith("layout jump")) jumps.push(text)
      else if (message.type() === "error" && !(wasOffline && offlineFault.test(text))) {
        faults.push(text)
      }
    })
    await started.addInitScript(watchLayout)
    return started
  }
  let context = await start()

  const kill = async () => {
    const devtools = await context.browser()!.newBrowserCDPSession()
    const { processInfo } = await devtools.send("SystemInfo.getProcessInfo")
    const hasEnded = context.waitForEvent("close")
    process.kill(processInfo.find(({ type }) => type === "browser")!.id, "SIGKILL")
    await hasEnded
  }
  return {
    get context() {
      return context
    },
    faults,
    jumps,
    setOffline: async next => {
      offline = next
      wasOffline = true
      // The browser's own setting leaves open connections as they are.
      if (offline) network.cut()
      else network.restore()
      await context.setOffline(next)
    },
    restart: async () => {
      // Closed one by one, since the browser would otherwise end without telling its pages.
      for (const page of context.pages()) await page.close()
      await context.close()
      context = await start()
    },
    crash: async () => {
      await kill()
      context = await start()
    },
    close: async () => {
      await context.close()
      network.close()
      await rm(profile, { recursive: true, force: true, maxRetries: 5 })
    },
  }
}
