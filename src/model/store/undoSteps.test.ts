/*
 * Checks how edits of outlines become steps of undo, and what undo and redo do when an outline was
 * changed, moved, unloaded or replaced in between. The tests edit the shared `outlineStore`
 * through its dispatching functions, then compare text, order, caret and stacks after `undo` and
 * `redo`. The store, the hooks and the clock outlive a single test, so they are set up and put
 * back around each one. Time stands still unless a test moves it, so writes to the same block in a
 * row fall into one step. Several tests keep a state or its stacks and set them again, to try
 * another outcome from the same point.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest"
import { PersistentMap } from "#shared/lib/persistentMap.ts"
import { createRandom } from "../../../harness/random.ts"
import type { BlockSpec, BlockTree, ObjectPart } from "../blocks/block.ts"
import { treeFromSpecs } from "../blocks/blockSpecs.ts"
import { documentOrder } from "../blocks/treeReading.ts"
import { contentPlainText, textToContent } from "../content/contentText.ts"
import type { TreeOp } from "../ops/treeOp.ts"
import { setCaretReader, setHistoryFailureHandler, setShowRestored } from "./outlineHooks.ts"
import { initialOutlineState } from "./outlineState.ts"
import {
  breakHistoryGroup,
  dispatch,
  dispatchAllParts,
  dispatchAndFocus,
  dropHistory,
  moveBlocksToPart,
  outlineStore,
  setEditing,
  setPane,
  setSelection,
  setTree,
} from "./outlineStore.ts"
import { redo, undo } from "./undo.ts"

const { getState, setState } = outlineStore

/**
 * The text of a line is its id, so a text that reads like its id again shows that an edit was
 * undone. Without children the spread gets 0, which adds no `children` key.
 */
const line = (id: string, ...children: BlockSpec[]): BlockSpec => ({
  id,
  content: textToContent(id),
  ...(children.length && { children }),
})

/**
 * One row with two empty cells, so that writing in column 0 and in column 1 can be told apart.
 */
const table: BlockSpec = {
  id: "table",
  kind: "table",
  content: [{ type: "hardBreak" }],
  props: { cells: [[[], []]] },
}

/** A note with the outline a, b > c, d and a table; it is shown in the main pane. */
beforeEach(() => {
  // Whether typing joins the newest step depends on the time between edits, so the clock must be
  // under the control of the test. It starts above 0, which lets a test tell a fresh `lastUpdated`
  // from the 0 given to `treeFromSpecs`.
  vi.useFakeTimers({ now: 1_000_000 })
  setState(initialOutlineState)
  setTree("note", treeFromSpecs([line("a"), line("b", line("c")), line("d"), table], 0))
  setPane("main", { objectId: "note", scope: null })
})

afterEach(() => {
  // Hooks that a test has set would otherwise still be called during the next tests.
  setCaretReader(() => null)
  setShowRestored(() => {})
  setHistoryFailureHandler(() => {})
  vi.restoreAllMocks()
  vi.useRealTimers()
})

/**
 * Without a target the edit goes to the note in the main pane. `history: false` makes the edit
 * without recording a step.
 */
const write = (id: string, text: string, options?: { history: boolean }) =>
  dispatch({ type: "setContent", id, content: textToContent(text) }, undefined, undefined, options)

const writeCell = (column: number, text: string) =>
  dispatch({ type: "setTableCell", id: "table", row: 0, column, content: textToContent(text) })

/**
 * Returns a function, so that the drop happens when the test runs and not while the table of cases
 * is built, before the outline exists.
 */
const drop = (ids: readonly string[], place: "before" | "after", targetId: string) => () =>
  dispatch({ type: "moveBlocks", ids, place, targetId })

/**
 * `key` is the key of a tree: the id of the object for its notes, or that id with the part behind
 * it, as in `note#agency`.
 */
const textOf = (id: string, key = "note") =>
  contentPlainText(getState().trees.get(key)!.blocks.get(id)!.content)

