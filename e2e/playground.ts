import { fileURLToPath } from "node:url"
import tailwindcss from "@tailwindcss/vite"
import react from "@vitejs/plugin-react"
import { type CDPSession, chromium, type Page } from "playwright-core"
import { createServer } from "vite"
import type { BlockSpec } from "../src/model/blocks/block.ts"
import type { CaretPlace } from "../src/model/store/outlineState.ts"
// @ts-expect-error: a plain script without types
import { findChromium } from "../scripts/findChromium.mjs"

/** What the page offers on `globalThis`. */
interface PageTools {
  readonly showSpecs: (specs: readonly BlockSpec[]) => void
  readonly readSpecs: () => BlockSpec[]
  readonly setEditing: (editing: { id: string; caret: CaretPlace }) => void
}

/** The editor in an outline that lives in the memory of the page. */
export interface Playground {
  readonly page: Page
  readonly devtools: CDPSession
  readonly show: (specs: readonly BlockSpec[], id: string, caret?: CaretPlace) => Promise<void>
  readonly read: () => Promise<BlockSpec[]>
  readonly close: () => Promise<void>
}

const inPage = <Argument, Result>(
  page: Page,
  run: (tools: PageTools, argument: Argument) => Result,
  argument: Argument,
): Promise<Result> => page.evaluate(`(${run})(playground, ${JSON.stringify(argument)})`)

export const openPlayground = async (query = ""): Promise<Playground> => {
  const server = await createServer({
    configFile: false,
    root: fileURLToPath(new URL("../src", import.meta.url)),
    logLevel: "error",
    plugins: [react(), tailwindcss()],
    server: { port: 0, host: "127.0.0.1", hmr: false, watch: null },
  })
  await server.listen()
  const browser = await chromium.launch({ executablePath: findChromium() })
  const page = await browser.newPage({ locale: "en-US" })
  await page.goto(`${server.resolvedUrls!.local[0]}editor/playground.html${query}`)
  await page.waitForSelector("[data-block-id]")
  return {
    page,
    devtools: await page.context().newCDPSession(page),
    show: async (specs, id, caret = "end") => {
      await inPage(page, (tools, given) => tools.showSpecs(given), specs)
      await inPage(page, (tools, given) => tools.setEditing(given), { id, caret })
    },
    read: () => inPage(page, tools => tools.readSpecs(), null),
    close: async () => {
      await browser.close()
      await server.close()
    },
  }
}
