/*
 * Checks that edits to one table from two devices merge cell by cell, and that a caret keeps its
 * cell when rows and columns shift. Both tests share a table note, place the first device's caret
 * in a cell, and let the second device change the table's shape meanwhile.
 */
import { expect, test } from "vitest"
import { contentPlainText, textToContent } from "#model/content/contentText.ts"
import { newTableCells, tableCellsOf } from "#model/kinds/table.ts"
import { createNote, openOn, settle, stateOf, topBlocks } from "./openNotes.ts"
import type { TestClient } from "./testClient.ts"
import { testDevices } from "./testDevices.ts"
import { waitUntil } from "./waitUntil.ts"

const { openDevices } = testDevices()

test("what two devices write in one table stands there in the end, each text in its cell", async () => {
  const [a, b] = await openDevices()
  const props = { cells: newTableCells }
  const note = await createNote(a, "Costs", { kind: "table", content: [], props })
  await openOn([a, b], note)
  await settle(a)
  const [id] = topBlocks(a, note) as [string]
  const target = { objectId: note }
  const write = ({ data }: TestClient, row: number, column: number, text: string) =>
    data.dispatch(
      { type: "setTableCell", id, row, column, content: textToContent(text) },
      undefined,
      target,
    )
  // Cells are joined by a space and rows by a bar, so a table of two by two with only its first
  // cell filled reads "What | ".
  const shown = (client: TestClient) =>
    tableCellsOf(stateOf(client).trees.get(note)!.blocks.get(id))!
      .map(row => row.map(contentPlainText).join(" "))
      .join("|")

  write(a, 0, 0, "What")
  await waitUntil(() => shown(b) === "What | ", "the first cell")
  a.data.setPane("main", { objectId: note, scope: null })
  a.data.setEditing({ pane: "main", id, caret: "end", cell: [1, 0] })
  b.goOffline()
  write(a, 1, 0, "tea")
  await settle(a)
  write(b, 0, 1, "Price")
  // Index 2 lies behind the existing rows 0 and 1, so "milk" goes into a row that the first device
  // hasn't seen.
  b.data.dispatch(
    { type: "tableAxis", id, axis: "row", index: 2, remove: false },
    undefined,
    target,
  )
  write(b, 2, 0, "milk")
  await b.data.flushSaves()
  await b.goOnline()
  await settle(b)
  // With the caret in the table, the first device hasn't taken over the other's changes when it
  // writes on.
  await settle(a)
  a.goOffline()
  // Each text is saved by itself while offline, so two successive changes to the cell wait for the
  // connection.
  for (const text of ["tea and", "tea and cake"]) {
    write(a, 1, 0, text)
    await a.data.flushSaves()
  }
  await a.goOnline()
  await settle(a)
  a.data.setEditing(null)
  for (const client of [a, b]) {
    // If the wait runs out, `expect` fails in its place and shows which cells differ.
    await waitUntil(() => shown(client) === "What Price|tea and cake |milk ", "all cells").catch(
      () => expect(shown(client)).toBe("What Price|tea and cake |milk "),
    )
    expect(client.data.noticeStore.getState().items).toEqual([])
  }
})

test("a caret that rests in a table stays in its cell when others come before it", async () => {
  const [a, b] = await openDevices()
  const cells = ["What Price", "tea 3"].map(row => row.split(" ").map(textToContent))
  const note = await createNote(a, "Costs", { kind: "table", content: [], props: { cells } })
  await openOn([a, b], note)
  await settle(a)
  const [id] = topBlocks(a, note) as [string]
  a.data.setPane("main", { objectId: note, scope: null })
  a.data.setEditing({ pane: "main", id, caret: "end", cell: [1, 0] })
  a.lookAway()
  // The new first row moves the caret from 1,0 to 2,0, and the new first column moves it on to
  // 2,1.
  for (const axis of ["row", "column"] as const) {
    const op = { type: "tableAxis", id, axis, index: 0, remove: false } as const
    b.data.dispatch(op, undefined, { objectId: note })
  }
  await settle(b)
  await waitUntil(() => stateOf(a).editing?.cell?.join() === "2,1", "the caret in its cell")
})
