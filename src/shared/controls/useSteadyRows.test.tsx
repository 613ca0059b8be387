// @vitest-environment happy-dom
import { act, useRef } from "react"
import { createRoot } from "react-dom/client"
import { expect, test, vi } from "vitest"
import { useSteadyRows } from "./useSteadyRows.ts"

const height = 30
/**
 * Nothing empties this, so it gathers the ids of the ticked rows in the order of the presses.
 */
const ticked: string[] = []

const List = ({ ids }: { readonly ids: string }) => {
  const list = useRef<HTMLDivElement>(null)
  const shown = useSteadyRows(ids, "", list)
  return (
    <div ref={list}>
      {[...shown].map(id => (
        <div key={id} data-row={id}>
          <button
            type="button"
            role="checkbox"
            aria-checked="false"
            onClick={() => ticked.push(id)}
          />
        </div>
      ))}
    </div>
  )
}

/** The environment has no layout: each row stands below the one before it. */
const layOut = () =>
  vi.spyOn(HTMLElement.prototype, "getBoundingClientRect").mockImplementation(function (
    this: HTMLElement,
  ) {
    // A row at index 2 gets the top 60. Elements without `data-row`, such as the list, count as
    // index 0.
    const at = this.dataset.row ? [...this.parentElement!.children].indexOf(this) : 0
    return new DOMRect(0, at * height, 100, height)
  })

test("a press just after the rows have moved ticks the row that stood there", async () => {
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true)
  // Timers run only through `wait` from here on.
  vi.useFakeTimers()
  layOut()
  // The container has to be in the document, or presses would not reach the window, where the hook
  // listens.
  const root = createRoot(document.body.appendChild(document.createElement("div")))
  // Rendering into the same root keeps `List` mounted, so the state of the hook outlives a change
  // of the ids.
  const show = (ids: string) => act(async () => root.render(<List ids={ids} />))
  const press = (at: number) =>
    act(async () => {
      const box = document.querySelectorAll("[role=checkbox]")[at]!
      // Index 1 gives a `clientY` of 35, between 30 and 60. The click has to bubble to reach
      // React's root and the window.
      const place = { clientX: 5, clientY: at * height + 5, bubbles: true, detail: 1 }
      box.dispatchEvent(new PointerEvent("pointerdown", place))
      box.dispatchEvent(new MouseEvent("click", place))
    })
  const wait = (time: number) => act(() => vi.advanceTimersByTimeAsync(time))

  await show("abcde")
  await wait(400)
  await press(0)
  // Ticked rows stay until the hand rests.
  await show("bcde")
  await press(1)
  await show("cde")
  await wait(2550)
  await press(2)
  await wait(400)
  await press(2)
  expect(ticked.join("")).toBe("abce")
  vi.useRealTimers()
})
