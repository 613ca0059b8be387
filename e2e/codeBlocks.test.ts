/** Code, formulas and diagrams: highlighted, drawn while they are typed, and shown safely. */
import { afterAll, beforeAll, expect, test } from "vitest"
import { openApp, openNote, type TestApp, writeLine } from "./browser.ts"
import { openWithNotes } from "./seedNotes.ts"

let app: TestApp

beforeAll(async () => {
  app = await openApp()
})

// `app` is still unset if opening it failed, and the question mark keeps that first error from
// being followed by a second one.
afterAll(() => app?.close())

const code = (lang: string, text: string, props = {}) => ({
  kind: "code",
  content: [{ type: "text", text }],
  props: { lang, ...props },
})

/**
 * The ending .invalid is reserved and never leads to a server, so a request to it can't reach
 * anybody, but the page still reports it as an event.
 */
const stranger = "https://stranger.invalid"

/**
 * Tries two ways to the outside: a style in the settings of the diagram, and an image with a
 * handler in the label of a node.
 */
const hostileMermaid = `%%{init: {"themeCSS": "* { background: url(${stranger}/a) }"}}%%
flowchart LR
  A["<img src=${stranger}/b onerror=alert(1)>One"] --> B[Two]`

/**
 * Raw SVG within TikZ, with an image, a click handler, and a fill that hides its address behind a
 * harmless first one.
 */
const hostileTikz = `\\special{dvisvgm:raw <image href='${stranger}/c'/><rect onclick='alert(1)'
fill='url(#a) url(${stranger}/d)'/>}\\draw (0,0) circle (1);`

test("code has colours, and drawings follow what is written and ask nobody outside", async () => {
  const { device, ids } = await openWithNotes(app, "Tom", [{ title: "Week" }])
  device.setDefaultTimeout(60_000)
  const page = await openNote(device, ids.Week)
  const outside: string[] = []
  // Listens before the blocks are pasted, so that requests from the very first drawing count, too.
  page.on("request", request => {
    if (request.url().startsWith(stranger)) outside.push(request.url())
  })
  await writeLine(page, "")
  const blocks = [
    code("python", Array.from({ length: 21 }, (_, line) => `print(${line})`).join("\n")),
    code("mermaid", "flowchart LR\n  Seed --> Tree", { codeView: "both" }),
    code("mermaid", hostileMermaid),
    code("tikz", hostileTikz),
    code("tikz", "\\nonsense"),
    code("math", "x^2"),
  ]
  // Pastes all blocks with one made-up event, without the clipboard of the system. Their order in
  // the list gives the numbers for `box`.
  await page.evaluate(all => {
    const clipboardData = new DataTransfer()
    const text = JSON.stringify({ version: 1, blocks: all })
    clipboardData.setData("application/x-plenk-os-blocks", text)
    const event = new ClipboardEvent("paste", { clipboardData, bubbles: true, cancelable: true })
    document.querySelector(".ProseMirror")!.dispatchEvent(event)
  }, blocks)

  const box = (index: number) => page.locator('[data-kind="code"]').nth(index)
  await box(0).locator(".hljs-number").first().waitFor()
  await box(0).getByRole("button", { name: "Show all 21 lines" }).click()
  await box(0).getByRole("button", { name: "Show less" }).waitFor()

  await box(1).locator("svg").getByText("Tree").first().waitFor()
  await box(1).locator("pre").click()
  // Selects the code and collapses the selection to its end. An arrow without a target can't be
  // drawn, so the message appears while the last good drawing stays. “Fruit” then completes the
  // line to “Seed --> Tree --> Fruit”.
  await page.keyboard.press("Control+a")
  await page.keyboard.press("ArrowRight")
  await page.keyboard.type(" -->")
  await box(1).getByText("This can’t be drawn").waitFor()
  expect(await box(1).locator("[data-code-diagram] svg").count()).toBe(1)
  await page.keyboard.type(" Fruit")
  await box(1).locator("svg").getByText("Fruit").first().waitFor()

  await box(3).locator("[data-tikz] svg path").first().waitFor()
  await box(4).getByText("Undefined control sequence").waitFor()
  await box(5).locator(".katex").first().waitFor()
  expect(await page.locator("[data-code-diagram] :is(img, image, [onclick])").count()).toBe(0)
  expect(outside).toEqual([])
}, 120_000)
