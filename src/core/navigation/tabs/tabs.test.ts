// @vitest-environment happy-dom
import { beforeEach, expect, test, vi } from "vitest"
import { flushSaves } from "#data/saving/saveScheduler.ts"
import { classIds } from "#model/objects/builtinClasses.ts"
import type { ObjectRecord } from "#model/objects/objectRecord.ts"
import { initialOutlineState, type SaveState } from "#model/store/outlineState.ts"
import { outlineStore, setObjects, setPane } from "#model/store/outlineStore.ts"
import { PersistentMap } from "#shared/lib/persistentMap.ts"
import { setRouter, zoomPane } from "../routes/router.ts"
import { routeKey } from "../routes/routes.ts"
import {
  closeMainTab,
  followRoute,
  mainTabsStore,
  openMainTab,
  parseMainTabs,
  removeMainTab,
  togglePinMainTab,
} from "./mainTabs.ts"
import {
  activePanelTab,
  closeMissingPanelTabs,
  closePanelTab,
  makeColumnsEven,
  movePanelTab,
  openInPanel,
  panelStore,
  panelView,
  parsePanelState,
  selectPanelView,
  togglePanel,
  togglePanelEvenSplit,
  togglePinPanelTab,
  watchPanel,
} from "./panel.ts"
import { readTabPosition, saveTabPosition } from "./scrollPositions.ts"
import { closeActiveTab, moveMainTabToPanel, movePanelTabToMain } from "./tabMoves.ts"

vi.mock("#data/saving/saveScheduler.ts", () => ({ flushSaves: vi.fn(async () => {}) }))

const navigate = vi.fn()

/**
 * The id is also the title, and so `a` in an address, in a list and in the store is the same note.
 */
const note = (id: string): ObjectRecord => ({
  id,
  title: id,
  objectClassId: classIds.page,
  properties: {},
  createdAt: 1,
  lastUpdated: 1,
})

/**
 * The reset comes before the notes: what an earlier `load` put in the store must not count as
 * present, since the tests tell a missing note by its absence from here.
 */
const load = (saveState: SaveState, ...ids: string[]) => {
  outlineStore.setState({ ...initialOutlineState, saveState })
  setObjects(ids.map(note))
}

const mainHrefs = () => mainTabsStore.getState().tabs.map(({ href }) => href)
const panelNotes = () => panelStore.getState().tabs.map(({ objectId }) => objectId)
/**
 * The `!` makes a test stop at the first use of a tab that isn't in the list.
 */
const mainTab = (href: string) => mainTabsStore.getState().tabs.find(tab => tab.href === href)!
const panelTab = (objectId: string) =>
  panelStore.getState().tabs.find(tab => tab.objectId === objectId)!
/**
 * Undefined when `active` names no tab, as with the empty list that each test begins with.
 */
const activeHref = () => {
  const { tabs, active } = mainTabsStore.getState()
  return tabs.find(({ id }) => id === active)?.href
}
/**
 * The last address becomes the active tab. Only the list changes here: nothing navigates, so a
 * test that needs a change of address calls `followRoute` itself.
 */
const openAll = (...hrefs: string[]) => {
  for (const href of hrefs) openMainTab(routeKey(href), "new")
}

beforeEach(() => {
  // This router only records where it is sent. It never reports a new address back, so closing or
  // moving a tab does not cause a second, hidden change of the list.
  setRouter({ navigate } as never)
  navigate.mockClear()
  // The reset drops any one-time behaviour that a test left unused, and the resolved value makes
  // closing work again.
  vi.mocked(flushSaves).mockReset().mockResolvedValue()
  load("saved", "a", "b", "c")
  mainTabsStore.setState({ tabs: [], active: "" })
  panelStore.setState(parsePanelState(null, 1000))
})

test("tabs of notes that are gone are swept, but never for a database that was not read", () => {
  openAll("/o/a", "/o/b", "/o/c")
  togglePinMainTab(mainTab("/o/a").id)
  openInPanel("a")
  openInPanel("b")
  // Only the home note is loaded. The missing note in view sends the user to the journal.
  for (const saveState of ["loading", "memory"] as const) {
    // In both states only `home` is known, so `a`, `b` and `c` all look deleted. Neither state
    // proves that they are, and a sweep here would lose the user's tabs for good.
    load(saveState, "home")
    followRoute("/o/c")
    followRoute("/journal")
    closeMissingPanelTabs()
  }
  // The journal got a tab of its own beside `/o/c`. The second round finds both addresses in the
  // list again and adds nothing.
  expect(mainHrefs()).toEqual(["/o/a", "/o/b", "/o/c", "/journal"])
  expect(panelNotes()).toEqual(["a", "b"])
  // Now the absence of `a` and `c` is certain. Being pinned does not save the tab of `a`.
  load("saved", "b")
  followRoute("/journal")
  closeMissingPanelTabs()
  expect([mainHrefs(), panelNotes()]).toEqual([["/o/b", "/journal"], ["b"]])
})

