import { type CDPSession, chromium, type Page } from "playwright-core"
import { inject } from "vitest"
import type { BlockSpec } from "../src/model/blocks/block.ts"
import type { TreeOp } from "../src/model/ops/treeOp.ts"
import type { CaretRequest } from "../src/model/store/outlineState.ts"
import { afterFailedTests } from "./beginAnew.ts"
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

/** Moves carets and selections as on a Mac. */
export const asOnMac = ["--blink-settings=editingBehaviorType=0"]

/** `address` is one of the files in harness/pages, with its query. */
export const openPlayground = async (
  address = "editor.html",
  browserOptions: string[] = [],
): Promise<Playground> => {
  const browser = await chromium.launch({
    executablePath: chromiumPath(),
    args: [...chromiumArgs, ...browserOptions],
  })
  const forget = afterFailedTests(() => browser.close())
  const page = await browser.newPage({ locale: "en-US", reducedMotion: "reduce" })
  // The first page waits until the pages are built.
  await page.goto(inject("pagesUrl") + address, { timeout: 100_000 })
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
    close: () => {
      forget()
      return browser.close()
    },
  }
}
