/** An open page always ends up with the contents of the database, whatever happened in between. */
import { expect, test } from "vitest"
import { treeKey } from "#model/blocks/block.ts"
import { treeFromSpecs } from "#model/blocks/blockSpecs.ts"
import { textToContent } from "#model/content/contentText.ts"
import { defaultMergeChoices } from "#model/snapshots/mergePlan.ts"
import { pause } from "#shared/lib/pause.ts"
import {
  createNote,
  line,
  openOn,
  settle,
  shows,
  stateOf,
  topBlocks,
  write,
} from "../../../harness/openNotes.ts"
import type { TestClient } from "../../../harness/testClient.ts"
import { testDevices } from "../../../harness/testDevices.ts"
import { waitUntil } from "../../../harness/waitUntil.ts"

const { openDevices } = testDevices()

type DataStore = TestClient["data"]["dataStore"]

/** Wraps an operation of the data store. */
const replace = <Name extends keyof DataStore>(
  { data }: TestClient,
  name: Name,
  wrap: (run: DataStore[Name]) => (args: never) => Promise<unknown>,
): void => {
  // The new operation overwrites the old one on the data store object of this client only, and
  // nothing in this file puts it back. `wrap` gets the function that was there before, so a
  // wrapper can still run the real operation.
  Object.assign(data.dataStore, { [name]: wrap(data.dataStore[name]) })
}

const writeAtEnd = (client: TestClient, objectId: string, text: string): void => {
  // The note must already have a top-level line on this client, since the new line goes after the
  // last one that is shown there.
  const afterId = topBlocks(client, objectId).at(-1)!
  const op = { type: "insertAfter", afterId, blocks: [line(text)] } as const
  client.data.dispatch(op, undefined, { objectId })
}

test("a template that is laid into an empty note shows where somebody writes in another part of it", async () => {
  const [a, b] = await openDevices()
  const note = await createNote(a, "Plan")
  await openOn([a, b], note)
  await b.data.loadPart(note, "agency")
  await settle(b)
  // The outline of this part is in the store of B only because the part was loaded above. Without
  // that there would be no line to write in.
  const [id] = stateOf(b).trees.get(treeKey(note, "agency"))!.blocks.keys()
  const blocks = [line("What"), line("Why")]
  const layIn = { type: "insertTemplate", id: topBlocks(a, note)[0]!, blocks } as const
  a.data.dispatch(layIn, undefined, { objectId: note })
  const uploaded = settle(a)
  const place = { objectId: note, part: "agency" } as const
  // Thirty edits with pauses of 50 ms keep B writing for at least 1.5 seconds, so that the
  // template can arrive between unsaved edits and saves that end during a read.
  for (let word = 0; word < 30; word++) {
    const content = textToContent(`word ${word}`)
    b.data.dispatch({ type: "setContent", id: id!, content }, undefined, place)
    await pause(50)
  }
  await uploaded
  // This line goes after whatever B shows last at this moment, so the expected order depends on
  // the template being there already.
  writeAtEnd(b, note, "own")
  await shows(b, note, "What", "Why", "own")
})

test("what could not be read at once is read again", async () => {
  const [a, b] = await openDevices()
  const note = await createNote(a, "Plan", line("one"))
  await openOn([a, b], note)
  await settle(b)
  let reads = 0
  replace(b, "queryRows", run => async args => {
    // The count goes up before the check: the first call sees 0 and fails, the second sees 1 and
    // gets real rows.
    if (reads++) return run(args)
    throw new Error("the disk is busy")
  })
  write(a, note, topBlocks(a, note)[0]!, "one, by A")
  await shows(b, note, "one, by A")
  // The text alone would not prove that a failed read was repeated. A count of 2 or more does, as
  // the first call has thrown.
  expect(reads).toBeGreaterThan(1)
})

test("a line that had left the device for a moment shows again", async () => {
  const [a, b] = await openDevices()
  const note = await createNote(a, "Plan", line("one"))
  const other = await createNote(a, "Other", line(""))
  // Both notes are opened, since `refreshBlocks` looks only at objects whose outlines are loaded.
  for (const each of [other, note]) await openOn([a, b], each)
  await settle(b)
  let isAway = true
  replace(b, "readBlocks", run => async args => {
    const { rows } = await run(args)
    // Only the answer that B gets lacks the line. The database itself isn't changed by this.
    return { rows: isAway ? rows.filter(({ content }) => !content.includes("two")) : rows }
  })
  writeAtEnd(a, note, "two")
  await settle(a)
  await settle(b)
  isAway = false
  // Nothing new is written in the first note. The change in the other one only makes B refresh,
  // and B must then read the first note again.
  write(a, other, topBlocks(a, other)[0]!, "later")
  await shows(b, other, "later")
  await shows(b, note, "one", "two")
})

test("a line that was folded elsewhere for a moment only is open again", async () => {
  const [a, b] = await openDevices()
  const note = await createNote(a, "Plan", line("one", line("child")), line("two"))
  const other = await createNote(a, "Other", line(""))
  for (const each of [other, note]) await openOn([a, b], each)
  await settle(b)
  const [one, two] = topBlocks(a, note) as [string, string]
  let isFolded = true
  replace(b, "readBlocks", run => async args => {
    const { rows } = await run(args)
    return { rows: rows.map(row => (isFolded && row.id === one ? { ...row, collapsed: 1 } : row)) }
  })
  write(a, note, two, "later")
  await shows(b, note, "one…", "-child", "later")
  // The fold was never in the database, so no further change will announce that the line is open.
  // Only another read of the rows can show it.
  isFolded = false
  write(a, other, topBlocks(a, other)[0]!, "later still")
  await shows(b, note, "one", "-child", "later")
})