// Each row gives the redirects from old note to new, the address that follows, the main tabs with
// the active one in brackets, and the notes in the panel. In the second row `a` became `c`, which
// had a tab already: the two become one, in the place of `a`, on both sides.
test.for([
  ["merged", { a: "d" }, "/o/d", ["[/o/d]", "/o/b", "/o/c"], ["d", "b"]],
  ["merged into one that has a tab", { a: "c" }, "/o/c", ["[/o/c]", "/o/b"], ["c", "b"]],
  ["merged while another was in view", { b: "d" }, "/o/a", ["[/o/a]", "/o/d", "/o/c"], ["a", "d"]],
  ["deleted", {}, "/journal", ["[/journal]", "/o/b", "/o/c"], ["b"]],
] as const)(
  "a tab goes on when elsewhere its note was %s",
  ([, redirects, next, main, inPanel]) => {
    openAll("/o/a", "/o/b", "/o/c")
    followRoute("/o/a")
    openInPanel("a")
    openInPanel("b")
    // A deleted note leaves no redirect, so the empty row falls back to `a`, the note in view.
    const gone = Object.keys(redirects)[0] ?? "a"
    // `d` is loaded in each row but has no tab at first, so it can appear in a list only through a
    // redirect.
    load("saved", ...["a", "b", "c", "d"].filter(id => id !== gone))
    // Set after `load`, which puts the store back to its initial state.
    outlineStore.setState({ redirects: PersistentMap.from(Object.entries(redirects)) })
    // The address changes only after the notes have loaded.
    followRoute("/o/a")
    followRoute(next)
    closeMissingPanelTabs()
    expect(mainHrefs().map(href => (href === activeHref() ? `[${href}]` : href))).toEqual(main)
    expect(panelNotes()).toEqual(inPanel)
  },
)

// Note `b` has a tab already, so moving the tab of `a` there must not give a second one. One tab
// is left, it is active, and it has the block `x`.
test("a panel tab whose block lies in another note joins the tab of that note", () => {
  openInPanel("b")
  openInPanel("a", "x")
  movePanelTab(panelTab("a").id, "b")
  const { tabs, active } = panelStore.getState()
  expect(tabs).toMatchObject([{ id: active, objectId: "b", blockId: "x" }])
})

test("what another window pins is pinned here, and its other tabs stay there", () => {
  openAll("/o/a", "/o/b")
  togglePinMainTab(mainTab("/o/a").id)
  // The other window's tab of `c` gets the id that the tab of `a` has here, to force a clash of
  // ids between windows.
  const usedHere = mainTab("/o/a").id
  const pinned = (id: string) => ({
    id: id === "c" ? usedHere : id,
    href: `/o/${id}`,
    pinned: id !== "x",
  })
  // Elsewhere `x` is open but not pinned, `b` and `c` are pinned, and `a` is missing.
  const elsewhere = JSON.stringify({ tabs: ["x", "b", "c"].map(pinned), active: "x" })
  localStorage.setItem("plenk-os:main-tabs", elsewhere)
  // Browsers send this event only to the other windows of a site, so a test that writes to storage
  // itself must also send it by hand.
  dispatchEvent(new StorageEvent("storage", { key: "plenk-os:main-tabs" }))
  const { tabs } = mainTabsStore.getState()
  // `c` arrives pinned, `a` loses its pin because the other window has none for it, and `b` gains
  // one. The unpinned `x` does not come over, nor does the other window's choice of active tab.
  expect(tabs.map(tab => [tab.href, tab.pinned])).toEqual([
    ["/o/c", true],
    ["/o/a", false],
    ["/o/b", true],
  ])
  expect(activeHref()).toBe("/o/b")
  // Three different ids: the clash over `usedHere` was resolved, otherwise one id would stand for
  // two tabs.
  expect(new Set(tabs.map(({ id }) => id)).size).toBe(3)
  // If a window answered, the other one would answer again, and so on.
  expect(localStorage.getItem("plenk-os:main-tabs")).toBe(elsewhere)

  // While notes are being read, a new one isn't known yet.
  load("loading")
  dispatchEvent(new StorageEvent("storage", { key: "plenk-os:main-tabs" }))
  expect(mainTab("/o/b").pinned).toBe(true)
  load("saved", "a", "b")
  const withNew = JSON.stringify({ tabs: ["b", "c", "new"].map(pinned), active: "b" })
  localStorage.setItem("plenk-os:main-tabs", withNew)
  dispatchEvent(new StorageEvent("storage", { key: "plenk-os:main-tabs" }))
  expect(mainHrefs()).not.toContain("/o/new")
  // Any change of the list writes it to storage. The pin of the unknown note must be written along
  // with it, or this window would erase what the other one pinned.
  openMainTab(routeKey("/journal"), "new")
  expect(localStorage.getItem("plenk-os:main-tabs")).toContain("/o/new")
  // Loading the note is enough to make its tab appear. No further storage event is needed.
  load("saved", "a", "b", "new")
  expect(mainTab("/o/new").pinned).toBe(true)
  togglePinMainTab(mainTab("/o/new").id)
  openMainTab(routeKey("/journal"), "new")
  // Splitting gives two pieces when the address occurs once. The note is now a tab of its own and
  // must not also be stored as one still waited for.
  expect(localStorage.getItem("plenk-os:main-tabs")!.split("/o/new")).toHaveLength(2)
  localStorage.removeItem("plenk-os:main-tabs")
  dispatchEvent(new StorageEvent("storage", { key: "plenk-os:main-tabs" }))
})

