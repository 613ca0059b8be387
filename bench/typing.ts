/*
 * Measures typing, folding and zooming in an outline on a page built for this, in a real browser.
 * The page is built into a temporary folder and served, then driven through its global `bench`
 * object. Three fresh pages give an outline of 100 blocks, one of 5,000 and a plain document of
 * 5,000 paragraphs. The results become absolute times and ratios, which depend less on the speed
 * of the machine.
 */
import { mkdtemp, rm } from "node:fs/promises"
import { tmpdir } from "node:os"
import { join } from "node:path"
import { fileURLToPath } from "node:url"
import tailwindcss from "@tailwindcss/vite"
import react from "@vitejs/plugin-react"
import { type Browser, chromium, type Page } from "playwright-core"
import { build, preview } from "vite"
import { chromiumPath } from "../e2e/chromiumPath.ts"
import { type Figure, median } from "./figure.ts"

const pageFile = fileURLToPath(new URL("page/typing.html", import.meta.url))

/**
 * The root is the folder above this one, so the built page keeps its path bench/page/typing.html,
 * which `run` puts into the address.
 */
const buildPage = (outDir: string) =>
  build({
    root: fileURLToPath(new URL("..", import.meta.url)),
    configFile: false,
    logLevel: "error",
    publicDir: false,
    plugins: [react(), tailwindcss()],
    build: { outDir, emptyOutDir: true, target: "es2023", rolldownOptions: { input: pageFile } },
  })

/**
 * The functions of the page's `bench` object that may be called from here.
 */
type Tool = "showOutline" | "showPlain" | "editThird" | "foldTop" | "foldAll" | "zoomTo"

/**
 * The argument travels as JSON text. Left out, it becomes the word undefined, which is a valid
 * argument in the script too.
 */
const call = (page: Page, tool: Tool, argument?: unknown): Promise<number> =>
  page.evaluate(`bench.${tool}(${JSON.stringify(argument)})`)

/**
 * The browser counts these in seconds as running totals, so only the difference of two readings
 * tells anything.
 */
const work = new Set(["ScriptDuration", "RecalcStyleDuration", "LayoutDuration"])

/** What the page does about a key before it can be painted, in ms. */
const keyCost = async (page: Page, key: string): Promise<number> => {
  const devtools = await page.context().newCDPSession(page)
  await devtools.send("Performance.enable")
  const busy = async () => {
    const { metrics } = await devtools.send("Performance.getMetrics")
    const seconds = metrics.reduce((sum, { name, value }) => sum + (work.has(name) ? value : 0), 0)
    return seconds * 1000
  }
  const costs: number[] = []
  for (let round = 0; round < 40; round++) {
    const before = await busy()
    await page.keyboard.press(key)
    // The timeout set within the frame callback fires after that frame's style and layout, so
    // their cost is in the second reading.
    await page.evaluate("new Promise(done => requestAnimationFrame(() => setTimeout(done)))")
    costs.push((await busy()) - before)
  }
  // The first ten rounds warm up the page and are dropped; the median is of the other thirty.
  return median(costs.slice(10))
}

const settled = (page: Page) => page.waitForTimeout(500)

const measureOutline = async (page: Page, count: number) => {
  const open = await call(page, "showOutline", count)
  await settled(page)
  // The keys go to whatever has the focus, so editing has to start before keyCost.
  await call(page, "editThird")
  const letter = await keyCost(page, "x")
  const enter = await keyCost(page, "Enter")
  // Calls the tool with each step in turn, six times over, and takes one median of all calls. For
  // zoomTo the steps "b20" and null give twelve times, in and out mixed.
  const rounds = async (tool: Tool, ...steps: unknown[]) => {
    const times: number[] = []
    for (let round = 0; round < 6; round++) {
      for (const step of steps) {
        times.push(await call(page, tool, step))
        // Lets the page come to rest, so that late work of one call does not count for the next.
        await settled(page)
      }
    }
    return median(times)
  }
  const fold = await rounds("foldTop", null)
  const foldAll = await rounds("foldAll", null)
  const zoom = await rounds("zoomTo", "b20", null)
  return { open, letter, enter, fold, foldAll, zoom }
}

const measurePlain = async (page: Page, count: number) => {
  await call(page, "showPlain", count)
  await settled(page)
  return { letter: await keyCost(page, "x"), enter: await keyCost(page, "Enter") }
}

export const run = async (): Promise<Figure[]> => {
  const outDir = await mkdtemp(join(tmpdir(), "morvi-bench-"))
  await buildPage(outDir)
  // Port 0 lets the system pick a free one, which is why the address is read from the server
  // afterwards.
  const server = await preview({ configFile: false, build: { outDir }, preview: { port: 0 } })
  const url = `${server.resolvedUrls!.local[0]}bench/page/typing.html`
  let browser: Browser | undefined
  try {
    browser = await chromium.launch({ executablePath: chromiumPath() })
    const openPage = async () => {
      const page = await browser!.newPage({ viewport: { width: 1000, height: 900 } })
      await page.goto(url)
      return page
    }
    // A page of its own for each measurement, one after another, so that neither leftovers nor
    // parallel work disturb the ratios.
    const short = await measureOutline(await openPage(), 100)
    const long = await measureOutline(await openPage(), 5000)
    const plain = await measurePlain(await openPage(), 5000)
    const ms = (name: string, value: number, limit?: number): Figure => ({
      name,
      value,
      unit: "ms",
      ...(limit && { limit }),
    })
    // Compares two times of the same run. A limit of 0.5 asks that a letter in the outline cost no
    // more than half of one in the plain document.
    const ratio = (name: string, value: number, limit: number): Figure => ({
      name,
      value,
      unit: "×",
      limit,
    })
    return [
      ms("5,000 blocks, drawn for the first time", long.open, 200),
      ms("a letter among 5,000 blocks", long.letter),
      ratio(
        "the same against a plain document of 5,000 paragraphs",
        long.letter / plain.letter,
        0.5,
      ),
      ms("Enter among 5,000 blocks", long.enter),
      ratio("the same against a plain document", long.enter / plain.enter, 1 / 3),
      ms("folding 5,000 blocks away, or back", long.fold),
      ratio("the same against 100 blocks", long.fold / short.fold, 2),
      ms("folding or unfolding every one of them", long.foldAll),
      ratio("the same against 100 blocks", long.foldAll / short.foldAll, 2),
      ms("zooming into one of them, or out", long.zoom),
      ratio("the same against 100 blocks", long.zoom / short.zoom, 2),
    ]
  } finally {
    // The browser is still undefined here if its launch failed.
    await browser?.close()
    await server.close()
    await rm(outDir, { recursive: true, force: true })
  }
}