test("a new title shows also when it came while this page could not save its own", async () => {
  const [a, b] = await openDevices()
  const note = await createNote(a, "Plan", line("one"))
  await openOn([a, b], note)
  await settle(b)
  const renaming: Promise<boolean>[] = []
  replace(b, "updateObjects", () => async () => {
    // The delay leaves time for the refresh to meet the new title of B before saving it fails.
    await pause(100)
    throw new Error("the disk is full")
  })
  replace(b, "queryRows", run => async args => {
    const answer = await run(args)
    // Rows with `seq` come from the list of object changes. B renames the note once, after that
    // list was read but before the caller gets it, so `refreshObjects` can find an object newer
    // than the one it started with.
    if (!renaming.length && answer.rows.some(row => Object.hasOwn(row as object, "seq"))) {
      renaming.push(b.data.updateObjectFields(note, { title: "Plan by B" }))
    }
    return answer
  })
  await a.data.updateObjectFields(note, { title: "Plan by A" })
  await waitUntil(() => renaming.length, "the change")
  expect(await renaming[0]).toBe(false)
  // `refreshObjects` moves `seenChange` on even when it passes an object over. The title of A can
  // still come later because `passedOver` keeps the id for the next refresh.
  await waitUntil(() => stateOf(b).objects.get(note)!.title === "Plan by A", "the title")
})

test("a note that is opened while a merge runs shows after it", async () => {
  const [a, b] = await openDevices()
  const note = await createNote(a, "Plan", line("one"))
  const other = await createNote(a, "Other", line("two"))
  await openOn([b], other)
  await waitUntil(() => stateOf(b).objects.has(note), "the note")
  b.data.outlineStore.setState({ mergeBusy: true })
  // This must resolve while the flag is still set, as the flag is cleared only afterwards.
  await b.data.openNote(note)
  b.data.outlineStore.setState({ mergeBusy: false })
  await shows(b, note, "one")
})

test("a note has the lines of the one that was merged into it as soon as the caret leaves that", async () => {
  const [a, b] = await openDevices()
  const [draft, plan] = [
    await createNote(a, "Draft", line("one")),
    await createNote(a, "Plan", line("two")),
  ]
  for (const note of [plan, draft]) await openOn([b], note)
  await settle(a)
  b.data.setPane("main", { objectId: draft, scope: null })
  // `isWrittenIn` needs both the pane that shows the draft and the caret in that pane. Together
  // they make the page keep the draft after the merge.
  b.data.setEditing({ pane: "main", id: topBlocks(b, draft)[0]!, caret: "end" })
  let reads = 0
  replace(b, "readBlocks", run => async (args: { readonly objectId: string }) => {
    const answer = await run(args)
    // After a write the page reads the rows again, since the first ones may be older.
    if (args.objectId === plan && !reads++) b.data.replaceTreesQuietly(new Map())
    return answer
  })
  // The snapshot is taken before the merge, which gets it as `before`.
  const { snapshot: before } = await a.data.dataStore.mergeSnapshot({ ids: [draft, plan] })
  const ids = { sourceId: draft, targetId: plan }
  const choices = defaultMergeChoices
  await a.data.dataStore.mergeObjects({ ...ids, before, choices, branchTitle: "Draft" })
  await waitUntil(() => reads, "the merge")
  await settle(b)
  // Without the caret, `endMerges` lets the draft go without calling `showTarget`, so the lines of
  // the target have to be right by another way.
  b.data.setEditing(null)
  await shows(b, plan, "two", "Draft", "-one")
})

test("a merge that the server refuses before the page has looked at its rows is gone from the screen", async () => {
  const [, b] = await openDevices()
  const note = await createNote(b, "Plan", line("one"))
  const other = await createNote(b, "Other", line("two"))
  await openOn([b], note)
  await settle(b)
  const merged = treeFromSpecs([line("one"), line("two")], Date.now())
  // The second line is put into the store directly and not dispatched as an edit. The new map also
  // drops every other loaded outline.
  b.data.outlineStore.setState({ trees: new Map([[note, merged]]) }, "database")
  await b.data.openNote(other)
  write(b, other, topBlocks(b, other)[0]!, "later")
  await shows(b, note, "one")
})

test("what the server refuses is gone from the screen, also when the page was refreshed before it was saved", async () => {
  const [, b] = await openDevices()
  const note = await createNote(b, "Plan", line("one"))
  await openOn([b], note)
  await settle(b)
  write(b, note, topBlocks(b, note)[0]!, "one and more")
  // At this refresh the edit is still unsaved, so the line stays although the database has the old
  // text. The refresh after the save must not take that earlier agreement as proof that nothing
  // has changed.
  await b.data.refreshTables(new Set(["blocks"]))
  // The database has the old row again before the page reads it.
  replace(b, "apply", () => async () => ({}))
  await b.data.flushSaves()
  await b.data.refreshTables(new Set(["blocks"]))
  await shows(b, note, "one")
})
