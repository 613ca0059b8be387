// @vitest-environment happy-dom

import { act, type ReactNode } from "react"
import { createPortal } from "react-dom"
import { createRoot, type Root } from "react-dom/client"
import { afterEach, beforeEach, expect, test, vi } from "vitest"
import { pause } from "#shared/lib/pause.ts"
import { isDragClick } from "#shared/lib/pointerDrag.ts"
import { showToast } from "#shared/lib/toasts.ts"
import { Dialog, DialogContent } from "./Dialog.tsx"
import { HintTooltip, TooltipProvider } from "./HintTooltip.tsx"
import { keepPopupEvents } from "./popupEvents.ts"
import { SegmentedControl } from "./SegmentedControl.tsx"
import { Toaster } from "./Toaster.tsx"
import { dropMarkerAt, useDragReorder } from "./useDragReorder.ts"

// React expects this flag wherever `act` is used, and warns about updates without it.
vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true)

let root: Root
/**
 * The async `act` also waits for effects and the updates they cause, so a test can check the page
 * right after it.
 */
const draw = (view: ReactNode) => act(async () => root.render(view))

// The container has to be in the document, or events would not bubble up to `document` and
// `window`, and nothing in it could take the focus.
beforeEach(() => {
  const container = document.body.appendChild(document.createElement("div"))
  root = createRoot(container)
})
// Unmounting comes first, so that effects clean up while their elements still exist. Emptying the
// body then removes the container and whatever a test added itself.
afterEach(async () => {
  await act(async () => root.unmount())
  // Dialogs give the focus back a moment later.
  await pause(0)
  document.body.replaceChildren()
})

// React passes events on through the tree of components, so a press in a portal would reach the
// row's handler although the row is no ancestor of it in the page.
test("a press in a popup reaches the page's listeners, but not the row behind it", async () => {
  const row = vi.fn()
  const own = vi.fn()
  const page = vi.fn()
  document.addEventListener("mousedown", page)
  await draw(
    // biome-ignore lint/a11y/noStaticElementInteractions: stands for a row of the outline.
    <div onMouseDown={row}>
      {createPortal(
        <div {...keepPopupEvents({ onMouseDown: own })}>
          <button type="button">entry</button>
        </div>,
        document.body,
      )}
    </div>,
  )
  document.querySelector("button")?.dispatchEvent(new MouseEvent("mousedown", { bubbles: true }))
  document.removeEventListener("mousedown", page)
  // In this order: the popup's own handler once, the page's listener once, the row never.
  expect([own, page, row].map(handler => handler.mock.calls.length)).toEqual([1, 1, 0])
})

test("a dialog that was opened from a field that is gone leaves the page's first control alone", async () => {
  const field = document.body.appendChild(document.createElement("textarea"))
  const view = (isOpen: boolean) => (
    <>
      <a href="#text">Skip to the text</a>
      <Dialog open={isOpen}>
        <DialogContent plain title="Search">
          <input />
        </DialogContent>
      </Dialog>
    </>
  )
  // Drawn closed first, so that the field already has the focus when the dialog opens and is what
  // the dialog would return to.
  await draw(view(false))
  field.focus()
  await draw(view(true))
  expect(document.activeElement?.tagName).toBe("INPUT")
  field.remove()
  await draw(view(false))
  await act(() => pause(0))
  expect(document.activeElement).toBe(document.body)
})

test("a segmented control reports changes only and always has a choice", async () => {
  const onChange = vi.fn()
  const options = [
    { value: "a", label: "A" },
    { value: "b", label: "B" },
  ]
  await draw(<SegmentedControl label="Range" value="a" options={options} onChange={onChange} />)
  const [first, second] = document.querySelectorAll("button")
  // `a` is chosen already. A plain toggle would switch it off here and leave no choice.
  await act(async () => first?.click())
  expect(onChange).not.toHaveBeenCalled()
  expect(first?.getAttribute("aria-checked")).toBe("true")
  await act(async () => second?.click())
  expect(onChange.mock.calls).toEqual([["b"]])
})

test("the Escape key closes a hint and still reaches the page", async () => {
  // Returns whether the key was used up, so the last check proves both that the page heard it and
  // that nobody had prevented its default.
  const page = vi.fn((event: KeyboardEvent) => event.defaultPrevented)
  window.addEventListener("keydown", page)
  await draw(
    <TooltipProvider delay={0}>
      <HintTooltip label="Zen mode">
        <button type="button">Z</button>
      </HintTooltip>
    </TooltipProvider>,
  )
  const isShown = () => document.querySelector('[data-slot="tooltip-content"]') !== null
  const button = document.querySelector("button")!
  await act(async () => {
    // Radix opens a tooltip when a mouse moves over its trigger, not on a touch.
    button.dispatchEvent(new PointerEvent("pointermove", { bubbles: true, pointerType: "mouse" }))
    await pause(10)
  })
  expect(isShown()).toBe(true)
  await act(async () => {
    button.dispatchEvent(
      new KeyboardEvent("keydown", { key: "Escape", bubbles: true, cancelable: true }),
    )
  })
  window.removeEventListener("keydown", page)
  expect(isShown()).toBe(false)
  expect(page).toHaveReturnedWith(false)
})

