/*
 * Edits notes on one or two test devices so that lines leave one note, turn up in another or come
 * back, and checks that none is lost, doubled or wrongly deleted. A move is two commands here, a
 * deletion in one note and an insertion in another, tied together only by the line ids. The edits
 * go through `dispatch` into the page's memory, are written by `flushSaves` or `settle`, and are
 * then compared with what a reopened page or the second device shows. Two of the tests replace
 * `dataStore.apply`, so that writes fail by chance or never give an answer.
 */
import { expect, test } from "vitest"
import { specsFromTree } from "#model/blocks/blockSpecs.ts"
import { childrenOf } from "#model/blocks/treeReading.ts"
import {
  createNote,
  line,
  linesOf,
  openOn,
  settle,
  shows,
  stateOf,
  topBlocks,
  write,
} from "../../../harness/openNotes.ts"
import { createRandom } from "../../../harness/random.ts"
import type { TestClient } from "../../../harness/testClient.ts"
import { testDevices } from "../../../harness/testDevices.ts"
import { waitUntil } from "../../../harness/waitUntil.ts"

const { openDevices, reopen } = testDevices()

type Target = { readonly objectId: string }

// Steps, picks and failing writes all draw from one seeded generator, so an additional draw
// anywhere changes what these seeds cover.
test.for([516, 518, 559])(
  "whatever goes from note to note is never lost, seed %i",
  { timeout: 60_000 },
  async seed => {
    let typed = 0
    const { next: random, pick } = createRandom(seed)
    const [a, b] = await openDevices()
    const notes: string[] = []
    for (const title of ["A", "B", "C"]) {
      notes.push(await createNote(a, title, line("one"), line("two", line("below")), line("three")))
    }
    for (const note of notes) await openOn([a, b], note)
    await settle(a)

    // The blocks are read before the deletion, because the tree no longer has them afterwards. A
    // note gives a line away only if it has two or more, so one stays behind and `pick` finds a
    // line to insert after when this note is the target.
    const move = (from: string, to: string) => {
      const ids = topBlocks(a, from)
      if (from === to || ids.length < 2) return
      const id = pick(ids)
      const blocks = specsFromTree(stateOf(a).trees.get(from)!, [id], true)
      const afterId = pick(topBlocks(a, to))
      a.data.dispatch({ type: "delete", ids: [id] }, undefined, { objectId: from })
      a.data.dispatch({ type: "insertAfter", afterId, blocks }, undefined, { objectId: to })
    }
    // Undo and redo go two commands at a time because a move is two dispatches. If other edits
    // came in between, a pair can undo half a move, and then the page's state at the end decides
    // what is right.
    const steps = [
      () => move(pick(notes), pick(notes)),
      () => a.data.undo() && a.data.undo(),
      () => a.data.redo() && a.data.redo(),
      () => a.data.flushSaves(),
      () => {
        // The counter makes each typed text unique, so a line that is lost or doubled can't be
        // hidden by another with the same words.
        const note = pick(notes)
        write(a, note, pick(topBlocks(a, note)), `typed ${++typed}`)
      },
      () => {
        const note = pick(notes)
        const ids = topBlocks(a, note)
        if (ids.length < 3) return
        a.data.dispatch({ type: "delete", ids: [pick(ids)] }, undefined, { objectId: note })
      },
    ]
    // A rejected write never reaches the real `apply`, so nothing of it is stored and its lines
    // have to wait for a later write.
    const { apply } = a.data.dataStore
    a.data.dataStore.apply = args =>
      random() < 0.3 ? Promise.reject(new Error("disk I/O error")) : apply(args)
    // Half of the steps are moves.
    for (let count = 0; count < 40; count++) await (random() < 0.5 ? steps[0]! : pick(steps))()
    // From here on writes succeed again. Otherwise chance could still stop the last lines from
    // being stored.
    a.data.dataStore.apply = apply

    // Lines are sorted within their note, so the comparison covers which note a line is in and
    // what it says, but not its position.
    const blocksOf = (client: TestClient) =>
      notes.flatMap(note => [note, ...linesOf(client, note).sort()])
    // Taken from the page's memory before it closes, so edits whose writes failed count as well.
    const wanted = String(blocksOf(a))
    a.closeTab()
    const next = await reopen(a)
    for (const note of notes) await openOn([next], note)
    for (const client of [next, b]) {
      await waitUntil(() => String(blocksOf(client)) === wanted, "every line in its note")
    }
    // The second comparison makes sure that what the reopened page still writes or receives while
    // it settles changes nothing.
    await settle(next)
    expect(String(blocksOf(next))).toBe(wanted)
  },
)

