// @vitest-environment happy-dom
import { expect, test, vi } from "vitest"
import { attributeSelector, blockIdOf, isInRightPanel } from "./domAttributes.ts"
import { closestOverlay, isInside, isOverlayOpen, onOutsidePress } from "./overlays.ts"

test("elements are found by role, whatever their value holds", () => {
  // The id holds a double quote and a backslash, the two characters that would end or change a
  // quoted attribute selector if they were not escaped.
  document.body.innerHTML = `<div data-right-panel><p data-block-id='a"\\b'><b>x</b></p></div>`
  const bold = document.querySelector("b")!
  expect(blockIdOf(bold)).toBe('a"\\b')
  expect(isInRightPanel(bold)).toBe(true)
  expect(attributeSelector("blockId", 'a"\\b')).toBe(String.raw`[data-block-id="a\"\\b"]`)
})

test("overlays are told by name, and a press outside is seen although it is stopped", () => {
  document.body.innerHTML = `<div role="menu"><i>x</i></div><u>y</u>`
  const [menu, item, outside] = ["div", "i", "u"].map(name => document.querySelector(name)!)
  expect(isOverlayOpen(["dialog", "menu"])).toBe(true)
  expect(closestOverlay(item, ["menu"])).toBe(menu)
  // The child is a text node, and only elements are looked up, so the answer is false although the
  // text lies in the menu.
  expect(isInside(item!.firstChild, ["menu"])).toBe(false)

  const pressed = vi.fn()
  const stop = onOutsidePress(pressed, { ref: { current: menu! } })
  // The press is stopped at its own target, yet the handler still hears it, because its listener
  // sits on the document in the capture phase, which comes earlier.
  outside!.addEventListener("mousedown", event => event.stopPropagation())
  const press = (element: Element) =>
    element.dispatchEvent(new MouseEvent("mousedown", { bubbles: true }))
  press(item!)
  expect(pressed).not.toHaveBeenCalled()
  press(outside!)
  expect(pressed).toHaveBeenCalledTimes(1)
  stop()
  press(outside!)
  expect(pressed).toHaveBeenCalledTimes(1)
})
