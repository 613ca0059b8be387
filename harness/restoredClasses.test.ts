/*
 * Checks that what one device changes offline survives both a deletion by the other device and a
 * server that goes back to an older backup. The laptop makes the type and the draft after the
 * backup, and deletes both while the offline phone is using them. Refused uploads then keep the
 * phone's changes on the phone until the backup is in place. The phone connects first and the
 * laptop, which knows of the deletions, second.
 */
import { expect, test } from "vitest"
import { addProperty } from "#model/objects/classEditing.ts"
import { createNote, line, openOn, topBlocks, write } from "./openNotes.ts"
import {
  deleteForGood,
  hasAllBack,
  linesOnServer,
  openBoth,
  server,
  uploads,
} from "./restoredDevices.ts"
import { waitUntil } from "./waitUntil.ts"

test("what somebody changes offline keeps its note and its type, which others delete before the server loses both", async () => {
  const { laptop, phone } = await openBoth()
  const novel = await createNote(laptop, "Novel", line("once"))
  await openOn([laptop, phone], novel)
  await hasAllBack(laptop)
  const restore = await server.backUp()
  const draft = await createNote(laptop, "Draft", line("one"), line("two"))
  await openOn([laptop, phone], draft)
  const { id: type } = (await laptop.data.createClass("Book"))!
  await laptop.data.editClass(type, now => addProperty(now, "author", "text", "Author"))
  for (const client of [laptop, phone]) await hasAllBack(client)

  phone.goOffline()
  await phone.data.updateObjectFields(novel, { objectClassId: type, properties: { author: "Ann" } })
  write(phone, draft, topBlocks(phone, draft)[0]!, "one more")
  await phone.data.flushSaves()
  expect(await laptop.data.removeClass(type)).toBe(true)
  await deleteForGood(laptop, draft)
  await hasAllBack(laptop)
  // The phone hears of the deletions, but has yet to send its own changes.
  uploads.areTaken = false
  await phone.goOnline()
  // Looks for what the phone still holds of types and of the draft as received from the server. No
  // rows means that both deletions have arrived.
  const received = () =>
    phone.data.syncDatabase.getAll(
      "SELECT 1 FROM ps_oplog WHERE row_type = 'object_classes' OR row_id = ?",
      [draft],
    )
  await waitUntil(async () => (await received()).length === 0, "the deletions")
  for (const client of [laptop, phone]) client.goOffline()

  await restore()
  uploads.areTaken = true
  for (const client of [phone, laptop]) {
    await client.goOnline()
    await hasAllBack(client)
  }
  // `[#-1]` is the last entry of the list, here the added property. If the type were still marked
  // as deleted, the query would find no row at all.
  const typeOf = server.store!.db.prepare(
    `SELECT properties ->> 'author' AS author, definition ->> '$.properties[#-1].name' AS property
    FROM objects LEFT JOIN object_classes USING (class_id)
    WHERE objects.id = ? AND object_classes.deleted_at IS NULL`,
  )
  expect(typeOf.get(novel)).toEqual({ author: "Ann", property: "Author" })
  expect(linesOnServer(draft)).toEqual(["one more", "two"])
  expect(server.store!.db.prepare("SELECT * FROM rejected_changes").all()).toEqual([])
})
