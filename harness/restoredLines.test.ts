/*
 * Follows single lines of text through a loss: devices edit a shared note, the server goes back to
 * a backup, and the devices return in a chosen order. The edits run through the editor's own
 * commands, and the results are read from the server's lines, its `conflicts` table and the
 * versions of the note. What each device still knows depends on when it goes offline, when its
 * sockets are muted and which waits come before that, so the order of the steps is the substance
 * of each test. Swapping two of them mostly tests another case.
 */
import { expect, test } from "vitest"
import { pause } from "#shared/lib/pause.ts"
import { createNote, line, openOn, settle, shows, topBlocks, write } from "./openNotes.ts"
import {
  backUpSharedNote,
  change,
  hasAllBack,
  holds,
  insertNote,
  letGoOf,
  linesOnServer,
  openBoth,
  openDevice,
  select,
  server,
  sharePlan,
  uploads,
  versionsOf,
} from "./restoredDevices.ts"
import { createAccount, type TestClient } from "./testClient.ts"
import { startPage } from "./testDevices.ts"

test("what devices had before a loss comes into the history of a note once, and changes no other version", async () => {
  const account = await createAccount(server, "Ada")
  const devices = [await openDevice(account), await openDevice(account), await openDevice(account)]
  const [laptop, phone, tablet] = devices as [TestClient, TestClient, TestClient]
  for (const client of devices) await startPage(client)
  const note = await createNote(laptop, "Plan", line("one"), line("two"))
  await openOn(devices, note)
  await shows(phone, note, "one", "two")
  const restore = await server.backUp()
  // The default keeps the type a plain string. If a line weren't there, its id would be empty and
  // the checks on the texts below would fail.
  const [one = "", two = ""] = topBlocks(laptop, note)
  write(laptop, note, one, "one!")
  write(laptop, note, two, "two or three")
  for (const client of devices) await shows(client, note, "one!", "two or three")
  // Phone and tablet stop at "two or three", and only the laptop goes on to "two or four". So two
  // devices later bring the same older text.
  for (const client of [phone, tablet]) client.goOffline()
  write(laptop, note, two, "two or four")
  await hasAllBack(laptop)

  await restore()
  await laptop.goOnline()
  await hasAllBack(laptop)
  // Written before the other two return, so that their older text meets a note that has already
  // moved on.
  write(laptop, note, one, "first")
  await settle(laptop)
  for (const client of [phone, tablet]) {
    await client.goOnline()
    await hasAllBack(client)
  }
  // Phone and tablet both bring "two or three", yet it is listed once. It stands beside "first",
  // not "one!", because the laptop had already written "first" when they came. The versions
  // "one!,two or four" and "one,two" keep their own texts.
  expect(await versionsOf(laptop, note)).toEqual([
    "first,two or three",
    "first,two or four",
    "one!,two or four",
    "one,two",
  ])
})

test("a line that was just moved and then written in comes back with its earlier text first", async () => {
  const { laptop, phone } = await openBoth()
  const restore = await server.backUp()
  const note = await sharePlan(laptop, phone, "one", "two")
  await hasAllBack(laptop)
  phone.goOffline()
  // From here on the laptop's changes wait on the device. The move and the new text are flushed
  // one by one, so that they are saved as two steps and not as one.
  uploads.areTaken = false
  const [, two = ""] = topBlocks(laptop, note)
  laptop.data.dispatch({ type: "indent", ids: [two] }, undefined, { objectId: note })
  await laptop.data.flushSaves()
  write(laptop, note, two, "two or three")
  await laptop.data.flushSaves()
  // As if the laptop were just fetching the note's text anew.
  await laptop.data.syncDatabase.execute("DELETE FROM ps_oplog WHERE row_id = ?", [two])
  await restore()
  uploads.areTaken = true
  await laptop.goOnline()
  await hasAllBack(laptop)
  // The backup is older than the note, the phone is offline, and the laptop's received copy of the
  // line was removed. The earlier text "two" must still become a version, before "two or three"
  // replaces it.
  expect(await versionsOf(laptop, note)).toContain("one,two")
})