/**
 * Gives the order but not the depth: with d beside b or under it, the string is "a b c d table"
 * both times. Where nesting counts, compare trees through `plain`.
 */
const order = (key = "note") => documentOrder(getState().trees.get(key)!).join(" ")

const later = (ms: number) => vi.advanceTimersByTime(ms)

/**
 * Turns the maps into objects that `toEqual` can compare by content. Empty lists of children are
 * left out, so that a block with an empty list equals one without an entry.
 */
const plain = (tree: BlockTree) => ({
  blocks: Object.fromEntries(tree.blocks),
  children: Object.fromEntries([...tree.children].filter(([, ids]) => ids.length)),
})

// Each case gives the number of steps that its edits must leave. The burst lasts 1998 ms and is
// still one step, since each joined edit renews the time of the step and only the gap of 999 ms
// counts. A gap of exactly 1000 ms is no longer below the window. Going back to line a after line
// d starts a new step, because an edit is compared with the newest step alone.
test.each<[string, number, () => unknown]>([
  [
    "a burst of typing",
    1,
    () => [write("a", "1"), later(999), write("a", "12"), later(999), write("a", "123")],
  ],
  ["typing after a pause", 2, () => [write("a", "1"), later(1000), write("a", "12")]],
  ["typing here, there and here", 3, () => [write("a", "1"), write("d", "1"), write("a", "12")]],
  [
    "typing in a line that two parts have",
    2,
    () => {
      // Both parts have a block with the id a. The merge key contains the key of the tree, so
      // writing in one part can't join a step of the other.
      setTree("note#agency", treeFromSpecs([line("a")], 0))
      write("a", "1")
      const op = { type: "setContent", id: "a", content: [] } as const
      dispatch(op, undefined, { objectId: "note", part: "agency" })
    },
  ],
  ["two cells of a table", 2, () => [writeCell(0, "1"), writeCell(0, "12"), writeCell(1, "1")]],
  ["a step closed on purpose", 2, () => [write("a", "1"), breakHistoryGroup(), write("a", "12")]],
  ["typing after a redo", 2, () => [write("a", "1"), undo(), redo(), write("a", "12")]],
  ["what is no step of its own", 0, () => write("a", "1", { history: false })],
  ["an edit that changes nothing", 0, () => dispatch({ type: "indent", ids: ["a"] })],
  ["a drop below the line above", 0, drop(["b"], "after", "a")],
  ["a drop above the line below", 0, drop(["a", "b"], "before", "d")],
])("steps of undo: %s", (_, steps, edit) => {
  edit()
  expect(getState().undoStack).toHaveLength(steps)
  let undone = 0
  // Counting the undos as well shows that each step on the stack really can be undone, and that
  // none does nothing.
  while (undo()) undone++
  expect(undone).toBe(steps)
})

test("a long burst weighs no more than one edit, and its undo brings back text and caret", () => {
  // This offset stands for the caret in the page and differs from the offsets set with
  // `setEditing`, so the last expectation can tell which of them was used.
  setCaretReader(() => ({ id: "a", offset: 7 }))
  write("a", "a 😀")
  // Longer than the merge window, so the first text stays a step of its own and the burst below
  // becomes the second.
  later(5000)
  setEditing({ id: "a", caret: 4 })
  // The clock doesn't move, so 499 writes join into one step. The two emoji share the first half
  // of their surrogate pair, so a plain comparison by code unit would find the change in the
  // middle of the character.
  for (let length = 1; length < 500; length++) write("a", `a 😁${"x".repeat(length)}`)
  expect(getState().undoStack).toHaveLength(2)
  // Patches of the same block are folded, so only the last text of 503 characters and the text
  // before the burst are kept. With the texts in between, the step would be far larger.
  expect(JSON.stringify(getState().undoStack.at(-1)).length).toBeLessThan(1200)

  undo()
  expect(textOf("a")).toBe("a 😀")
  // Behind the emoji that has come back, not between its halves.
  expect(getState().editing).toEqual({ pane: "main", id: "a", caret: 4 })
  redo()
  expect(textOf("a")).toHaveLength(503)
  // The 7 comes from the caret reader above; the end of the text would be 503.
  expect(getState().editing).toEqual({ pane: "main", id: "a", caret: 7 })
})

