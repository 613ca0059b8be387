import type { Page } from "playwright-core"
import { afterAll, beforeAll, expect, test, vi } from "vitest"
import {
  accessProblems,
  collectErrors,
  goTo,
  openApp,
  openNote,
  type TestApp,
  titleField,
  waitUntilSaved,
  writeLine,
} from "./browser.ts"
import { openWithNotes, shareDevice } from "./seedNotes.ts"

let app: TestApp

beforeAll(async () => {
  app = await openApp()
})
afterAll(() => app.close())

const showNotes = shareDevice(() => app)

const countOf = (page: Page) => page.locator("[data-graph-count]").textContent()

const openGraph = async (page: Page) => {
  // Ready once the first sync is complete.
  await page.locator("[data-graph-ready=true]").waitFor()
  // The button in the hint would cover the notes.
  await page.getByRole("button", { name: "Got it" }).click()
}

/** Without the places of earlier notes, and with the hint for new users, as on a new device. */
const goToGraph = async (page: Page) => {
  await page.evaluate(() => {
    for (const key of Object.keys(localStorage)) {
      if (/^plenk-os:(graph-positions|hint)/.test(key)) localStorage.removeItem(key)
    }
  })
  await goTo(page, "/graph")
  await openGraph(page)
}

const chooseShape = async (page: Page, shape: string) => {
  await page.getByRole("button", { name: "Graph settings" }).click()
  await page.getByRole("radio", { name: shape }).click()
  await page.keyboard.press("Escape")
}

/** The layout has come to rest when it stores the positions of the notes. */
const places = async (page: Page, shape = ""): Promise<Record<string, readonly number[]>> => {
  const stored = `localStorage["plenk-os:graph-positions${shape}"]`
  await expect.poll(() => page.evaluate(stored)).toBeTruthy()
  return page.evaluate(`JSON.parse(${stored}).p`)
}

test("a link that is written appears in the graph, and a note opens from there", async () => {
  const { device, page: graph, ids } = await showNotes([{ title: "Island" }, { title: "Bridge" }])
  const errors = collectErrors(graph)
  await goToGraph(graph)
  const before = await countOf(graph)
  expect(before).toMatch(/notes · 0 links/)

  const note = await openNote(device, ids.Island)
  await titleField(note).waitFor()
  await writeLine(note, "over the [[Bridge")
  await note.locator("[data-suggest]").getByText("Bridge", { exact: true }).first().click()
  await waitUntilSaved(note)
  await expect.poll(() => countOf(graph)).toBe(before!.replace("0 links", "1 link"))

  await graph.bringToFront()
  await graph.getByRole("button", { name: "Find" }).click()
  await graph.keyboard.type("isl")
  await graph.getByRole("option", { name: "Island" }).click()
  await graph.locator("[data-right-panel]").getByText("over the").waitFor()
  // The graph has the focus, so Escape works there, and the button's tooltip is gone.
  const hasKeys = graph.getByRole("application").evaluate(it => it === document.activeElement)
  expect(await hasKeys).toBe(true)
  expect(await graph.getByRole("tooltip").count()).toBe(0)
  expect(Object.keys(await places(graph))).toContain(ids.Island)
  expect(await accessProblems(graph)).toEqual([])

  // The worker of the closed graph has ended.
  expect(graph.workers().filter(worker => worker.url().includes("layoutWorker"))).toHaveLength(1)
  await graph.getByRole("link", { name: "Journal" }).click()
  await graph.locator("[data-graph-canvas]").waitFor({ state: "detached" })
  await expect
    .poll(() => graph.workers().filter(worker => worker.url().includes("layoutWorker")))
    .toHaveLength(0)
  await note.close()
  expect(errors).toEqual([])
})

test("the graph gains its depth, opens notes there and lies flat again", async () => {
  const { page, ids } = await showNotes([
    { title: "Reef", lines: ["full of corals", { to: "Shore" }] },
    { title: "Shore" },
  ])
  const errors = collectErrors(page)
  await goToGraph(page)
  await chooseShape(page, "3D")
  await page.locator("[data-graph-3d][data-graph-ready=true]").waitFor()
  expect(Object.keys(await places(page, ":3d"))).toContain(ids.Reef)

  // A found note moves to the middle of the picture.
  await page.getByRole("button", { name: "Find" }).click()
  await page.keyboard.type("reef")
  await page.getByRole("option", { name: "Reef" }).click()
  const note = page.locator("[data-right-panel]").getByText("full of corals")
  await note.waitFor()
  await page.getByRole("main").getByRole("button", { name: "Close the right panel" }).click()
  await note.waitFor({ state: "detached" })
  await page.locator("[data-camera-moving=false]").waitFor()
  await page.getByRole("application").dblclick()
  await note.waitFor()

  await chooseShape(page, "Classic")
  await page.locator("[data-graph-3d]").waitFor({ state: "detached" })
  await page.locator("[data-graph-ready=true]").waitFor()
  expect(errors).toEqual([])
})

