/*
 * Plays through a restore after which the server no longer knows a note that two devices still
 * hold, while another account takes its id. The laptop and then the phone come back, and both must
 * reach the note under a new id, with the edits of both. The taken id stays with the stranger.
 */
import { randomUUID } from "node:crypto"
import { expect, test } from "vitest"
import type { InlineContent } from "#model/content/inlineContent.ts"
import { line as lineOp, linkTo, note as noteOp, openAccount, upload } from "./burdenRequests.ts"
import { createNote, line, openOn, settle, shows, stateOf, topBlocks, write } from "./openNotes.ts"
import { openBoth, server } from "./restoredDevices.ts"
import { waitUntil } from "./waitUntil.ts"

test("a note whose id a stranger takes while a restored server lacks it goes on under another one", async () => {
  const { laptop, phone } = await openBoth()
  // Backed up before the note exists, so that restoring makes the server forget it.
  const restore = await server.backUp()
  const novel = await createNote(laptop, "Novel", line("one", line("under one")), line("two"))
  const link = { content: [linkTo(novel)] as unknown as InlineContent, children: [] }
  const list = await createNote(laptop, "List", link)
  await openOn([laptop, phone], novel)
  await shows(phone, novel, "one", "-under one", "two")
  await settle(laptop)
  // Both are offline before the restore, or they could upload the note again before the stranger
  // takes its id.
  laptop.goOffline()
  phone.goOffline()
  // Only "one" and "two" are top blocks, since "under one" is a child.
  const [first = "", second = ""] = topBlocks(laptop, novel)
  write(phone, novel, second, "two, by the phone")
  await phone.data.flushSaves()
  await restore()

  const mallory = await openAccount(server, "Mallory")
  // Takes the id of the note and, for another note, the id of its first line, then adds a line to
  // the taken note.
  const taken = [
    { ...noteOp(mallory, "Taken"), id: novel },
    { ...noteOp(mallory, "Taken, too"), id: first },
    lineOp({ ...mallory, noteId: novel }, [], randomUUID()),
  ]
  await upload(server, mallory, taken)
  await laptop.goOnline()
  // Still written under the old id.
  write(laptop, novel, first, "one, longer")
  await settle(laptop)
  await phone.goOnline()

  const newId = ({ data }: typeof laptop) => data.outlineStore.getState().redirects.get(novel)
  for (const client of [laptop, phone]) {
    await waitUntil(() => newId(client) !== undefined, "the way to the note")
    const id = newId(client)!
    await openOn([client], id)
    await shows(client, id, "one, longer", "-under one", "two, by the phone")
    expect(stateOf(client).objects.get(id)?.title).toBe("Novel")
  }
  await openOn([phone], list)
  const { content } = stateOf(phone).trees.get(list)!.blocks.get(topBlocks(phone, list)[0]!)!
  // The link in the other note has to follow to the new id.
  expect(content).toMatchObject([{ attrs: { id: newId(phone) } }])
  const { db } = server.store!
  expect(db.prepare("SELECT * FROM rejected_changes").all()).toEqual([])
  expect(db.prepare("SELECT title FROM objects WHERE id = ?").pluck().get(novel)).toBe("Taken")
}, 60_000)