test("undoing what was done before anybody wrote leaves the caret in sight", () => {
  // These three steps are made while nobody writes, so they have no caret of their own and
  // `caretInSight` decides where it goes.
  dispatch({ type: "setKind", ids: ["a"], kind: "todo" })
  dispatch({ type: "toggleCollapse", id: "b" })
  dispatch({ type: "toggleCollapse", id: "b" })
  setEditing({ id: "c", caret: 1 })
  // Undoing the second toggle folds b again and hides c. The caret moves to b, the nearest
  // ancestor that is still visible.
  undo()
  expect(getState().editing).toEqual({ pane: "main", id: "b", caret: "end" })
  const { editing } = getState()
  undo()
  undo()
  // The remaining two undos hide nothing that the caret is in, so the very same object must stay
  // in the state, not an equal one.
  expect(getState().editing).toBe(editing)
})

test("redoing what was written before the caret left puts it behind the text", () => {
  setEditing({ id: "a", caret: "end" })
  write("a", "a and more")
  // The caret has left before the undo, so the redo has to find its place from the change in the
  // text: 10 is the length of "a and more", as 1 is that of "a".
  setEditing(null)
  undo()
  expect(getState().editing).toEqual({ pane: "main", id: "a", caret: 1 })
  redo()
  expect(getState().editing).toEqual({ pane: "main", id: "a", caret: 10 })
})

test("the last 200 steps are kept", () => {
  for (let step = 1; step <= 201; step++) {
    write("a", `${step}`)
    // Needed because no time passes: without it the 201 writes would join into one step.
    breakHistoryGroup()
  }
  for (let step = 0; step < 200; step++) expect(undo()).toBe(true)
  expect(undo()).toBe(false)
  // The first of 201 steps has fallen out, so the oldest one left is the change from "1" to "2",
  // and its undo ends at "1".
  expect(textOf("a")).toBe("1")
  expect(getState().redoStack).toHaveLength(200)
})

test("folding in between neither stops an undo nor is undone, and leaves the redo be", () => {
  write("b", "changed")
  write("d", "changed")
  undo()
  const fold: TreeOp = { type: "toggleCollapse", id: "b" }
  // The fold is made between an undo and a redo. As it is not recorded, it doesn't empty the redo
  // stack, and the patches of text still fit the block although its `collapsed` has changed.
  dispatch(fold, undefined, undefined, { history: false })
  expect(undo()).toBe(true)
  expect(textOf("b")).toBe("b")
  expect(getState().trees.get("note")!.blocks.get("b")!.collapsed).toBe(true)
  expect([redo(), redo(), textOf("d")]).toEqual([true, true, "changed"])
})

test("steps fit an outline that was put back as an equal copy", () => {
  dispatch({ type: "indent", ids: ["d"] })
  const { blocks, children } = getState().trees.get("note")!
  // The cloned blocks have equal values but are other objects, so the undo succeeds only if steps
  // are matched against the outline by value.
  const copy = <Value>(map: PersistentMap<Value>) =>
    PersistentMap.from([...map].map(([key, value]) => [key, structuredClone(value)] as const))
  setTree("note", { blocks: copy(blocks), children: copy(children) })
  const failed = vi.fn()
  setHistoryFailureHandler(failed)
  expect(undo()).toBe(true)
  expect(order()).toBe("a b c d table")
  expect(failed).not.toHaveBeenCalled()
})