test("a text that the server had lost stands beside what others have changed in its line since", async () => {
  const { laptop, phone } = await openBoth()
  const note = await sharePlan(laptop, phone, "one", "two")
  await hasAllBack(laptop)
  const restore = await server.backUp()
  // The phone keeps the line as "two" and doesn't hear of the text that the laptop writes next.
  phone.goOffline()
  const [, two = ""] = topBlocks(laptop, note)
  write(laptop, note, two, "two or three")
  await hasAllBack(laptop)
  laptop.goOffline()

  await restore()
  await phone.goOnline()
  // Goes straight to the phone's local table and changes another column than the laptop did. The
  // server now has a newer row for this line than the backup, still with the old text.
  await phone.data.syncDatabase.execute("UPDATE blocks SET kind = 'todo' WHERE id = ?", [two])
  await hasAllBack(phone)
  await laptop.goOnline()
  await hasAllBack(laptop)
  // Both changes stand in one row: the text is the laptop's and the kind is the phone's. As they
  // touch different columns, nothing has to be put aside as a conflict.
  expect(linesOnServer(note)).toEqual(["one", "two or three"])
  expect(server.store!.readRow("blocks", two)?.kind).toBe("todo")
  expect(server.store!.db.prepare("SELECT changes FROM conflicts").all()).toEqual([])
})

test("words that somebody writes offline into a line that the backup lacks, and others had deleted, are kept", async () => {
  const { laptop, phone } = await openBoth()
  // Taken before the note exists, so the restored server knows neither the line nor its deletion.
  const restore = await server.backUp()
  const note = await sharePlan(laptop, phone, "one", "two")
  await hasAllBack(laptop)
  phone.goOffline()
  const [, two = ""] = topBlocks(phone, note)
  write(phone, note, two, "two or three")
  await phone.data.flushSaves()
  laptop.data.dispatch({ type: "delete", ids: [two] }, undefined, { objectId: note })
  await hasAllBack(laptop)

  await restore()
  // The laptop comes first and brings the note with the second line deleted. The phone's words
  // reach a server that already has that state, and they must bring the line back.
  for (const client of [laptop, phone]) {
    await client.goOnline()
    await hasAllBack(client)
  }
  expect(linesOnServer(note)).toEqual(["one", "two or three"])
})

test("what is written offline in a line whose deletion was undone there stands on a restored server", async () => {
  const { laptop, phone } = await openBoth()
  const note = await sharePlan(laptop, phone, "one", "two")
  await hasAllBack(laptop)
  const restore = await server.backUp()
  const [, two = ""] = topBlocks(laptop, note)
  laptop.data.dispatch({ type: "delete", ids: [two] }, undefined, { objectId: note })
  await hasAllBack(laptop)
  laptop.goOffline()
  // The undo and the text after it happen offline, so the server that is about to be lost hears of
  // neither. The backup has the line from before the deletion, which means that the laptop brings
  // back a line that isn't deleted there.
  laptop.data.undo()
  write(laptop, note, two, "two or three")
  await laptop.data.flushSaves()

  await restore()
  for (const client of [laptop, phone]) {
    await client.goOnline()
    await hasAllBack(client)
  }
  expect(linesOnServer(note)).toEqual(["one", "two or three"])
  expect(server.store!.db.prepare("SELECT changes FROM conflicts").all()).toEqual([])
})

test("a line that was deleted and brought back after the backup isn't deleted again", async () => {
  const { laptop, phone } = await openBoth()
  const note = await sharePlan(laptop, phone, "one", "two")
  const restore = await server.backUp()

  phone.goOffline()
  const [, two = ""] = topBlocks(phone, note)
  // Written offline while the laptop deletes the same line. Once the phone is online again its
  // words bring the line back, which is what the laptop then shows.
  write(phone, note, two, "two or three")
  laptop.data.dispatch({ type: "delete", ids: [two] }, undefined, { objectId: note })
  await settle(laptop)
  await phone.goOnline()
  await shows(laptop, note, "one", "two or three")
  // The phone stays away, and the laptop no longer has the text.
  phone.goOffline()
  await letGoOf(laptop, note)
  await restore()
  await laptop.goOnline()
  await settle(laptop)
  // The text is the "two" of the backup, as no device that is online has "two or three" any more.
  // What counts is that the laptop doesn't repeat its own deletion, which had been overtaken
  // before the loss.
  expect(linesOnServer(note)).toEqual(["one", "two"])
})