test("the list follows the user, and storage the list", () => {
  followRoute("/journal")
  followRoute("/o/a")
  togglePinMainTab(mainTab("/o/a").id)
  // A pinned tab keeps its address, so this one opens beside it, whereas `/o/a` had replaced the
  // unpinned journal. The unknown note after it changes nothing.
  followRoute("/o/b/z/x")
  followRoute("/o/unknown")
  expect(mainHrefs()).toEqual(["/o/a", "/o/b/z/x"])
  const changes = vi.fn()
  const end = mainTabsStore.subscribe(changes)
  followRoute("/o/b/z/x")
  expect(changes).not.toHaveBeenCalled()
  end()
  const stored = JSON.parse(localStorage.getItem("plenk-os:main-tabs")!)
  expect(parseMainTabs(stored)).toEqual(mainTabsStore.getState())
})

test("stored tabs are read one by one", () => {
  const restored = parseMainTabs({
    active: "3",
    tabs: [
      { id: "1", href: "/calendar" },
      { id: "2", href: "/graph?x" },
      { id: "3", href: "/journal", pinned: true },
      { id: "1", href: "/tasks" },
      { id: "4", href: "/o/a", pinned: "yes" },
      null,
    ],
  })
  // The calendar's tab turns into the journal and absorbs tab 3, taking over its pin and its role
  // as the active one. The graph's tab is dropped, as is the second tab with id 1, and `"yes"`
  // does not count as a pin.
  expect(restored).toEqual({
    active: "1",
    tabs: [
      { id: "1", href: "/journal", key: "/journal", pinned: true },
      { id: "4", href: "/o/a", key: "object:a", objectId: "a", pinned: false },
    ],
  })
  for (const broken of [null, [], "x", { tabs: {} }]) {
    expect(parseMainTabs(broken)).toEqual({ tabs: [], active: "" })
  }
})

test("a tab closes only after its work is saved, and only if it is still the same", async () => {
  openAll("/o/a", "/o/b")
  const { id } = mainTab("/o/b")
  // The tab turns to `/o/c` during the save. Its id is unchanged, but it no longer shows what the
  // user asked to close, so the close is refused.
  vi.mocked(flushSaves).mockImplementationOnce(async () => followRoute("/o/c"))
  expect(await closeMainTab(id)).toBe(false)
  vi.mocked(flushSaves).mockImplementationOnce(async () =>
    outlineStore.setState({ saveState: "error" }),
  )
  expect(await closeMainTab(id)).toBe(false)
  expect(mainHrefs()).toEqual(["/o/a", "/o/c"])
  load("saved", "a", "b", "c")
  expect(await closeMainTab(id)).toBe(true)
  expect(navigate).toHaveBeenLastCalledWith({ href: "/o/a", replace: false })
  expect(await closeMainTab(mainTab("/o/a").id)).toBe(true)
  // Closing the last tab leaves the journal in its place, so the list does not end up empty.
  expect([mainHrefs(), activeHref()]).toEqual([["/journal"], "/journal"])
  expect(navigate).toHaveBeenLastCalledWith({ href: "/journal", replace: false })
})

test("pinned tabs refuse to close and stay when they are moved", async () => {
  openAll("/tasks", "/o/a")
  togglePinMainTab(mainTab("/o/a").id)
  closeActiveTab()
  removeMainTab(mainTab("/o/a").id)
  openInPanel("b")
  await moveMainTabToPanel(mainTab("/o/a").id, 0)
  // `/tasks` has no note behind it, so the move ends before the panel or the tab is touched.
  await moveMainTabToPanel(mainTab("/tasks").id)
  expect([mainHrefs(), panelNotes()]).toEqual([
    ["/tasks", "/o/a"],
    ["a", "b"],
  ])
  await movePanelTabToMain(panelTab("b").id, 0)
  expect([mainHrefs(), panelNotes()]).toEqual([["/o/b", "/tasks", "/o/a"], ["a"]])
  expect(activeHref()).toBe("/o/b")
})