test("steps that no longer fit are passed over, which is said once, and older ones come next", () => {
  const failed = vi.fn()
  setHistoryFailureHandler(failed)
  write("d", "first")
  write("a", "1")
  // Splits the writing in a into two steps, so that two steps in a row no longer fit once the
  // block has changed.
  later(2000)
  write("a", "2")
  const { trees } = getState()
  // The outline changes without an edit, and nobody calls `dropHistory`.
  const note = trees.get("note")!
  const changed = { ...note.blocks.get("a")!, content: textToContent("by another") }
  setTree("note", { ...note, blocks: note.blocks.set("a", changed) })
  // The first undo passes over both steps of a and reports that. It returns true although no text
  // changes, and leaves the step of d for the next press.
  expect([undo(), textOf("a"), textOf("d")]).toEqual([true, "by another", "first"])
  expect(failed.mock.calls).toEqual([[{ objectId: "note", direction: "undo", why: "hasChanged" }]])
  expect([undo(), textOf("d"), undo()]).toEqual([true, "d", false])
  expect(failed).toHaveBeenCalledOnce()
})

test("steps of outlines that are no longer loaded are passed over", () => {
  write("a", "1")
  setTree("other", treeFromSpecs([line("x")], 0))
  dispatch({ type: "setContent", id: "x", content: [] }, undefined, { objectId: "other" })
  const all = getState()
  // Starts from `all` each time, which brings back the stacks along with the trees, so the second
  // call isn't affected by the undos after the first.
  const unload = (...keys: string[]) =>
    setState({ ...all, trees: new Map([...all.trees].filter(([key]) => !keys.includes(key))) })
  unload("other")
  expect([undo(), textOf("a"), undo()]).toEqual([true, "a", false])
  // The user is told only about the note that is shown.
  const failed = vi.fn()
  setHistoryFailureHandler(failed)
  unload("other", "note")
  expect([undo(), undo()]).toEqual([true, false])
  expect(failed.mock.calls.map(([{ objectId }]) => objectId)).toEqual(["note"])
})

test("while a merge swaps data every edit is refused", () => {
  write("a", "1")
  setTree("note#agency", treeFromSpecs([line("x")], 0))
  setState({ mergeBusy: true })
  const before = getState()
  expect(write("a", "2").changed).toBe(false)
  expect(dispatchAllParts("note", { type: "normalizeHeadings" })).toEqual([])
  expect([moveBlocksToPart("main", ["a"], "agency"), undo(), redo()]).toEqual([false, false, false])
  // The same object, not an equal one: a refused edit must not touch the state at all.
  expect(getState()).toBe(before)
})

/**
 * Each part gets one line named after it with a child below, which `normalizeHeadings` turns into
 * a heading.
 */
const openParts = (...parts: ObjectPart[]) => {
  for (const part of parts) {
    setTree(`note#${part}`, treeFromSpecs([{ ...line(part, line(`${part}-child`)) }], 0))
  }
}

test("one edit of several parts is one step", () => {
  setTree("note", treeFromSpecs([line("plain")], 0))
  openParts("agency", "reference")
  const results = dispatchAllParts("note", { type: "normalizeHeadings" })
  expect(results.map(({ part, result }) => [part, result.changed])).toEqual([
    ["notes", false],
    ["agency", true],
    ["reference", true],
  ])
  // One entry holds a change for each part that was altered. The notes gave no change, so their
  // key is missing from it.
  const [entry, ...more] = getState().undoStack
  expect([entry!.changes.map(({ key }) => key), more]).toEqual([
    ["note#agency", "note#reference"],
    [],
  ])
  const kinds = () =>
    ["agency", "reference"].map(
      part => getState().trees.get(`note#${part}`)!.blocks.get(part)!.kind,
    )
  expect(kinds()).toEqual(["h2", "h2"])
  undo()
  expect(kinds()).toEqual([undefined, undefined])
})

