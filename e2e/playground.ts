import { mkdtemp, rm } from "node:fs/promises"
import { tmpdir } from "node:os"
import { join } from "node:path"
import { fileURLToPath } from "node:url"
import { type CDPSession, chromium, type Page } from "playwright-core"
import { createServer } from "vite"
import type { BlockSpec } from "../src/model/blocks/block.ts"
import type { TreeOp } from "../src/model/ops/treeOp.ts"
import type { CaretRequest } from "../src/model/store/outlineState.ts"
import { chromiumPath } from "./chromiumPath.ts"
import { compose } from "./fastHand.ts"

/** What the page offers on `globalThis`. */
interface PageTools {
  readonly showSpecs: (specs: readonly BlockSpec[]) => void
  readonly readSpecs: () => BlockSpec[]
  readonly setEditing: (editing: { id: string; caret: CaretRequest }) => void
  readonly dispatch: (op: TreeOp) => unknown
}

/** The editor in an outline that lives in the memory of the page. */
export interface Playground {
  readonly page: Page
  readonly devtools: CDPSession
  readonly show: (specs: readonly BlockSpec[], id: string, caret?: CaretRequest) => Promise<void>
  readonly read: () => Promise<BlockSpec[]>
  /** Changes the outline without a key, as a menu or another device does. */
  readonly dispatch: (op: TreeOp) => Promise<unknown>
  /** Writes a text with an input method, by way of what is on the keys. */
  readonly compose: (keys: string, text: string) => Promise<void>
  readonly close: () => Promise<void>
}

const inPage = <Argument, Result>(
  page: Page,
  run: (tools: PageTools, argument: Argument) => Result,
  argument: Argument,
): Promise<Result> => page.evaluate(`(${run})(playground, ${JSON.stringify(argument)})`)

/** Where the page has the application's modules from; it would have a second one from elsewhere. */
export const sources = `/@fs${fileURLToPath(new URL("../src", import.meta.url))}`

/** Carets and selections move as they do on a Mac. */
export const asOnMac = ["--blink-settings=editingBehaviorType=0"]

export const openPlayground = async (
  query = "",
  browserOptions: string[] = [],
): Promise<Playground> => {
  // Several test files start at once, and two servers must not prepare packages in one folder.
  const cacheDir = await mkdtemp(join(tmpdir(), "morvi-playground-"))
  const server = await createServer({
    cacheDir,
    root: fileURLToPath(new URL("../harness/pages", import.meta.url)),
    logLevel: "error",
    server: { port: 0, host: "127.0.0.1", hmr: false, watch: null },
  })
  await server.listen()
  const browser = await chromium.launch({ executablePath: chromiumPath(), args: browserOptions })
  const page = await browser.newPage({ locale: "en-US" })
  await page.goto(`${server.resolvedUrls!.local[0]}editor.html${query}`, { timeout: 100_000 })
  await page.waitForSelector("[data-block-id]")
  const devtools = await page.context().newCDPSession(page)
  return {
    page,
    devtools,
    show: async (specs, id, caret = "end") => {
      await inPage(page, (tools, given) => tools.showSpecs(given), specs)
      await inPage(page, (tools, given) => tools.setEditing(given), { id, caret })
    },
    read: () => inPage(page, tools => tools.readSpecs(), null),
    dispatch: op => inPage(page, (tools, given) => void tools.dispatch(given), op),
    compose: (keys, text) => compose(devtools, keys, text),
    close: async () => {
      await browser.close()
      await server.close()
      await rm(cacheDir, { recursive: true, force: true })
    },
  }
}