// Runs once for each order of return. The rest parameter collects the two names, and `%s` puts the
// first of them into the title.
test.each([["laptop", "phone"] as const, ["phone", "laptop"] as const])(
  "a line has its last text, and no other to choose, when its first writer had yet to get it back: %s first",
  async (...order) => {
    const devices = await openBoth()
    const { laptop, phone } = devices
    const note = await sharePlan(laptop, phone, "one", "two")
    for (const client of [laptop, phone]) await hasAllBack(client)
    const restore = await server.backUp()
    const two = topBlocks(laptop, note)[1]!
    // The phone can send, but doesn't get its own texts back. It therefore returns later without
    // having had "two o" and "two or" confirmed by the sync.
    phone.network.muteSockets()
    // Settling after each text makes two separate uploads of them, so the server knows "two o" as
    // a state of its own.
    for (const text of ["two o", "two or"]) {
      write(phone, note, two, text)
      await settle(phone)
    }
    await shows(laptop, note, "one", "two or")
    phone.goOffline()
    // The laptop writes on from "two or", which it got from the phone. Its text is thus a later
    // state of the same line and no rival to the phone's.
    write(laptop, note, two, "two or three")
    await hasAllBack(laptop)
    laptop.goOffline()

    await restore()
    for (const name of order) {
      await devices[name].goOnline()
      await hasAllBack(devices[name])
    }
    expect(linesOnServer(note)).toEqual(["one", "two or three"])
    expect(server.store!.db.prepare("SELECT changes FROM conflicts").all()).toEqual([])
    // These are the texts the line went through before the last one. The loop rejects any other
    // version, but doesn't ask for all three to be there.
    const versions = ["one,two", "one,two or", "one,two o"]
    for (const version of await versionsOf(laptop, note)) expect(versions).toContain(version)
  },
  60_000,
)

test("a deletion that was undone stays so when a device comes first that hasn't heard of that", async () => {
  const { laptop, phone } = await openBoth()
  const note = await sharePlan(laptop, phone, "one", "two")
  for (const client of [laptop, phone]) await hasAllBack(client)
  const restore = await server.backUp()
  const ids = [topBlocks(laptop, note)[1]!]
  laptop.data.dispatch({ type: "delete", ids }, undefined, { objectId: note })
  await shows(phone, note, "one")
  await hasAllBack(phone)
  phone.goOffline()
  // The phone has seen the deletion and is gone before the undo. It returns first and so brings a
  // state that is already out of date.
  laptop.data.undo()
  await hasAllBack(laptop)
  laptop.goOffline()

  await restore()
  for (const client of [phone, laptop]) {
    await client.goOnline()
    await hasAllBack(client)
  }
  expect(linesOnServer(note)).toEqual(["one", "two"])
})

test("the history has a joined line when what it was joined to was changed elsewhere, too", async () => {
  const { laptop, phone } = await openBoth()
  const note = await sharePlan(laptop, phone, "one", "two")
  const restore = await server.backUp()

  const inNote = { objectId: note }
  // The laptop joins the second line to "one" without knowing that the phone has meanwhile made
  // "only" of it. The two changes meet on the server when the laptop comes online.
  laptop.goOffline()
  const [one = ""] = topBlocks(phone, note)
  const text = [{ type: "text" as const, text: "only" }]
  phone.data.dispatch({ type: "setContent", id: one, content: text }, undefined, inNote)
  await settle(phone)
  const [, two = ""] = topBlocks(laptop, note)
  laptop.data.dispatch({ type: "mergeIntoPrevious", id: two }, undefined, inNote)
  await laptop.goOnline()
  await settle(laptop)
  await restore()
  for (const client of [phone, laptop]) await client.goOnline()
  await settle(laptop)

  // All versions are put into one string, because it doesn't matter which of them has the words of
  // the joined line.
  expect((await versionsOf(laptop, note)).join()).toContain("two")
})

test("the text of a note that a device is letting go of comes back, too", async () => {
  const laptop = await openDevice(await createAccount(server, "Ada"))
  const { syncDatabase, pendingChangeCount } = laptop.data
  await syncDatabase.syncStream("object_body", { object_id: "note1" }).subscribe()
  // Taken before the note is written, so everything that the server has of it in the end comes
  // from the laptop.
  const restore = await server.backUp()
  await insertNote(laptop, "note1")
  await expect.poll(pendingChangeCount).toBe(0)
  await holds(laptop, [{ id: "note1", title: "Title of note1", line: "first" }])
  // The laptop has received everything that it wrote.
  await expect.poll(() => syncDatabase.getAll("SELECT 1 FROM ps_updated_rows")).toHaveLength(0)
  laptop.goOffline()
  // Leaves the device as if a checkpoint that removes the note had been broken off: the sync
  // client's own table no longer has the line, but `blocks` has it.
  const received = "row_type = 'blocks' AND row_id = 'note1-line'"
  await syncDatabase.execute(`DELETE FROM ps_oplog WHERE ${received}`)
  // The laptop's `blocks` row is now the one copy of the line's text, since the server loses its
  // own here. The text has to be taken from that table for the line to return.
  await restore()
  await laptop.goOnline()
  const onServer = () => server.store!.db.prepare(select).all()
  await expect
    .poll(onServer, { timeout: 20_000 })
    .toEqual([{ id: "note1", title: "Title of note1", line: "first" }])
})