test("an undo in a part that is not shown asks for it", async () => {
  const show = vi.fn()
  setShowRestored(show)
  openParts("agency")
  const agencyPane = "part:agency:main"
  setPane(agencyPane, { objectId: "note", scope: null, part: "agency" })
  setEditing({ pane: agencyPane, id: "agency", caret: 0 })
  write("agency", "1")
  // While the pane of the agency is open, the caret returns there and nothing is asked for. This
  // is why a single call is expected further down.
  undo()
  expect(getState().editing).toMatchObject({ pane: agencyPane, id: "agency" })
  redo()

  setPane(agencyPane, null)
  undo()
  expect(getState().editing).toBeNull()
  // `restoreCaret` calls the hook in a microtask, so the test has to yield once before it looks at
  // the calls.
  await Promise.resolve()
  expect(show.mock.calls).toEqual([
    [{ kind: "part", pane: "main", objectId: "note", part: "agency" }],
  ])

  // The line was written while the page showed only the agency, and is undone while
  // that stands below the notes.
  setPane("main", { objectId: "note", scope: null, part: "agency" })
  setEditing({ pane: "main", id: "agency", caret: 0 })
  write("agency", "2")
  setPane("main", { objectId: "note", scope: null })
  setPane(agencyPane, { objectId: "note", scope: null, part: "agency" })
  // The main pane now shows the notes, so the pane in the snapshot no longer fits, and the caret
  // goes to the pane for the agency that belongs to it.
  undo()
  expect(getState().editing?.pane).toBe(agencyPane)
})

test("blocks move to another part and back, tabs excepted", () => {
  openParts("agency")
  const tabs: BlockSpec = {
    id: "tabs",
    kind: "tabs",
    content: [],
    children: [{ ...line("tab", line("inside")), kind: "tab" }],
  }
  setTree("note", treeFromSpecs([line("a"), line("b", line("c")), tabs], 0))
  const before = plain(getState().trees.get("note")!)
  setSelection({ anchor: "a", head: "c" })
  // Three moves that are refused: a tab can't leave its tabs, a is already in the notes, and the
  // reference has no tree here.
  expect(moveBlocksToPart("main", ["tab"], "agency")).toBe(false)
  expect(moveBlocksToPart("main", ["a"], "notes")).toBe(false)
  expect(moveBlocksToPart("main", ["a"], "reference")).toBe(false)
  // c is given along with its parent b and is moved once, still below it. The tab in the list is
  // skipped without stopping the others.
  expect(moveBlocksToPart("main", ["b", "c", "tab"], "agency")).toBe(true)
  expect([order(), order("note#agency")]).toEqual(["a tabs tab inside", "agency agency-child b c"])
  expect(getState().trees.get("note#agency")?.blocks.get("b")?.lastUpdated).toBeGreaterThan(0)
  expect(getState().selection).toBeNull()
  undo()
  expect(plain(getState().trees.get("note")!)).toEqual(before)
  expect(order("note#agency")).toBe("agency agency-child")
  // The move cleared the selection; the undo brings it back from a to c, with the blocks in
  // between.
  expect(getState().selectedList).toEqual(["a", "b", "c"])
})

test("what a site tells of a link that has gone to another part by then is undone with that", () => {
  const src = "https://example.org/"
  openParts("agency")
  const link: BlockSpec = { id: "link", kind: "bookmark", content: [], props: { src } }
  setTree("note", treeFromSpecs([line("a"), link], 0))
  moveBlocksToPart("main", ["link"], "agency")
  // The answer is no step of its own. `joinAnswer` adds it to the newest step that changed the
  // link in the agency, here the move, so one undo takes back both and one redo brings both again.
  const answer = { type: "describeLink", id: "link", src, meta: { title: "A walk" } } as const
  dispatch(answer, undefined, { objectId: "note", part: "agency" })
  undo()
  expect([order(), order("note#agency")]).toEqual(["a link", "agency agency-child"])
  redo()
  expect([order(), textOf("link", "note#agency")]).toEqual(["a", "A walk"])
})

