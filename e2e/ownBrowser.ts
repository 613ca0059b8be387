import { mkdtemp, rm } from "node:fs/promises"
import { tmpdir } from "node:os"
import { join } from "node:path"
import { type BrowserContext, type BrowserContextOptions, chromium } from "playwright-core"
import { openNetwork } from "../harness/network.ts"
import type { TestServer } from "../harness/testServer.ts"
import { chromiumPath } from "./chromiumPath.ts"

/** A device whose browser is a process of its own: it can be closed or die, and start again. */
export interface OwnBrowser {
  readonly context: BrowserContext
  /** What went wrong in any of its pages, but for requests without a network. */
  readonly faults: string[]
  /** What moved on them without anybody having asked for it. */
  readonly jumps: readonly string[]
  setOffline(isOffline: boolean): Promise<void>
  /** Closes the browser as a person does, and opens it again. */
  restart(): Promise<void>
  /** Kills the browser, as a power cut does, and opens it again. */
  crash(): Promise<void>
  /** Closes it for good. */
  close(): Promise<void>
}

/**
 * What pages say of a missing network, some of it only when it is there again. The sync client gives no
 * reason for a web socket that didn't open.
 */
const offlineFault =
  /net::ERR_|Failed to (fetch|connect)|The web socket closed|Socket closed unexpectedly|Sync error$/

/** The browser allows half a second for an answer to a key; a busy machine needs more. */
const watchLayout = `{
  let touchedAt = -Infinity
  const touch = () => { touchedAt = performance.now() }
  for (const type of ["keydown", "pointerdown", "pointerup"]) addEventListener(type, touch, true)
  new PerformanceObserver(list => {
    for (const { value, startTime, sources } of list.getEntries()) {
      // A mark or the page's tools that grow in their corner are less.
      if (startTime < touchedAt + 3000 || value < 0.003) continue
      // It has to say that without a connection the text may lack something.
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
  options: BrowserContextOptions,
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
      executablePath: chromiumPath(),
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
      // The browser alone would leave open connections as they are.
      if (offline) network.cut()
      else network.restore()
      await context.setOffline(next)
    },
    restart: async () => {
      // Driven as it is here, the browser alone would end without a word to its pages.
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
