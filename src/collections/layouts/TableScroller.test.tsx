// @vitest-environment happy-dom
import { act } from "react"
import { createRoot } from "react-dom/client"
import { expect, test, vi } from "vitest"
import { TableScroller } from "./TableScroller.tsx"

// Tells React that updates are wrapped in `act`; without it, React warns.
vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true)

test("a wide table and the bar below it scroll together", () => {
  const page = document.body.appendChild(document.createElement("div"))
  const root = createRoot(page)
  act(() =>
    root.render(
      <TableScroller width={2000} titleWidth={200} isPicking={false}>
        <table />
      </TableScroller>,
    ),
  )
  // The component returns a fragment, so both frames are direct children of the page, the table
  // first.
  const [table, bar] = [...page.children]
  // The second position differs from the first, so a frame that failed to follow would show the
  // old value.
  for (const [moved, place] of [
    [bar!, 300],
    [table!, 120],
  ] as const) {
    moved.scrollLeft = place
    moved.dispatchEvent(new Event("scroll"))
    expect([table!.scrollLeft, bar!.scrollLeft]).toEqual([place, place])
  }
  act(() => root.unmount())
})
