// @vitest-environment happy-dom
import { act, useState } from "react"
import { createRoot } from "react-dom/client"
import { expect, test } from "vitest"
import type { ViewFilter } from "#model/views/viewDefinitions.ts"
import { FilterBar } from "./FilterBar.tsx"

/** Like a view: after a change of the filters, none of them is asked to open any more. */
const View = () => {
  // One date filter is enough, since the chip for it draws the preset rows that the test counts.
  const [filters, setFilters] = useState<readonly ViewFilter[]>([
    { field: "updated", op: "within", days: 7 },
  ])
  // Index 0 asks the only chip to open its editor on mount, so the presets are there before the
  // first click.
  const [opening, setOpening] = useState<number | null>(0)
  return (
    <FilterBar
      filters={filters}
      sorts={[]}
      fields={["updated"]}
      sortFields={[]}
      properties={[]}
      onFilters={next => {
        // From here on `defaultOpen` is false for the chip, while its key `0:updated` stays the
        // same and keeps it mounted.
        setOpening(null)
        setFilters(next)
      }}
      onSorts={() => {}}
      opening={opening}
      onOpened={() => setOpening(null)}
    />
  )
}

test("the editor of a new filter stays open while values are chosen", async () => {
  Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true })
  const frame = document.body.appendChild(document.createElement("div"))
  await act(async () => createRoot(frame).render(<View />))
  const presets = () => [...document.querySelectorAll<HTMLElement>(".menu-row")]
  const count = presets().length
  expect(count).toBeGreaterThan(3)
  await act(async () => presets()[0]!.click())
  // A closed editor would give an empty list here, which can't equal `count` entries. With four
  // rows, the expected list is "true", "false", "false", "false".
  expect(presets().map(row => row.getAttribute("aria-pressed"))).toEqual(
    Array.from({ length: count }, (_, index) => String(index === 0)),
  )
})
