// @vitest-environment happy-dom
import { expect, test } from "vitest"
import { sendPinchAsWheel } from "./safariGestures.ts"

/**
 * Mouse events have no scale of their own, so it is put on the event before listeners see it.
 */
const pinch = (on: Element, type: string, scale: number): Event => {
  const event = new MouseEvent(type, { bubbles: true, cancelable: true })
  on.dispatchEvent(Object.assign(event, { scale }))
  return event
}

test("a pinch in Safari turns the wheel of what zooms, and is the page's elsewhere", () => {
  const end = sendPinchAsWheel()
  const [graph, text] = [document.createElement("div"), document.createElement("div")]
  document.body.append(graph, text)
  let zoom = 1
  graph.addEventListener("wheel", event => {
    event.preventDefault()
    zoom *= Math.exp(-event.deltaY / 100)
  })
  const events = [1, 1.5, 2, 1.2].map((scale, index) =>
    pinch(graph, index ? "gesturechange" : "gesturestart", scale),
  )
  // The steps multiply to the last scale: 1.5, then 2 / 1.5, then 1.2 / 2 give 1.2. The first
  // event adds a factor of about 0.9999, which the three digits tolerate.
  expect(zoom).toBeCloseTo(1.2, 3)
  expect(events.every(event => event.defaultPrevented)).toBe(true)
  // Nothing cancels the wheel event here, so the gesture keeps its default.
  expect(pinch(text, "gesturestart", 1).defaultPrevented).toBe(false)
  end()
  expect(pinch(graph, "gesturestart", 1).defaultPrevented).toBe(false)
})