test("the caret follows an edit only when the edit changed something", () => {
  setEditing({ id: "a", caret: 0 })
  // The first line has nothing above it to be indented under, so the edit changes nothing and the
  // requested focus on d is ignored.
  dispatchAndFocus({ type: "indent", ids: ["a"] }, { id: "d", caret: "end" })
  expect(getState().editing?.id).toBe("a")
  dispatchAndFocus({ type: "indent", ids: ["d"] }, { id: "d", caret: "end" })
  expect(getState().editing).toEqual({ pane: "main", id: "d", caret: "end" })
})

test.each([1, 2, 3])("a long session is undone and redone to the same outlines (seed %i)", seed => {
  const { next: random, pick: pickFrom } = createRandom(seed)
  // Ids and choices come from the seeded generator, so a failing seed gives the same session
  // again.
  vi.spyOn(Math, "random").mockImplementation(random)
  vi.spyOn(crypto, "randomUUID").mockImplementation(() => `id-0-0-0-${random()}`)
  openParts("agency")
  const failed = vi.fn()
  setHistoryFailureHandler(failed)
  const outlines = () => [...getState().trees.values()].map(plain)
  const start = outlines()
  // Each round adds at most one step, so 190 rounds stay below the limit of 200 and undoing can
  // get back to the start.
  for (let step = 0; step < 190; step++) {
    const pane =
      random() < 0.7 ? { objectId: "note" } : { objectId: "note", part: "agency" as const }
    const tree = getState().trees.get(pane.part ? "note#agency" : "note")!
    // Sorted, so that a pick depends on the seed and the ids alone, not on the order in which the
    // map gives its keys.
    const ids = [...tree.blocks.keys()].sort()
    const pick = () => pickFrom(ids)
    const id = pick()
    const content = textToContent("x".repeat(random() * 5))
    const ops: TreeOp[] = [
      { type: "setContent", id, content },
      { type: "setContent", id, content },
      { type: "split", id, before: content, after: content },
      { type: "mergeIntoPrevious", id },
      { type: "indent", ids: [id, pick()] },
      { type: "outdent", ids: [id] },
      { type: "moveUp", ids: [id] },
      { type: "moveBlocks", ids: [id, pick()], targetId: pick(), place: "child" },
      {
        type: "paste",
        id,
        before: content,
        after: [],
        blocks: [line("new", line("below")), table],
      },
      { type: "delete", ids: [id] },
      { type: "toggleTodo", ids: [id, pick()] },
      { type: "toggleCollapse", id },
      { type: "setKind", ids: [id], kind: "task" },
      { type: "commitTask", id, objectId: "made" },
    ]
    // Pauses of up to 1500 ms lie on both sides of the merge window, so some writes can join and
    // others can't.
    later(random() * 1500)
    if (random() < 0.1) moveBlocksToPart("main", [id], "agency")
    else dispatch(pickFrom(ops), undefined, pane)
    // An undo that isn't followed by a redo leaves a step on the redo stack, which the next
    // recorded edit has to empty.
    if (random() < 0.2 && undo() && random() < 0.8) redo()
  }
  const end = outlines()
  const steps = getState().undoStack.length
  while (undo()) {}
  expect(outlines()).toEqual(start)
  // Counts the steps instead of redoing until nothing is left: if the last round ended with an
  // undo, its step still lies on the redo stack and would lead beyond `end`.
  for (let step = 0; step < steps; step++) redo()
  expect(outlines()).toEqual(end)
  expect(failed).not.toHaveBeenCalled()
  // Makes sure that the session was more than a few edits that changed nothing.
  expect(steps).toBeGreaterThan(50)
})