const box = (top: number, bottom: number) => ({ left: 0, right: 100, top, bottom })

test("the drop marker is at the item under the pointer, before or behind its middle", () => {
  const items = [
    { id: "a", rect: box(0, 20) },
    { id: "b", rect: box(20, 40) },
  ]
  // The middles are at 10 and 30, so 5 is before `a`, 15 behind it and 25 before `b`. The pointer
  // may stray 40 beyond the list: x -40 and y 80 still count, while y 81 and x 141 give no marker.
  const at = (x: number, y: number) => dropMarkerAt({ x, y }, box(0, 40), items, "y")
  expect(at(50, 5)).toEqual({ id: "a", after: false })
  expect(at(50, 15)).toEqual({ id: "a", after: true })
  expect(at(-40, 25)).toEqual({ id: "b", after: false })
  expect(at(50, 80)).toEqual({ id: "b", after: true })
  expect(at(50, 81)).toBeNull()
  expect(at(141, 25)).toBeNull()
})

/**
 * Stores the arguments of each reported move as one array, in the list that the test passes in.
 */
const List = (props: { moves: unknown[] }) => {
  const drag = useDragReorder<HTMLUListElement>((...move) => props.moves.push(move))
  return (
    <ul ref={drag.list}>
      {["a", "b"].map(id => (
        <li key={id} data-drag-id={id} {...drag.handle(id)} />
      ))}
    </ul>
  )
}

test("a drag moves an item, Escape drops the drag, and a mere press is neither", async () => {
  const moves: unknown[] = []
  await draw(<List moves={moves} />)
  // The test environment computes no layout, so the places that the drag measures are set by hand.
  const place = (selector: string, top: number, bottom: number) => {
    const element = document.querySelector<HTMLElement>(selector)!
    element.getBoundingClientRect = () => box(top, bottom) as DOMRect
    element.setPointerCapture = () => {}
    return element
  }
  place("ul", 0, 40)
  const first = place("[data-drag-id=a]", 0, 20)
  place("[data-drag-id=b]", 20, 40)
  // The latest event sent, whose time tells `isDragClick` whether a click belongs to a drag.
  let last: PointerEvent
  const pointer = (target: EventTarget, type: string, clientY: number, pointerType = "mouse") =>
    act(async () => {
      const buttons = type === "pointerup" ? 0 : 1
      const press = { pointerId: 1, pointerType, button: 0, buttons, clientX: 50, clientY }
      last = new PointerEvent(type, { ...press, bubbles: true })
      target.dispatchEvent(last)
    })

  // A click has the time of the release that makes it.
  const isClick = () => !isDragClick(last)

  // Moving from 10 to 14 is too little for a drag, so the release still makes a click.
  await pointer(first, "pointerdown", 10)
  await pointer(window, "pointermove", 14)
  await pointer(window, "pointerup", 14)
  expect([moves, isClick()]).toEqual([[], true])

  // Moving 25 does start a drag. Escape ends it without a move, yet the release must not count as
  // a click on the item.
  await pointer(first, "pointerdown", 10)
  await pointer(window, "pointermove", 35)
  await act(async () => window.dispatchEvent(new KeyboardEvent("keydown", { key: "Escape" })))
  await pointer(window, "pointerup", 35)
  expect([moves, isClick()]).toEqual([[], false])

  await pointer(first, "pointerdown", 10)
  await pointer(window, "pointermove", 35)
  await pointer(window, "pointerup", 35)
  // 35 lies in `b`, which reaches from 20 to 40, and below its middle at 30, so `a` goes behind
  // `b`.
  expect(moves).toEqual([["a", "b", true]])

  // A finger drags by the handle, too.
  await pointer(first, "pointerdown", 10, "touch")
  await pointer(window, "pointermove", 35)
  await pointer(window, "pointerup", 35)
  // Two in all: the mouse's move from before and the finger's.
  expect(moves).toHaveLength(2)
})

test("what was done in a dialog can be undone in the notice above it", async () => {
  const onOpenChange = vi.fn()
  const run = vi.fn()
  await draw(
    <>
      <Dialog open onOpenChange={onOpenChange}>
        <DialogContent plain title="Settings" />
      </Dialog>
      <Toaster />
    </>,
  )
  // From then on the dialog hears of presses beside it.
  await act(() => pause(10))
  showToast("Deleted", { action: { label: "Undo", run } })
  await act(() => pause(10))
  // Sends both events, since the dialog watches for `pointerdown` beside it while the notice's
  // button acts on `click`.
  const press = (target: Element | null) =>
    act(async () => {
      for (const type of ["pointerdown", "click"])
        target?.dispatchEvent(new PointerEvent(type, { bubbles: true }))
      await pause(10)
    })
  await press(document.querySelector("[data-sonner-toast] [data-action]"))
  expect(run).toHaveBeenCalledOnce()
  expect(onOpenChange).not.toHaveBeenCalled()
  // The counter-check: a press elsewhere does ask the dialog to close, so its silence before was
  // due to the notice.
  await press(document.body)
  expect(onOpenChange).toHaveBeenCalledWith(false)
  // The notice goes a moment after its button was pressed, which must not be when the page is gone.
  await act(() => pause(200))
  expect(document.querySelector("[data-sonner-toast]")).toBeNull()
})