test("one flies into the graph from a note, by keys that do nothing else, and lands", async () => {
  // In a small window, since tests have no graphics card, and a step of the flight may take at most
  // a tenth of a second.
  const { device, ids } = await openWithNotes(
    app,
    "Pilot",
    [{ title: "Runway", lines: [{ to: "Tower" }] }, { title: "Tower" }],
    // A page that captures the pointer stands still in the headless shell.
    { viewport: { width: 800, height: 500 }, isWholeBrowser: true },
  )
  const page = await openNote(device, ids.Runway)
  const errors = collectErrors(page)
  await page.keyboard.press("Control+k")
  await page.getByRole("dialog").waitFor()
  await page.keyboard.type("fly through")
  await page.getByRole("option", { name: "Fly through the graph" }).click()

  const hint = page.locator("[data-fly-hint]")
  const moves = (isMoving: boolean) => page.locator(`[data-camera-moving=${isMoving}]`).waitFor()
  await hint.waitFor()
  await moves(false)
  // Outside of the flight the key A changes the theme.
  const look = () => page.locator("html").getAttribute("data-theme")
  const before = await look()
  await page.keyboard.down("KeyA")
  await moves(true)
  await page.keyboard.up("KeyA")
  expect(await look()).toBe(before)

  // Beyond the last note a hint says how to turn back. Alt makes the flight three times as fast.
  await page.keyboard.down("AltLeft")
  await page.keyboard.down("KeyW")
  await page.getByText("No notes ahead").waitFor()
  await page.keyboard.up("KeyW")
  await page.keyboard.up("AltLeft")

  const hasLanded = () => hint.waitFor({ state: "detached" })
  await page.keyboard.press("Escape")
  await hasLanded()
  await page.keyboard.press("KeyF")
  await hint.waitFor()
  await page.keyboard.press("KeyF")
  await hasLanded()
  await page.getByRole("button", { name: "Find" }).click()
  await page.keyboard.type("f")
  expect(await page.getByRole("combobox").inputValue()).toBe("f")
  expect(await hint.count()).toBe(0)
  expect(errors).toEqual([])
  await device.close()
})

test("a flat graph can be drawn where the deep one can't", async () => {
  const { page } = await showNotes([{ title: "Plain" }])
  await goToGraph(page)
  await page.evaluate(`{
    const { getContext } = HTMLCanvasElement.prototype
    HTMLCanvasElement.prototype.getContext = function (type, ...rest) {
      return type.startsWith("webgl") ? null : getContext.call(this, type, ...rest)
    }
    globalThis.allowWebGL = () => { HTMLCanvasElement.prototype.getContext = getContext }
  }`)
  await chooseShape(page, "3D")
  await page.getByText("The graph can’t be shown").waitFor()
  await page.evaluate("allowWebGL()")
  await chooseShape(page, "Classic")
  await page.locator("[data-graph-ready=true]:not([data-graph-3d])").waitFor()
})

test("two fingers zoom the graph", async () => {
  const { device, page } = await showNotes([{ title: "Star" }])
  const devtools = await device.newCDPSession(page)
  await devtools.send("Emulation.setTouchEmulationEnabled", { enabled: true })
  await goToGraph(page)
  // Waits until the notes have stopped moving.
  await places(page)
  // A found note moves to the middle of the picture.
  await page.getByRole("button", { name: "Find" }).click()
  await page.keyboard.type("star")
  await page.getByRole("option", { name: "Star" }).first().click()
  await page.locator("[data-right-panel]").waitFor()
  const graph = page.getByRole("application")
  const isOnNote = async (distance: number) => {
    const { x, y, width, height } = (await graph.boundingBox())!
    await page.mouse.move(x + width / 2, y + height / 2 + distance, { steps: 2 })
    return (await graph.evaluate(({ style }) => style.cursor)) === "pointer"
  }
  await expect.poll(() => isOnNote(0)).toBe(true)
  await page.locator("[data-camera-moving=false]").waitFor()
  await expect.poll(() => isOnNote(20)).toBe(false)

  const { x, y, width, height } = (await graph.boundingBox())!
  const fingers = (distance: number) =>
    [-distance, distance].map(aside => ({ x: x + width / 2 + aside, y: y + height / 2 }))
  const touch = (
    type: "touchStart" | "touchMove" | "touchEnd",
    touchPoints: ReturnType<typeof fingers>,
  ) => devtools.send("Input.dispatchTouchEvent", { type, touchPoints })
  const pinch = async () => {
    await touch("touchStart", fingers(30))
    for (const distance of [100, 180]) await touch("touchMove", fingers(distance))
    await touch("touchEnd", [])
    return vi.waitUntil(() => isOnNote(20), { timeout: 5000 }).catch(() => false)
  }
  // A browser cancels a touch that a busy page doesn't answer in time.
  await expect.poll(pinch).toBe(true)
  await devtools.detach()
})
