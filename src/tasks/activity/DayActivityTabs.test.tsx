// @vitest-environment happy-dom
import { act } from "react"
import { createRoot } from "react-dom/client"
import { expect, test, vi } from "vitest"
import { classIds } from "#model/objects/builtinClasses.ts"
import { DayActivityTabs } from "./DayActivityTabs.tsx"
import type { DoneItem } from "./daySummary.ts"

const done = (id: string): DoneItem => ({
  task: {
    id,
    title: id,
    objectClassId: classIds.task,
    properties: {},
    createdAt: 0,
    lastUpdated: 0,
  },
})

const Row = ({ item }: { readonly item: DoneItem }) => <p data-task-row={item.task.id} />

test("a task of the day that is opened again keeps its row for the moment, or the next press would miss", async () => {
  // React expects this flag wherever act is used outside its own test helpers, and logs warnings
  // without it.
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true)
  const root = createRoot(document.body.appendChild(document.createElement("div")))
  const show = (items: readonly DoneItem[]) => {
    const activity = { iterated: [], created: [], updated: [], done: [...items] }
    return act(async () => root.render(<DayActivityTabs activity={activity} DoneRow={Row} />))
  }
  const rows = () => document.querySelectorAll("[data-task-row]")
  const items = ["a", "b", "c"].map(done)
  await show(items)
  // The press has to bubble, since a listener on the element around the rows would otherwise not
  // hear it. It comes before the second render because the rows are kept on account of it.
  rows()[0]!.dispatchEvent(new PointerEvent("pointerdown", { bubbles: true }))
  await show(items.slice(1))
  // The second render passes only "b" and "c", so a third row means that "a" is still there.
  expect(rows()).toHaveLength(3)
})
