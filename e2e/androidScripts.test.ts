/*
 * Checks the page scripts that talk to an Android shell, in a browser where the test plays the
 * shell. What the scripts post is parsed into `heard`, and `take` removes messages by type, so an
 * expectation sees what has come since the one before. The other way round, the tests call the
 * `morvi` functions that the page offers. They share one page, and another is opened when a failed
 * test has closed the device.
 */
import { fileURLToPath } from "node:url"
import type { Page } from "playwright-core"
import { afterAll, beforeAll, expect, test } from "vitest"
import { openForAllTests } from "./beginAnew.ts"
import { openApp, openPage, type TestApp, waitUntilSaved } from "./browser.ts"

const scripts = ["appearance", "download", "navigation", "offline", "viewport"]

interface Message {
  readonly type: string
  readonly [field: string]: unknown
}

let app: TestApp
let page: Page
let heard: Message[] = []

/** All messages of this type since the last call. */
const take = (type: string): Message[] => {
  const taken = heard.filter(message => message.type === type)
  heard = heard.filter(message => message.type !== type)
  return taken
}

beforeAll(async () => {
  app = await openApp()
})
openForAllTests(async () => {
  heard = []
  const viewport = { width: 393, height: 852 }
  // This runs inside a `beforeEach`, where a current test exists. Without `isShared` the device
  // would be closed when that first test finishes, and the next ones would have to open their own.
  const device = await app.openDevice("Android", { viewport, isShared: true })
  await device.exposeFunction("hear", (text: string) => void heard.push(JSON.parse(text)))
  await device.addInitScript("globalThis.morviAndroid = { postMessage: text => hear(text) }")
  for (const name of scripts) {
    const path = fileURLToPath(new URL(`../public/native-a1/${name}.js`, import.meta.url))
    await device.addInitScript({ path })
  }
  // Opens a window without a press by the user.
  await device.addInitScript(
    "globalThis.morviDismissOverlay && open('https://example.org/unasked')",
  )
  page = await openPage(device)
  await waitUntilSaved(page)
  await page.locator("[data-first-sync]").waitFor({ state: "detached" })
  return device
})
afterAll(() => app.close())

test("the shell learns how the page looks, and only what is new", async () => {
  expect(take("appearance")).toEqual([{ type: "appearance", mode: "system", dark: false }])
  await page.evaluate(`{
    localStorage.setItem("plenk-os:theme", "dark")
    document.documentElement.classList.add("dark")
    morviReportAppearance()
  }`)
  // Nothing asks for a report this time, so the script has to notice the class by itself. One
  // `true` and one `false` are expected in all: a state already told isn't told again.
  await page.evaluate("document.documentElement.classList.remove('dark')")
  await expect
    .poll(() => heard.filter(({ type }) => type === "appearance").map(({ dark }) => dark))
    .toEqual([true, false])
})

test("a file that the page has made goes to the shell piece by piece", async () => {
  const save = (size: number) =>
    page.evaluate(`{
      const link = document.createElement("a")
      link.href = URL.createObjectURL(new Blob([new Uint8Array(${size}).fill(7)], { type: "a/b" }))
      link.download = "seven.bin"
      document.body.append(link)
      link.click()
      link.remove()
    }`)
  const nextStep = async () => {
    await expect.poll(() => heard.some(({ type }) => type === "attachment")).toBe(true)
    // Takes all waiting attachment messages but returns the first. That loses nothing as long as
    // the sender waits for an answer after each step.
    return take("attachment")[0]!
  }
  const ack = ({ id, seq }: Message, ok = true) =>
    page.evaluate(`morviAttachmentAck("${id}", ${seq}, ${ok})`)

  // One byte more than the 65,536 that a piece holds, so a second piece carries 1 byte. The steps
  // are then numbered 0 for the beginning, 1 and 2 for the pieces, and 3 for the end.
  await save(65_537)
  const begin = await nextStep()
  expect(begin).toMatchObject({ op: "begin", seq: 0, size: 65_537, name: "seven.bin", mime: "a/b" })
  // The first file still waits for its answer, so a second one is turned away rather than mixed
  // in.
  await save(1)
  expect(await nextStep()).toEqual({ type: "attachment", op: "busy" })
  // An answer with another id must not disturb the transfer, which goes on with the right one.
  await ack({ ...begin, id: "another" })
  await ack(begin)
  const pieces = [await nextStep()]
  await ack(pieces[0]!)
  pieces.push(await nextStep())
  await ack(pieces[1]!)
  expect(pieces.map(({ seq, data }) => [seq, Buffer.from(String(data), "base64").length])).toEqual([
    [1, 65_536],
    [2, 1],
  ])
  const end = await nextStep()
  expect(end).toMatchObject({ op: "end", seq: 3, id: begin.id })
  await ack(end)

  await save(0)
  const empty = await nextStep()
  await ack(empty, false)
  expect(await nextStep()).toEqual({ type: "attachment", op: "abort", id: empty.id })
})

test("links lead out of the page only when somebody presses them", async () => {
  await page.evaluate(`{
    const link = document.createElement("a")
    link.textContent = "Elsewhere"
    link.href = "https://example.org/a?b"
    link.style = "position: fixed; inset: 0 auto auto 0; z-index: 99"
    document.body.append(link)
  }`)
  await page.getByText("Elsewhere").click()
  await expect
    .poll(() => take("externalLink"))
    .toEqual([{ type: "externalLink", url: "https://example.org/a?b" }])
  // The link lies fixed over the top left corner of the shared page, where it could catch presses
  // in later tests.
  await page.evaluate("document.querySelector('body > a').remove()")
})

test("the back button closes what lies over the page", async () => {
  const dismiss = () => page.evaluate("morviDismissOverlay()")
  const told = () => take("webOverlay").map(({ open }) => open)
  // The page has told once already that nothing is open. Each call of `told` takes what it reads,
  // so the later polls see only newer changes.
  expect(told()).toEqual([false])
  expect(await dismiss()).toBe(false)
  await page.getByRole("button", { name: /^Show the sidebar/ }).click()
  await page.getByRole("dialog").waitFor()
  await expect.poll(told).toEqual([true])
  expect(await dismiss()).toBe(true)
  await page.getByRole("dialog").waitFor({ state: "detached" })
  await expect.poll(told).toEqual([false])
})

test("a web view that began without a size shows the whole page", async () => {
  const frame = page.locator('[data-slot="sidebar-wrapper"]')
  await page.evaluate("document.documentElement.dataset.morviApp = 'android'")
  await page.evaluate(
    "document.documentElement.style.setProperty('--morvi-viewport-height', '0px')",
  )
  expect((await frame.boundingBox())?.height).toBe(0)
  await page.setViewportSize({ width: 393, height: 500 })
  await expect.poll(async () => (await frame.boundingBox())?.height).toBe(500)
})

test("the storage of a web view is known to last once it has", async () => {
  // Each call starts a new worker, which shares no memory with the one before. So `restored` can
  // turn true only through what the first has left behind.
  const probe = () =>
    page.evaluate(`new Promise(resolve => {
      const worker = new Worker("/app/native-a1/storage-worker.js")
      worker.onmessage = ({ data }) => resolve(data)
      worker.postMessage(null)
    })`)
  expect(await probe()).toEqual({ ok: true, restored: false })
  expect(await probe()).toEqual({ ok: true, restored: true })
})