test("no step takes away or doubles a line that lives in another note by now", () => {
  const failures: string[] = []
  setHistoryFailureHandler(({ objectId }) => failures.push(objectId))
  setTree("other", treeFromSpecs([line("x")], 0))
  // A move between notes is two steps, a deletion in one and an insertion in the other. They are
  // linked only by the id of the block.
  const moveAway = () => {
    dispatch({ type: "delete", ids: ["d"] })
    const blocks = [line("d")]
    dispatch({ type: "insertAfter", afterId: "x", blocks }, undefined, { objectId: "other" })
  }
  write("a", "before")
  moveAway()
  write("a", "after")
  // Whichever of the two notes another device changes, neither half of the move is undone.
  for (const changed of ["note", "other"]) {
    const all = getState()
    dropHistory([changed])
    // There are four steps at most, so this uses up what is left. The writing in a may be undone,
    // but d must stay in the other note alone.
    for (let steps = 0; steps < 4; steps++) undo()
    expect([order(), order("other"), undo()]).toEqual(["a b c table", "x d", false])
    setState(all)
  }
  failures.length = 0
  // Between the two steps, either can still bring the line back.
  for (let steps = 0; steps < 2; steps++) undo()
  expect([order(), order("other")]).toEqual(["a b c table", "x"])
  const { undoStack, redoStack } = getState()
  // Loses the deletion but keeps the insertion, since partners are looked for within one stack.
  // The redo is then the one way left to bring d back.
  dropHistory(["note"])
  redo()
  expect(order("other")).toBe("x d")
  undo()
  // Puts the stacks back to try the opposite: the insertion is lost, and undoing the deletion
  // returns d to its first note.
  setState({ undoStack, redoStack })
  dropHistory(["other"])
  undo()
  expect([order(), order("other")]).toEqual(["a b c d table", "x"])

  // Another device has moved the line, which this one deletes.
  dispatch({ type: "delete", ids: ["d"] })
  // The other note has d already, so undoing the deletion would double it. The step is passed over
  // and reported instead.
  setTree("other", treeFromSpecs([line("x"), line("d")], 0))
  undo()
  expect(failures).toEqual(["note"])
  expect([order(), order("other")]).toEqual(["a b c table", "x d"])
})

test("when the step that somebody means was lost, none out of sight is taken in its place", () => {
  const failed = vi.fn()
  setHistoryFailureHandler(failed)
  setTree("other", treeFromSpecs([line("x")], 0))
  const writeElsewhere = (text: string) =>
    dispatch({ type: "setContent", id: "x", content: textToContent(text) }, undefined, {
      objectId: "other",
    })
  const steps = [() => write("a", "1"), () => writeElsewhere("1"), () => write("a", "2")]
  for (const step of [...steps, () => writeElsewhere("2")]) {
    step()
    vi.advanceTimersByTime(2000)
  }
  // Undoes the second text of x, the second of a and the first of x. The redo stack now gives them
  // back in the opposite order, with the step of a in the middle.
  for (let count = 0; count < 3; count++) undo()
  // Another device changes the note that is shown: its first step and the redo of its second one are gone.
  dropHistory(["note"])
  expect([redo(), textOf("x", "other")]).toEqual([true, "1"])
  expect(failed).not.toHaveBeenCalled()
  // The step of a has become a mark that it was lost. This press only reports it, and x keeps its
  // text instead of silently changing in a note out of sight.
  expect([redo(), textOf("x", "other")]).toEqual([true, "1"])
  expect(failed.mock.lastCall![0]).toMatchObject({ objectId: "note", direction: "redo" })
  // The user was told of the lost step, so the next press takes the step below it.
  expect([redo(), textOf("x", "other")]).toEqual([true, "2"])
  // A new step leaves nothing to be redone, and so nothing to be told.
  undo()
  // The new step empties the redo stack, including any mark of a lost step, so the next redo
  // returns false and reports nothing.
  write("b", "new")
  failed.mockClear()
  expect(redo()).toBe(false)
  expect(failed).not.toHaveBeenCalled()
})
