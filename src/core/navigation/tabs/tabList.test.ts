/*
 * Checks the rules of tab lists in two ways: long random sequences of opening, closing, pinning
 * and moving, compared before and after each step, and small lists with results worked out by
 * hand. The helpers build tabs whose id is also their key, so that a list can be compared as a
 * short string such as "bca".
 */
import { expect, test } from "vitest"
import { createRandom } from "../../../../harness/random.ts"
import { routeKey } from "../routes/routes.ts"
import { parseMainTabs } from "./mainTabs.ts"
import {
  closeTabInList,
  dropIndex,
  moveTabInList,
  openInTabs,
  type TabListState,
  type TabRecord,
  togglePinInList,
} from "./tabList.ts"

interface Tab extends TabRecord {
  readonly href: string
}

type State = TabListState<Tab>

const tab = (id: string, pinned = false): Tab => ({ id, key: id, href: `/${id}`, pinned })
const list = (active: string, ...tabs: Tab[]): State => ({ tabs, active })
const ids = ({ tabs }: State) => tabs.map(({ id }) => id).join("")

test("whatever is done to a list, no place is listed twice and only the meant tab goes", () => {
  for (let seed = 1; seed <= 60; seed++) {
    const { next: random, below } = createRandom(seed)
    let state: State = { tabs: [], active: "" }
    for (let step = 0; step < 60; step++) {
      const { tabs, active } = state
      // In an empty list there is no target, and "none" is an id that no tab has, so closing,
      // pinning and moving must cope with an unknown tab.
      const target = tabs[below(tabs.length)]
      const id = target?.id ?? "none"
      // Stays empty unless this step may close a tab; the check for lost tabs below excuses only
      // this id.
      let mayGo = ""
      const action = below(4)
      if (action === 0) {
        // With only eight addresses to draw from, many openings meet a place that is already
        // listed.
        const route = routeKey(`/notes?type=${below(8)}`)
        const focus = random() < 0.6
        const opened = { ...route, id: `${seed}.${step}`, pinned: false }
        state = openInTabs(state, opened, random() < 0.5 ? "current" : "new", focus)
        // Looked up by key, since a reused or replaced tab keeps its old id instead of that of
        // `opened`.
        const shown = state.tabs.find(tab => tab.key === route.key)
        expect(shown).toBeDefined()
        if (focus) expect(state.active).toBe(shown!.id)
        else expect(state.tabs.slice(0, tabs.length)).toEqual(tabs)
      } else if (action === 1) {
        const force = random() < 0.3
        if (force || !target?.pinned) mayGo = id
        state = closeTabInList(state, id, "", force)
      } else if (action === 2) state = togglePinInList(state, id)
      else state = moveTabInList(state, id, below(10) - 2)

      const now = new Map(state.tabs.map(tab => [tab.id, tab]))
      // A replaced tab keeps its id and so isn't lost. The next line finds pinned tabs that now
      // show another place; one that was closed is compared with itself there and passes.
      const lost = tabs.filter(tab => tab.id !== mayGo && !now.has(tab.id))
      const replaced = tabs.filter(tab => tab.pinned && (now.get(tab.id) ?? tab).key !== tab.key)
      expect([lost, replaced]).toEqual([[], []])
      expect(new Set(state.tabs.map(({ key }) => key)).size).toBe(state.tabs.length)
      // Opening in the background leaves an empty `active` empty, so this holds only if a tab was
      // active before the step.
      if (active && state.tabs.length) expect(now.has(state.active)).toBe(true)
      expect(parseMainTabs(JSON.parse(JSON.stringify(state))).tabs).toEqual(state.tabs)
    }
  }
})

test("opening reuses the tab of the place, then the active tab unless it is pinned", () => {
  // The id differs from that of the listed tab, but the key is the same: the listed tab takes over
  // the href and keeps its own id and pin.
  const b = { ...tab("new"), key: "b", href: "/b/block" }
  const reused = openInTabs(list("a", tab("a"), tab("b", true)), b)
  expect(reused.tabs[1]).toEqual({ id: "b", key: "b", href: "/b/block", pinned: true })
  expect(reused.active).toBe("b")
  const open = list("b", tab("a"), tab("b"))
  // `toBe` asks for the same object, not an equal one: nothing changed, so the state must not be
  // copied.
  expect(openInTabs(open, b, "new", false)).toBe(open)
  // After every change of data, the tabs open the current place again.
  expect(openInTabs(open, { ...tab("x"), key: "b", href: "/b" })).toBe(open)
  expect(openInTabs(open, tab("c")).tabs[1]).toEqual({ ...tab("c"), id: "b" })
  expect(ids(openInTabs(list("a", tab("a", true)), tab("c")))).toBe("ac")
})

test("closing the active tab goes on to the right, and at the end to the left", () => {
  const abc = (active: string) => list(active, tab("a"), tab("b"), tab("c"))
  // Closing "c" at index 2 leaves two tabs, so the index is capped at 1, which is "b".
  const next = (active: string, closed = active) => closeTabInList(abc(active), closed, "x").active
  expect([next("a"), next("b"), next("c"), next("a", "c")]).toEqual(["b", "c", "b", "a"])
  expect(closeTabInList(list("a", tab("a")), "a", "notes")).toEqual({ tabs: [], active: "notes" })
})

// The index counts in the list without the moved tab: "a" put at 1 in "bc" gives "bac", and 99 is
// capped at 2.
test.each([
  ["a", 99, "bca"],
  ["c", -1, "cab"],
  ["a", 1, "bac"],
  ["b", 1, "abc"],
  ["x", 0, "abc"],
])("tab %s moved to %i", (id, index, expected) => {
  expect(ids(moveTabInList(list("a", tab("a"), tab("b"), tab("c")), id, index))).toBe(expected)
})

test("a tab lands on the side of the hovered one that the pointer is on", () => {
  const over = { left: 100, width: 50 }
  const drop = (x: number, id: string | null = "b") => dropIndex(["a", "b", "c"], id, x, over)
  // The middle is at 100 + 50 / 2 = 125, which still counts as the left half; without a hovered
  // tab the index is the length, 3.
  expect([drop(110), drop(125), drop(126), drop(110, null)]).toEqual([1, 1, 2, 3])
})
