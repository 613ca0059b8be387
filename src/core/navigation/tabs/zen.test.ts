// @vitest-environment happy-dom
import { act, createElement } from "react"
import { createRoot, type Root } from "react-dom/client"
import { afterEach, beforeEach, expect, test, vi } from "vitest"
import { createRouter } from "../routes/createRouter.ts"
import { getRouter, setRouter } from "../routes/router.ts"
import { focusedSide } from "./focusSide.ts"
import { openPanelTool, panelStore, parsePanelState, togglePanel } from "./panel.ts"
import { enterZen, leaveZen, toggleZen, useZenFullscreen, zenStore } from "./zen.ts"

const root = document.documentElement
let frame: Root

// React expects this flag wherever `act` is used, and warns without it.
vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true)

const Frame = () => {
  useZenFullscreen()
  return null
}

/**
 * The element is set before the event, because the listener reads it from the document.
 * `configurable` allows it to be redefined on each call.
 */
const showFullscreen = (element: Element | null) => {
  Object.defineProperty(document, "fullscreenElement", { value: element, configurable: true })
  document.dispatchEvent(new Event("fullscreenchange"))
}
const exit = vi.fn(async () => showFullscreen(null))

beforeEach(() => {
  panelStore.setState(parsePanelState(null, 1000))
  // The change is reported before the promise is returned, so the tests can check the state right
  // after `enterZen` without waiting.
  root.requestFullscreen = async () => showFullscreen(root)
  document.exitFullscreen = exit
  setRouter(createRouter({ $: {} }))
  frame = createRoot(document.createElement("div"))
  // The router must be set by now, since mounting subscribes to its store. `act` runs the effect,
  // so the listeners are in place when the test begins.
  act(() => frame.render(createElement(Frame)))
})
afterEach(() => {
  // Zen state lives in the module and would otherwise carry over into the next test.
  leaveZen()
  act(() => frame.unmount())
})

const isOn = () => zenStore.getState().on
/**
 * Returns whether the application used the key. The event must be cancelable, or
 * `defaultPrevented` would stay false whatever the listener did.
 */
const pressEscape = (target: EventTarget) => {
  const event = new KeyboardEvent("keydown", { key: "Escape", bubbles: true, cancelable: true })
  target.dispatchEvent(event)
  return event.defaultPrevented
}

test("zen mode and full screen end together, whichever ends first", async () => {
  enterZen()
  expect([isOn(), document.fullscreenElement]).toEqual([true, root])
  showFullscreen(null)
  expect(isOn()).toBe(false)
  enterZen()
  leaveZen()
  expect(document.fullscreenElement).toBeNull()
  exit.mockClear()
  // Full screen while zen mode is off and no overlay wants it is ended at once.
  showFullscreen(root)
  expect(exit).toHaveBeenCalledOnce()
})

test("a browser that refuses full screen still has zen mode, which Escape ends", async () => {
  root.requestFullscreen = () => Promise.reject(new Error("refused"))
  toggleZen()
  await Promise.resolve()
  const field = document.body.appendChild(document.createElement("input"))
  // In a text field Escape belongs to the field, so zen mode stays on.
  expect([pressEscape(field), isOn()]).toEqual([false, true])
  expect([pressEscape(document.body), isOn()]).toEqual([true, false])
  expect(pressEscape(document.body)).toBe(false)
})

test("turning to the other side ends zen mode", () => {
  // The panel is closed, so zen mode falls back to the main area. Opening the panel then ends it.
  enterZen("panel")
  expect(zenStore.getState()).toEqual({ on: true, side: "main" })
  togglePanel()
  expect(isOn()).toBe(false)
  enterZen("panel")
  // Changing the tool within the panel hides nothing new, so zen mode goes on there.
  openPanelTool("graph")
  expect(zenStore.getState()).toEqual({ on: true, side: "panel" })
  togglePanel()
  expect(isOn()).toBe(false)
  togglePanel()
  enterZen("panel")
  getRouter().navigate({ href: "/notes" })
  expect(isOn()).toBe(false)
})

test("a dialog belongs to no side: the one pressed last counts", () => {
  // `b` lies inside the panel's element, yet counts as main, because its dialog cuts it off from
  // the panel.
  document.body.innerHTML = `<aside data-right-panel><i></i><div role="dialog"><b></b></div></aside>`
  const side = (selector: string) => focusedSide(document.querySelector(selector))
  expect([side("i"), side("b"), side("body")]).toEqual(["panel", "main", "main"])
})
