// @vitest-environment happy-dom
import { act } from "react"
import { createRoot } from "react-dom/client"
import { expect, test } from "vitest"
import {
  type HiddenPolicy,
  type RowSelection,
  rangePick,
  triState,
  useRowSelection,
} from "./rowSelection.ts"

/**
 * Holds what the hook returned at the latest drawing. It is assigned again on each one, so the
 * helpers below must read it at the time of the call and not keep an older copy.
 */
let selection: RowSelection

const List = (options: Parameters<typeof useRowSelection>[0]) => {
  selection = useRowSelection(options)
  return null
}

/**
 * Mounts a list of its own for one policy, so no selection carries over between cases. The ids are
 * single letters, so a string such as "abd" stands for three rows.
 */
const select = (hidden: HiddenPolicy) => {
  Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true })
  const root = createRoot(document.createElement("div"))
  return {
    show: (ids: string) => act(() => root.render(<List ids={[...ids]} hidden={hidden} />)),
    selected: () => [...selection.selected].join(""),
    change: (run: (current: RowSelection) => void) => act(() => run(selection)),
  }
}

test("rows that a filter hides are kept as each list wants it", () => {
  // The columns give the selection while c is hidden, then once c is back, then after d was
  // toggled with c hidden again and c has returned. With `ignore`, c comes back in the second
  // step, but the toggle starts from the visible "ab" and so loses it for good.
  const cases: readonly [HiddenPolicy, hidden: string, back: string, changed: string][] = [
    ["count", "abc", "abc", "abcd"],
    ["drop", "ab", "ab", "abd"],
    ["ignore", "ab", "abc", "abd"],
    ["hold", "ab", "abc", "abcd"],
  ]
  for (const [policy, hidden, back, changed] of cases) {
    const list = select(policy)
    list.show("abcd")
    list.change(({ set }) => void set("abc", true))
    list.show("abd")
    expect(list.selected(), policy).toBe(hidden)
    list.show("abcd")
    expect(list.selected(), policy).toBe(back)
    list.show("abd")
    list.change(({ toggle }) => toggle("d"))
    list.show("abcd")
    expect([...list.selected()].sort().join(""), policy).toBe(changed)
  }
})

// From x:2 to y:3 the keys are x:2, g, y:1 and y:3. The key g has no object and drops out, which
// leaves 2, 1 and 3 in list order, whichever end was pressed first.
test("a range counts each object once, and only the pressed row without an anchor", () => {
  const idOf = (key: string) => key.split(":")[1]
  const keys = ["x:1", "x:2", "g", "y:1", "y:3"]
  expect(rangePick(keys, idOf, "x:2", "y:3")).toEqual(["2", "1", "3"])
  expect(rangePick(keys, idOf, "y:3", "x:2")).toEqual(["2", "1", "3"])
  expect(rangePick(keys, idOf, "gone", "x:2")).toEqual(["2"])
  expect([triState(new Set("a"), ["a", "b"]), triState(new Set("a"), [])]).toEqual([
    "indeterminate",
    false,
  ])
})