test("a line that moves while it is being written outlives the page", async () => {
  const [a] = await openDevices()
  const notes = [
    await createNote(a, "One", line("first"), line("second")),
    await createNote(a, "Two", line("last")),
  ] as const
  for (const note of notes) await openOn([a], note)
  await settle(a)
  const [one, two] = notes.map(objectId => ({ objectId })) as [Target, Target]
  const [first, second] = topBlocks(a, notes[0]) as [string, string]
  const [last] = topBlocks(a, notes[1]) as [string]

  // The deletion reaches the database, but the page ends before it gets the answer.
  const { apply } = a.data.dataStore
  // `written` resolves once the row is really gone, while the promise that the page waits for
  // never settles. For the page, the deletion stays under way until it closes.
  const written = new Promise<void>(resolve => {
    a.data.dataStore.apply = async args => {
      await apply(args)
      resolve()
      return new Promise(() => {})
    }
  })
  a.data.dispatch({ type: "delete", ids: [second] }, undefined, one)
  // Not awaited, as this flush can't end.
  void a.data.flushSaves()
  await written
  // The same id as the deleted line makes this a move and not a new line.
  const blocks = [{ id: second, ...line("second") }]
  a.data.dispatch({ type: "insertAfter", afterId: last, blocks }, undefined, two)
  // These edits don't reach the database.
  const added = { id: crypto.randomUUID(), ...line("new") }
  a.data.dispatch({ type: "insertAfter", afterId: first, blocks: [added] }, undefined, one)
  a.data.dispatch({ type: "indent", ids: [added.id] }, undefined, one)

  a.closeTab()
  const next = await reopen(a)
  for (const note of notes) await openOn([next], note)
  await shows(next, notes[0], "first", "-new")
  await shows(next, notes[1], "last", "second")
})

test("a line that somebody brings back stays, though its deletion is undone and made again here", async () => {
  const [a] = await openDevices()
  const note = await createNote(a, "Plan", line("one"), line("two"))
  await openOn([a], note)
  const [, two = ""] = topBlocks(a, note)
  const { syncDatabase } = a.data
  const textOf = (id: string) =>
    syncDatabase.getOptional("SELECT content ->> '$[0].text' AS text FROM blocks WHERE id = ?", [
      id,
    ])
  // The whole row serves as the pattern for the one inserted below, so that every column is
  // filled.
  const row = await syncDatabase.get<Record<string, string>>("SELECT * FROM blocks WHERE id = ?", [
    two,
  ])
  a.data.dispatch({ type: "delete", ids: [two] }, undefined, { objectId: note })
  await settle(a)
  expect(await textOf(two)).toBeNull()
  const names = Object.keys(row)
  const theirs = { ...row, content: '[{"type":"text","text":"two and three"}]' }
  await syncDatabase.execute(
    `INSERT INTO blocks (${names}) VALUES (${names.map(() => "?")})`,
    Object.values(theirs),
  )
  // The page has not read the row yet.
  a.data.undo()
  // Undo and redo follow each other with no write in between. The line is added as new and removed
  // again, so it has no stored version, and no deletion is written that would hit the row from
  // elsewhere.
  a.data.redo()
  await a.data.flushSaves()
  expect(await textOf(two)).toEqual({ text: "two and three" })
  await shows(a, note, "one", "two and three")
})

test("what left a line stays when the line goes to another note", async () => {
  const devices = await openDevices()
  const [a] = devices
  const one = await createNote(a, "One", line("parent", line("child"), line("deleted")))
  const two = await createNote(a, "Two", line("last"))
  for (const note of [one, two]) await openOn(devices, note)
  await settle(a)
  const treeOf = (note: string) => stateOf(a).trees.get(note)!
  const [parent] = topBlocks(a, one) as [string]
  const [child, deleted] = childrenOf(treeOf(one), parent) as [string, string]
  a.data.dispatch({ type: "outdent", ids: [child] }, undefined, { objectId: one })
  a.data.dispatch({ type: "delete", ids: [deleted] }, undefined, { objectId: one })
  // Read after the outdent and the deletion, so the parent goes to the other note without either
  // child.
  const blocks = specsFromTree(treeOf(one), [parent], true)
  a.data.dispatch({ type: "delete", ids: [parent] }, undefined, { objectId: one })
  const [last] = topBlocks(a, two) as [string]
  a.data.dispatch({ type: "insertAfter", afterId: last, blocks }, undefined, { objectId: two })
  await settle(a)
  // Both devices must agree: the child stays in the first note, and the deleted line doesn't come
  // back with its parent.
  for (const client of devices) {
    await shows(client, one, "child")
    await shows(client, two, "last", "parent")
  }
})
