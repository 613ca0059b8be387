// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, test, vi } from "vitest"
import { newObjectRecord } from "#model/store/newObject.ts"
import { setObjects, setRefBlocks } from "#model/store/outlineStore.ts"
import { setRouter } from "../routes/router.ts"
import { mainTabsStore } from "../tabs/mainTabs.ts"
import { panelStore, parsePanelState } from "../tabs/panel.ts"
import {
  handleJournalLinkClick,
  handleObjectLinkClick,
  openObjectFromEvent,
} from "./linkClicks.tsx"
import { zoomPath } from "./linkForms.ts"
import { installLinkHandler } from "./textLinks.ts"

const note = "5d1f0c6e-7b1a-4c5e-9a43-2f8b6e0d4a11"
const block = "a3e2b7d4-0c59-4f8e-b6a1-71d9c2e5f322"

const open = vi.fn()
const navigate = vi.fn()
let uninstall = () => {}

beforeEach(() => {
  vi.stubGlobal("open", open)
  setRouter({ navigate } as never)
  for (const mock of [open, navigate]) mock.mockClear()
  mainTabsStore.setState({ tabs: [], active: "" })
  panelStore.setState(parsePanelState(null, 1000))
  document.body.innerHTML = `<p id="main"><a href="#/o/x">note</a> <b>row</b></p>
    <div data-right-panel><p id="panel"><b>row</b></p></div>`
  uninstall = installLinkHandler()
})
afterEach(() => {
  uninstall()
  vi.unstubAllGlobals()
})

/** Where the last click has led. */
const outcome = (event: { defaultPrevented: boolean }) => {
  const { tabs, active } = panelStore.getState()
  const [panelTab] = tabs
  if (panelTab) return panelTab.id === active ? "panel" : "panel, background"
  if (mainTabsStore.getState().tabs.length) return "background tab"
  if (open.mock.calls.length) return `browser tab ${open.mock.lastCall![0]}`
  if (navigate.mock.calls.length) return `here ${navigate.mock.lastCall![0].href}`
  return event.defaultPrevented ? "nothing" : "left to the browser"
}

const click = (selector: string, init: MouseEventInit, type = "click") => {
  const event = new MouseEvent(type, { bubbles: true, cancelable: true, detail: 1, ...init })
  document.querySelector(selector)!.dispatchEvent(event)
  return event
}

test.each([
  ["#main a", {}, "here /o/x", "here /o/x"],
  ["#main a", { ctrlKey: true }, "left to the browser", "background tab"],
  ["#main b", { metaKey: true }, "browser tab #/o/x", "background tab"],
  ["#main b", { button: 1 }, "browser tab #/o/x", "background tab"],
  ["#main a", { shiftKey: true }, "panel", "panel"],
  ["#panel b", {}, "panel", "panel"],
  ["#panel b", { ctrlKey: true }, "browser tab #/o/x", "panel, background"],
])("a click on %s with %j", (selector, init, inBrowser, inDesktop) => {
  const run = () => {
    const event = click(selector, init)
    handleObjectLinkClick("x", null, event)
    return outcome(event)
  }
  expect(run()).toBe(inBrowser)
  for (const mock of [open, navigate]) mock.mockClear()
  panelStore.setState(parsePanelState(null, 1000))
  vi.stubGlobal("morviDesktop", {})
  expect(run()).toBe(inDesktop)
})

test("a row that stands for a note opens it in its half of the window", () => {
  openObjectFromEvent("x", null, document.querySelector("#main b"))
  expect(outcome({ defaultPrevented: true })).toBe("here /o/x")
  openObjectFromEvent("x", null, document.querySelector("#panel b"))
  expect(outcome({ defaultPrevented: true })).toBe("panel")
})

test("a day without a note opens as a page of the journal", () => {
  const day = (date: string, noteId: string | null, init: MouseEventInit = {}) => {
    navigate.mockClear()
    const event = click("#panel b", init)
    handleJournalLinkClick(event, date, "2026-05-17", noteId)
    return outcome(event)
  }
  expect(day("2026-05-16", null)).toBe("here /journal/2026-05-16")
  expect(day("2026-05-16", null, { shiftKey: true })).toBe("here /journal/2026-05-16")
  expect(day("2026-05-17", null)).toBe("here /journal")
  expect(day("2026-05-17", "x")).toBe("panel")
})

test("a link in a text leads to its note or block, and is the browser's where it opens tabs itself", () => {
  document.querySelector("#main")!.innerHTML = `<a href="#/o/x" data-wiki-link="x">note</a>
    <span contenteditable data-wiki-link="x">note</span>
    <i data-block-ref="b">text <span data-wiki-link="y">inside</span></i>`
  setObjects([newObjectRecord("Z", "RootPage", {}, "z")])
  setRefBlocks(new Map([["b", { objectId: "z", content: [] }]]))
  const follow = (selector: string, init: MouseEventInit = {}) => {
    for (const mock of [open, navigate]) mock.mockClear()
    return outcome(click(selector, init))
  }
  expect(follow("#main a")).toBe("here /o/x")
  expect(follow("#main a", { ctrlKey: true })).toBe("left to the browser")
  expect(follow("#main > span", { ctrlKey: true })).toBe("browser tab #/o/x")
  expect(follow("#main i")).toBe("here /o/z/b/b")
  expect(follow("#main i span")).toBe("here /o/y")
})

test("links in texts open by what they are, and not when text is selected over them", () => {
  const follow = (href: string, init: MouseEventInit = {}, moved = 0) => {
    for (const mock of [open, navigate]) mock.mockClear()
    document.querySelector("#main")!.innerHTML = `<a data-external-link href="${href}">x</a>`
    click("#main a", { clientX: 10 }, "mousedown")
    click("#main a", { clientX: 10 + moved, buttons: 1 }, "mousemove")
    const event = click("#main a", init, init.button === 1 ? "auxclick" : "click")
    return outcome(event)
  }
  expect(follow("https://example.com/")).toBe("browser tab https://example.com/")
  expect(open.mock.lastCall).toEqual(["https://example.com/", "_blank", "noopener,noreferrer"])
  expect(follow("https://example.com/", {}, 4)).toContain("browser tab")
  expect(follow("https://example.com/", {}, 5)).toBe("nothing")
  // A click by the keyboard, after a drag with the pointer somewhere else.
  expect(follow("https://example.com/", { detail: 0 }, 5)).toContain("browser tab")
  expect(follow("javascript:alert(1)")).toBe("nothing")
  const zoom = zoomPath(note, block)
  expect(follow(`morvi-os:/${zoom}`)).toBe(`here ${zoom}`)
  expect(follow(`morvi-os:/${zoom}`, { button: 1 })).toBe(`browser tab #${zoom}`)
  expect(follow(`morvi-os:/${zoom}`, { shiftKey: true })).toBe("panel")
})