test("of two texts for a line both are kept when one device was letting go of the note", async () => {
  const { laptop, phone, restore } = await backUpSharedNote()
  await change(laptop, "note1", "later")
  const later = { id: "note1", title: "later", line: "later" }
  for (const client of [phone, laptop]) await holds(client, [later])
  await expect
    .poll(() => laptop.data.syncDatabase.getAll("SELECT 1 FROM ps_updated_rows"))
    .toHaveLength(0)
  for (const client of [phone, laptop]) client.goOffline()
  await laptop.data.syncDatabase.execute(
    "DELETE FROM ps_oplog WHERE row_type = 'blocks' AND row_id = 'note1-line'",
  )
  // Both devices are offline and write different texts over the same "later". The laptop does so
  // without the received row of the line that was just removed.
  await change(laptop, "note1", "by the laptop")
  await change(phone, "note1", "by the phone")
  await restore()
  // Taken after the restore, so that the queries below read the restored store.
  const { db } = server.store!
  // Looks at the lines and at the conflicts together. Either text may end up in the line, as long
  // as the other one is kept beside it.
  const texts = db.prepare("SELECT content FROM blocks UNION SELECT changes FROM conflicts").pluck()
  for (const client of [laptop, phone]) {
    await client.goOnline()
    await expect.poll(client.data.pendingChangeCount, { timeout: 20_000 }).toBe(0)
  }
  const all = texts.all().join()
  expect([all.includes("by the phone"), all.includes("by the laptop")]).toEqual([true, true])
})

test("words that wait for their upload stay on the device while it fetches the note from a restored server", async () => {
  const { laptop, phone } = await openBoth()
  const note = await sharePlan(laptop, phone, "one", "two")
  for (const client of [laptop, phone]) await hasAllBack(client)
  const { syncDatabase, flushSaves } = laptop.data
  // Priority 0 is what a note gets that is first opened while other changes wait.
  await syncDatabase.execute(
    "UPDATE ps_stream_subscriptions SET local_priority = 0 WHERE local_params ->> 'object_id' = ?",
    [note],
  )
  const restore = await server.backUp()
  const [one = "", two = ""] = topBlocks(laptop, note)
  write(phone, note, one, "one!")
  await shows(laptop, note, "one!", "two")
  for (const client of [laptop, phone]) client.goOffline()
  write(laptop, note, two, "two or three")
  await flushSaves()

  // Keeps the laptop's words waiting for as long as the test runs. They must not be saved merely
  // by having reached the server before the note was fetched.
  uploads.areTaken = false
  await restore()
  await laptop.goOnline()
  // The laptop last had "one!" for the first line. When "one" arrives, the older state of the
  // restored server has reached the device.
  const received = () =>
    syncDatabase.getAll(
      "SELECT data ->> '$.content' ->> '$[0].text' AS text FROM ps_oplog WHERE row_id = ?",
      [one],
    )
  await expect.poll(received, { timeout: 20_000 }).toEqual([{ text: "one" }])
  // The text is right from the start, so there is nothing to poll for. The pause leaves time for
  // the received rows to overwrite it, if they were going to.
  await pause(500)
  expect(
    await syncDatabase.getAll("SELECT content ->> '$[0].text' AS text FROM blocks WHERE id = ?", [
      two,
    ]),
  ).toEqual([{ text: "two or three" }])
})

test("a line that the backup has with later words is no conflict with what its device sent before", async () => {
  const { laptop, phone } = await openBoth()
  const note = await sharePlan(laptop, phone, "one")
  await hasAllBack(laptop)
  // Uploads are answered, but don't come back.
  laptop.network.muteSockets()
  const [one = ""] = topBlocks(laptop, note)
  const insert = { type: "insertAfter", afterId: one, blocks: [line("boat")] } as const
  laptop.data.dispatch(insert, undefined, { objectId: note })
  await settle(laptop)
  const [, boat = ""] = topBlocks(laptop, note)
  write(laptop, note, boat, "boat and")
  await settle(laptop)
  // The backup has "boat and", while the laptop has sent "boat", "boat and" and then "boat and
  // sails" without getting any of them back. When it repeats an earlier text, the server may
  // already hold a later one from the same device.
  const restore = await server.backUp()
  write(laptop, note, boat, "boat and sails")
  await settle(laptop)
  await restore()
  laptop.network.restore()
  await hasAllBack(laptop)
  expect(linesOnServer(note)).toEqual(["one", "boat and sails"])
  // The words "boat and" on the server come from the laptop itself, so they don't count as
  // somebody else's change.
  expect(server.store!.db.prepare("SELECT changes FROM conflicts").all()).toEqual([])
})
