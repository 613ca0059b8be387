/*
 * These tests run two devices, where one writes and the other shows a block whose note it has not
 * opened. They follow the entry in `refBlocks` as it goes between undefined (not known yet), null
 * (not found or deleted) and the block itself. The remote refresh must run on both devices before
 * the first note is made.
 */
import { expect, test } from "vitest"
import {
  createNote,
  line,
  openOn,
  settle,
  stateOf,
  topBlocks,
  write,
} from "../../../harness/openNotes.ts"
import { testDevices } from "../../../harness/testDevices.ts"
import { waitUntil } from "../../../harness/waitUntil.ts"

const { openDevices } = testDevices()

test("a block shown by reference follows its note, which need not be open", async () => {
  const [a, b] = await openDevices()
  for (const { data } of [a, b]) data.startRemoteRefresh()
  const source = await createNote(a, "Source", line("one"), line("two"))
  await openOn([a], source)
  const [one] = topBlocks(a, source) as [string, string]
  const reader = await createNote(a, "Reader", {
    content: [{ type: "blockRef", attrs: { id: one } }],
  })
  await settle(a)
  await openOn([b], reader)
  // The offline load needs this row, since it names the note in which the block lies. Without it
  // the block would count as missing, and the entry would be null instead of undefined.
  await waitUntil(
    async () => (await b.data.dataStore.queryRows({ sql: "SELECT 1 FROM refs" })).rows.length,
    "the reference",
  )

  const shown = () => stateOf(b).refBlocks.get(one)
  const shows = (text: string) =>
    waitUntil(() => JSON.stringify(shown() ?? null).includes(text), text)
  b.goOffline()
  await b.data.loadRefBlocks([one])
  // The block isn't on this device. That doesn't mean that it was deleted.
  expect(shown()).toBeUndefined()
  await b.goOnline()
  await shows("one")
  write(a, source, one, "changed")
  await shows("changed")
  a.data.dispatch({ type: "delete", ids: [one] }, undefined, { objectId: source })
  await waitUntil(() => shown() === null, "the deletion")
})

test("a block is found once a reference says in which note it lies", async () => {
  const [a, b] = await openDevices()
  for (const { data } of [a, b]) data.startRemoteRefresh()
  const source = await createNote(a, "Source", line("one"))
  await openOn([a], source)
  const [one] = topBlocks(a, source) as [string]
  await settle(a)
  await b.data.loadRefBlocks([one])
  // No reference names the note yet, so the block comes back neither as a row nor as pending, and
  // null stays.
  expect(stateOf(b).refBlocks.get(one)).toBeNull()
  await createNote(a, "Reader", { content: [{ type: "blockRef", attrs: { id: one } }] })
  await waitUntil(() => stateOf(b).refBlocks.get(one)?.content, "the text of the block")
})