test("the panel replaces its current note and keeps one tab for each", async () => {
  watchPanel()
  openInPanel("a")
  togglePinPanelTab(panelTab("a").id)
  // The pinned `a` can't be replaced, so `b` gets its own tab. The next call replaces `b` with
  // `c`, since `b` isn't pinned.
  openInPanel("b", null, "current")
  openInPanel("c", "block", "current")
  expect(panelNotes()).toEqual(["a", "c"])
  selectPanelView("graph", "notes")
  // A view is shown, so the note that was seen last counts as the current one.
  openInPanel("b", null, "current", false)
  expect([panelNotes(), panelStore.getState().active]).toEqual([["a", "c", "b"], "graph"])
  selectPanelView("notes", "graph")
  expect(activePanelTab(panelStore.getState())?.objectId).toBe("c")
  await closePanelTab(panelTab("a").id)
  await closePanelTab(panelTab("c").id)
  await closePanelTab(panelTab("b").id)
  // Without the second argument, closing passes over the pinned tab.
  expect(panelNotes()).toEqual(["a"])
  await closePanelTab(panelTab("a").id, true)
  togglePanel()
  togglePanel()
  expect(panelStore.getState()).toMatchObject({ open: true, tabs: [], active: "tree" })
})

test("equal columns stay equal when they are asked for again, and only a double click undoes them", () => {
  document.body.innerHTML =
    '<main data-slot="sidebar-inset"></main><aside data-right-panel></aside>'
  // The test DOM does no layout, so each element is given a width of 500 for the split to be
  // computed from.
  const boxes = vi.spyOn(Element.prototype, "getBoundingClientRect")
  boxes.mockReturnValue(new DOMRect(0, 0, 500, 800))
  const ratioAfter = (split: () => void) => {
    split()
    return panelStore.getState().ratio
  }
  expect([makeColumnsEven, makeColumnsEven, togglePanelEvenSplit].map(ratioAfter)).toEqual([
    0.5, 0.5, 0.38,
  ])
  boxes.mockRestore()
})

test("a stored panel opens on something that there is", () => {
  const tab = { id: "1", objectId: "a", scope: "x", part: "agency", blockId: "y" }
  // Tab 2 repeats the note of tab 1 and tab 3 has no note, so both go. `lastNote` names no tab and
  // goes too, and the block is not restored.
  const restored = parsePanelState(
    { open: true, active: "1", lastNote: "9", tabs: [tab, { ...tab, id: "2" }, { id: "3" }] },
    1000,
  )
  const kept = { id: "1", key: "a", objectId: "a", pinned: false, scope: "x", part: "agency" }
  expect(restored).toEqual({ open: true, active: "1", tabs: [kept], ratio: 0.38 })
  const active = (name: string) => parsePanelState({ active: name }, 1000).active
  expect(["toc", "notes", "graph"].map(active)).toEqual(["tree", "tree", "graph"])
  expect([panelView("related", [], false), panelView("related", [], true)]).toEqual([
    "tree",
    "related",
  ])
})

test("zooming moves the main area's address and the panel's pane", () => {
  const pane = { objectId: "a", scope: null, part: "agency" } as const
  setPane("part:agency:main", pane)
  // The main area zooms through the address alone. In the panel the pane in the store changes
  // instead, and zooming the pane of a part also records that part in `panel:1`.
  zoomPane("part:agency:main", "x")
  expect(navigate).toHaveBeenLastCalledWith({ href: "/o/a/z/x", replace: false })
  setPane("panel:1", { objectId: "a", scope: null })
  setPane("part:agency:panel:1", pane)
  const shown = () => outlineStore.getState().panes.get("panel:1")
  zoomPane("part:agency:panel:1", "x")
  expect(shown()).toEqual({ objectId: "a", scope: "x", part: "agency" })
  zoomPane("panel:1", null)
  expect(shown()).toEqual({ objectId: "a", scope: null })
})

test("scroll positions are stored after a while, the oldest forgotten", () => {
  vi.useFakeTimers()
  // This saves 501 positions, one more than are kept. The fake clock must be running before the
  // first save, because that is what starts the delay.
  for (let n = 0; n <= 500; n++) saveTabPosition(`main:${n}`, n)
  expect(localStorage.getItem("plenk-os:tab-positions")).toBeNull()
  vi.advanceTimersByTime(200)
  expect(Object.keys(JSON.parse(localStorage.getItem("plenk-os:tab-positions")!))).toHaveLength(500)
  expect([readTabPosition("main:0"), readTabPosition("main:500")]).toEqual([0, 500])
  vi.useRealTimers()
})
