/*
 * Sends paste events to a real page and checks which text arrives, what gets loaded and how much
 * work it costs. One playground serves the whole run; `paste` resets it to a single block holding
 * "a", dispatches the event, then types "z". An expected string such as "abz" therefore reads as
 * the old text, the pasted part, and a letter showing that the caret ended up behind it.
 */
import { afterAll, expect, test } from "vitest"
import type { BlockKind } from "../src/model/blocks/blockKinds.ts"
import { openForAllTests } from "./beginAnew.ts"
import { openPlayground, type Playground } from "./playground.ts"

let playground: Playground

openForAllTests(async () => {
  playground = await openPlayground()
  return playground.page.context()
})

afterAll(() => playground?.close())

/** Pastes after "a", types another letter, and returns the text of the first block. */
const paste = async (
  flavours: Readonly<Record<string, string>>,
  kind?: BlockKind,
): Promise<string> => {
  const content = [{ type: "text", text: "a" }] as const
  await playground.show([{ id: "a", content, ...(kind && { kind }) }], "a")
  await playground.page.evaluate(all => {
    const clipboardData = new DataTransfer()
    // The transfer is filled inside the page, since only plain data crosses `evaluate`. A scripted
    // event inserts nothing by itself, so new text comes from the page's own handler.
    for (const [type, text] of Object.entries(all)) clipboardData.setData(type, text)
    const event = new ClipboardEvent("paste", { clipboardData, bubbles: true, cancelable: true })
    document.activeElement!.dispatchEvent(event)
  }, flavours)
  await playground.page.keyboard.type("z")
  const [block] = await playground.read()
  return block!.content.map(node => (node.type === "text" ? node.text : "\n")).join("")
}

test("nothing that is pasted runs or loads", async () => {
  const { page } = playground
  const happened: string[] = []
  page.on("dialog", dialog => {
    happened.push(dialog.message())
    void dialog.dismiss()
  })
  page.on("request", request => happened.push(request.url()))
  const html = `<a href="javascript:alert(1)">b</a><a href="https://e.com/">c</a>
    <img src="https://e.com/spy.png" width="1" onerror="alert(2)"><svg onload="alert(3)"></svg>
    <script>alert(4)</script><iframe src="javascript:alert(5)"></iframe>
    <style>@import "https://e.com/spy.css"</style>`
  // Both link texts stay, and white space between the elements may remain before the "z".
  expect(await paste({ "text/plain": "b", "text/html": html })).toMatch(/^abc\s*z$/)
  expect(await page.locator('[href^="javascript"]').count()).toBe(0)
  // This JSON breaks off in the middle, so the plain "b" has to be used instead.
  const broken = { "text/plain": "b", "application/x-plenk-os-blocks": '{"blocks":[{"content":' }
  expect(await paste(broken)).toBe("abz")
  expect(happened).toEqual([])
})

test("a raised digit that is pasted into a line stays one", async () => {
  const html = "<p>in 1847<sup>3</sup></p>"
  expect(await paste({ "text/plain": "in 18473", "text/html": html })).toBe("ain 1847³z")
})

test("the empty lines that a mail copies behind a word stay out", async () => {
  const html = "<span>b</span><div><br></div>"
  expect(await paste({ "text/plain": "b", "text/html": html })).toBe("abz")
})

/** Seconds of processor time, which other work on the machine doesn't lengthen. */
const workOfPage = async (): Promise<number> => {
  const { metrics } = await playground.devtools.send("Performance.getMetrics")
  return metrics.find(({ name }) => name === "ProcessTime")!.value
}

test("a line of megabytes is pasted and edited without standing still", async () => {
  await playground.devtools.send("Performance.enable")
  // Each of these once took minutes: the first as a single long word, the others as a million
  // elements.
  const lines = ["31415926".repeat(4e5), "https://e.com/a ".repeat(2e5), "**a** b ".repeat(4e5)]
  for (const line of lines) {
    const before = await workOfPage()
    // Each line has 3.2 million characters, and the 2 are the "a" and the "z". Asterisks count
    // too, so they must stay in the text.
    expect((await paste({ "text/plain": line })).length).toBe(line.length + 2)
    const work = (await workOfPage()) - before
    expect(work, line.slice(0, 20)).toBeLessThan(15)
  }
})

test("a text that no row could hold is refused while the clipboard still has it", async () => {
  // 16 characters times 3e5 make 4.8 million, more than the lines accepted above. Refused means
  // that nothing is inserted, not a shortened part.
  const log = "a line of a log\n".repeat(3e5)
  expect(await paste({ "text/plain": log.replaceAll("\n", " ") })).toBe("az")
  expect(await paste({ "text/plain": log }, "code")).toBe("az")
  const shown = await playground.page.locator('[data-block-editor="a"]').innerText()
  expect(shown.trim()).toBe("az")
})
