import { mkdtemp, rm } from "node:fs/promises"
import { tmpdir } from "node:os"
import { join } from "node:path"
import { fileURLToPath } from "node:url"
import { type CDPSession, chromium, type Page } from "playwright-core"
import { createServer } from "vite"
import type { BlockSpec } from "../src/model/blocks/block.ts"
import type { TreeOp } from "../src/model/ops/treeOp.ts"
import type { CaretRequest } from "../src/model/store/outlineState.ts"
import { chromiumArgs, chromiumPath } from "./chromiumPath.ts"
import { compose } from "./fastHand.ts"

/** Functions that the page provides on `globalThis`. */
interface PageTools {
  readonly showSpecs: (specs: readonly BlockSpec[]) => void
  readonly readSpecs: () => BlockSpec[]
  readonly setEditing: (editing: { id: string; caret: CaretRequest }) => void
  readonly dispatch: (op: TreeOp) => unknown
}

/** The editor with an outline in the page's memory. */
export interface Playground {
  readonly page: Page
  readonly devtools: CDPSession
  readonly show: (specs: readonly BlockSpec[], id: string, caret?: CaretRequest) => Promise<void>
  readonly read: () => Promise<BlockSpec[]>
  /** Changes the outline without a key, like a menu or another device. */
  readonly dispatch: (op: TreeOp) => Promise<unknown>
  /** Types a text with an input method, for which the letters in `keys` are pressed. */
  readonly compose: (keys: string, text: string) => Promise<void>
  readonly close: () => Promise<void>
}

const inPage = <Argument, Result>(
  page: Page,
  run: (tools: PageTools, argument: Argument) => Result,
  argument: Argument,
): Promise<Result> => page.evaluate(`(${run})(playground, ${JSON.stringify(argument)})`)

/**
 * The address of the modules that the page has loaded. Any other address would load them a second
 * time.
 */
export const sources = `/@fs${fileURLToPath(new URL("../src", import.meta.url))}`

/** Moves carets and selections as on a Mac. */
export const asOnMac = ["--blink-settings=editingBehaviorType=0"]

export const openPlayground = async (
  query = "",
  browserOptions: string[] = [],
): Promise<Playground> => {
  // A folder for each server, since several test files start at the same time.
  const cacheDir = await mkdtemp(join(tmpdir(), "morvi-playground-"))
  const server = await createServer({
    cacheDir,
    root: fileURLToPath(new URL("../harness/pages", import.meta.url)),
    logLevel: "error",
    server: { port: 0, host: "127.0.0.1", hmr: false, watch: null },
  })
  await server.listen()
  const browser = await chromium.launch({
    executablePath: chromiumPath(),
    args: [...chromiumArgs, ...browserOptions],
  })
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
