/*
 * Checks that a server set back to a backup ends up with what its devices knew: newer texts, but
 * also merges, deletions, conversions and removed properties. Each test builds a state, backs it
 * up, changes more, restores, and lets devices return one by one or together. Two sources are
 * compared, the server's tables and what a device shows or holds. Devices may bring stale states,
 * so many tests choose who returns first and what that device had already seen. Deleting, letting
 * go of a note and merely being offline have to stay distinct for the results to be right.
 */
import { expect, test } from "vitest"
import { classIds } from "#model/objects/builtinClasses.ts"
import { addProperty, deleteClassProperty } from "#model/objects/classEditing.ts"
import {
  createNote,
  line,
  mergeNotes,
  openOn,
  settle,
  shows,
  topBlocks,
  write,
} from "./openNotes.ts"
import {
  backUpSharedNote,
  carry,
  change,
  deleteForGood,
  hasAllBack,
  holds,
  insertNote,
  letGoOf,
  linesOnServer,
  mergeRows,
  openBoth,
  openDevice,
  type SharedNote,
  select,
  server,
  sharePlan,
  uploads,
  versionsOf,
} from "./restoredDevices.ts"
import { createAccount, type TestClient } from "./testClient.ts"
import { startPage } from "./testDevices.ts"

test("devices give a server that was restored from a backup what it has lost", async () => {
  const account = await createAccount(server, "Ada")
  const open = async () => {
    const client = await openDevice(account)
    for (const id of ["note1", "note2"]) {
      await client.data.syncDatabase.syncStream("object_body", { object_id: id }).subscribe()
    }
    return client
  }
  const [a, b, away] = [await open(), await open(), await open()]
  const first = { id: "note1", title: "Title of note1", line: "first" }
  await insertNote(a, "note1")
  await Promise.all([a, b, away].map(client => holds(client, [first])))
  // This device leaves before the backup, so it has nothing of what gets lost. What it holds in
  // the end must have come from the other two by way of the server.
  away.goOffline()
  const restore = await server.backUp()

  await change(a, "note1", "Changed after the backup")
  await insertNote(a, "note2")
  const changed = {
    id: "note1",
    title: "Changed after the backup",
    line: "Changed after the backup",
  }
  const second = { id: "note2", title: "Title of note2", line: "first" }
  // Makes sure that the second device has received both changes before the server stops. Otherwise
  // its edit of "note2" below would have no note to go into.
  await holds(b, [changed, second])
  await server.stop()
  // The backup doesn't have the note of this edit.
  await change(b, "note2", "Written without a server")
  await restore()

  // The other two were never taken offline by the test, so they find the restarted server by
  // themselves.
  await away.goOnline()
  const last = { id: "note2", title: "Written without a server", line: "Written without a server" }
  await Promise.all([a, b, away].map(client => holds(client, [changed, last])))
  const { db } = server.store!
  expect(db.prepare(select).all()).toEqual([changed, last])
  // Giving back lost rows must not look like forbidden changes, which would leave entries here.
  expect(db.prepare("SELECT * FROM rejected_changes").all()).toEqual([])
})

test("of two texts for one line that a restored server has lost, both are kept", async () => {
  const { laptop, phone, restore } = await backUpSharedNote()
  laptop.goOffline()
  await change(phone, "note1", "by the phone")
  await expect.poll(phone.data.pendingChangeCount).toBe(0)
  // The laptop may receive but not upload. It comes to hold the phone's text as a received row and
  // its own as a waiting change, both for the same line.
  uploads.areTaken = false
  await change(laptop, "note1", "by the laptop")
  await laptop.goOnline()
  const received = () =>
    laptop.data.syncDatabase.getAll("SELECT 1 FROM ps_oplog WHERE data LIKE '%by the phone%'")
  await expect.poll(received).not.toEqual([])
  // The phone leaves, so the laptop alone must bring both texts, including the one that somebody
  // else wrote.
  phone.goOffline()
  await restore()
  uploads.areTaken = true
  await laptop.goOnline()
  await expect.poll(laptop.data.pendingChangeCount, { timeout: 20_000 }).toBe(0)
  const { db } = server.store!
  // The test leaves open which text wins. One may stand in the line and the other among the
  // conflicts.
  const texts = db.prepare("SELECT content FROM blocks UNION SELECT changes FROM conflicts").pluck()
  const all = texts.all().join()
  expect([all.includes("by the phone"), all.includes("by the laptop")]).toEqual([true, true])
})

test("of two states of a line the later one stands, whichever device brings its own first", async () => {
  const { laptop, phone, restore } = await backUpSharedNote()
  await change(laptop, "note1", "typed and undone")
  const undone = { id: "note1", title: "typed and undone", line: "typed and undone" }
  for (const client of [phone, laptop]) await holds(client, [undone])
  // The phone stays at "typed and undone" and knows nothing of "final". It returns first, so the
  // server has the older state for a while.
  phone.goOffline()
  await change(laptop, "note1", "final")
  await expect.poll(laptop.data.pendingChangeCount).toBe(0)
  // The laptop has received everything that it wrote.
  const uploaded = () => laptop.data.syncDatabase.getAll("SELECT 1 FROM local_uploaded")
  await expect.poll(uploaded).toEqual([])
  laptop.goOffline()
  await restore()
  const onServer = () => server.store!.db.prepare(select).all()
  await phone.goOnline()
  // Waiting for this state makes sure that the phone's text is really there before the laptop
  // comes with its own.
  await expect.poll(onServer, { timeout: 20_000 }).toEqual([undone])
  await laptop.goOnline()
  const final = { id: "note1", title: "final", line: "final" }
  await expect.poll(onServer, { timeout: 20_000 }).toEqual([final])
  for (const client of [phone, laptop]) await holds(client, [final])
  // "final" was written on top of "typed and undone", so it replaces that text and isn't kept
  // beside it as a second opinion.
  expect(server.store!.db.prepare("SELECT changes FROM conflicts").all()).toEqual([])
})

test("notes that were merged after the backup, one after the other, are merged again", async () => {
  const laptop = await openDevice(await createAccount(server, "Ada"))
  const ids = ["note1", "note2", "note3"]
  for (const id of ids) {
    await insertNote(laptop, id)
    await laptop.data.syncDatabase.syncStream("object_body", { object_id: id }).subscribe()
  }
  await expect.poll(laptop.data.pendingChangeCount).toBe(0)
  const restore = await server.backUp()
  // The first id is the note that goes, the second the one that takes its lines. "note2" is thus a
  // target first and then goes itself.
  await mergeRows(laptop, "note1", "note2")
  await mergeRows(laptop, "note2", "note3")
  // The query gives one row for each line. All three lines end up in "note3", which makes three
  // equal rows.
  const merged = ids.map(() => ({ id: "note3", title: "Title of note3", line: "first" }))
  await expect.poll(laptop.data.pendingChangeCount).toBe(0)
  await restore()
  await laptop.goOnline()
  const onServer = () => server.store!.db.prepare(select).all()
  await expect.poll(onServer, { timeout: 20_000 }).toEqual(merged)
  // A merged note keeps its row, with `purged_at` set, so the row being there says nothing about
  // whether the note is.
  const isGone = (id: string) => Boolean(server.store!.readRow("objects", id)?.purged_at)
  expect(ids.map(isGone)).toEqual([true, true, false])
})

test("a note that the backup lacks stays merged when a device brings it that hasn't heard of that", async () => {
  const account = await createAccount(server, "Ada")
  const [laptop, phone] = [await openDevice(account), await openDevice(account)]
  for (const { data } of [laptop, phone]) {
    for (const id of ["note1", "note2"]) {
      await data.syncDatabase.syncStream("object_body", { object_id: id }).subscribe()
    }
  }
  await insertNote(laptop, "note1")
  await expect.poll(laptop.data.pendingChangeCount).toBe(0)
  // The backup has "note1" but not "note2". The restored server therefore can't know that "note2"
  // ever existed, let alone that it was merged.
  const restore = await server.backUp()
  await insertNote(laptop, "note2")
  const notes = ["note1", "note2"].map(id => ({ id, title: `Title of ${id}`, line: "first" }))
  for (const client of [phone, laptop]) await holds(client, notes)
  // The phone still holds "note2" as a note of its own and will offer it to the server again.
  phone.goOffline()
  await mergeRows(laptop, "note2", "note1")
  await expect.poll(laptop.data.pendingChangeCount).toBe(0)
  await restore()
  // Two lines, both now under "note1", give the same row twice.
  const merged = [notes[0], notes[0]]
  const onServer = () => server.store!.db.prepare(select).all()
  await laptop.goOnline()
  await expect.poll(onServer, { timeout: 20_000 }).toEqual(merged)
  await phone.goOnline()
  await holds(phone, merged as object[])
  await expect.poll(phone.data.pendingChangeCount).toBe(0)
  // Reads the notes directly, because a "note2" that came back without lines wouldn't have to show
  // up among the lines.
  const there = server.store!.db.prepare(
    "SELECT id FROM objects WHERE purged_at IS NULL AND id LIKE 'note%'",
  )
  expect(there.pluck().all()).toEqual(["note1"])
})

test("lines that were joined or deleted after the backup stay so, and so do notes", async () => {
  const { laptop, phone } = await openBoth()
  const note = await createNote(laptop, "Plan", line("one "), line("two"), line("three"))
  const draft = await createNote(laptop, "Draft", line("no good"))
  await openOn([laptop, phone], note)
  await shows(phone, note, "one ", "two", "three")
  const [, two = "", three = ""] = topBlocks(laptop, note)
  // The phone's text makes the third line differ from how it was created, and the backup is taken
  // with that text in it.
  write(phone, note, three, "three or four")
  await shows(laptop, note, "one ", "two", "three or four")
  const restore = await server.backUp()

  // As if the laptop had just written in both lines, and not yet received their versions.
  const sql = "UPDATE blocks SET version = ? WHERE id = ?"
  await laptop.data.syncDatabase.execute(sql, [0, two])
  await laptop.data.syncDatabase.execute(sql, [-1, three])
  const inNote = { objectId: note }
  // The first line ends in a space, so joining "two" to it gives "one two". With the third line
  // deleted and the draft gone, that is the one text left.
  laptop.data.dispatch({ type: "mergeIntoPrevious", id: two }, undefined, inNote)
  laptop.data.dispatch({ type: "delete", ids: [three] }, undefined, inNote)
  await laptop.data.trashObject(draft)
  await laptop.data.deleteForever([draft])
  await settle(laptop)
  await shows(phone, note, "one two")
  await restore()
  for (const client of [phone, laptop]) await client.goOnline()

  const { db } = server.store!
  // Takes both titles together and leaves out deleted lines as well as notes in the trash or gone
  // for good. A line of the draft that came back would appear here as a second text.
  const texts = db.prepare<[], string>(
    `SELECT content ->> '$[0].text' FROM blocks JOIN objects ON objects.id = object_id
    WHERE blocks.deleted_at IS NULL AND objects.deleted_at IS NULL AND purged_at IS NULL
      AND title IN ('Plan', 'Draft')`,
  )
  await expect.poll(() => texts.pluck().all(), { timeout: 20_000 }).toEqual(["one two"])
  for (const client of [phone, laptop]) await shows(client, note, "one two")
})

test("a note that was merged into a new one, and that into a third, stays so after a restore", async () => {
  const laptop = await openDevice(await createAccount(server, "Ada"))
  await startPage(laptop)
  const monday = await createNote(laptop, "Monday", line("one"))
  const friday = await createNote(laptop, "Friday", line("old"))
  for (const note of [monday, friday]) await openOn([laptop], note)
  await hasAllBack(laptop)
  const restore = await server.backUp()
  // Made after the backup, so the restored server doesn't know the note that stands between the
  // other two.
  const tuesday = await createNote(laptop, "Tuesday", line("two"))
  await openOn([laptop], tuesday)
  await mergeNotes(laptop, monday, tuesday)
  await hasAllBack(laptop)
  // Monday's lines reach Friday by way of Tuesday. When the laptop repeats the first merge, its
  // target is a note that the backup hasn't got.
  await mergeNotes(laptop, tuesday, friday)
  await hasAllBack(laptop)

  await restore()
  await laptop.goOnline()
  await hasAllBack(laptop)
  const { db } = server.store!
  // Monday must be gone although the note it was merged into is gone, too. The check after it
  // makes sure that the repeated merges weren't turned down.
  expect(
    db.prepare("SELECT title FROM objects WHERE id = ? AND purged_at IS NULL").all(monday),
  ).toEqual([])
  expect(db.prepare("SELECT reason FROM rejected_changes").all()).toEqual([])
})

test("a line that was deleted after the backup stays so when another one had been changed elsewhere", async () => {
  const { laptop, phone } = await openBoth()
  const note = await sharePlan(laptop, phone, "one", "two", "three")
  const restore = await server.backUp()

  // The laptop deletes two lines without having heard of the phone's new text in one of them.
  laptop.goOffline()
  const [, two = "", three = ""] = topBlocks(phone, note)
  write(phone, note, three, "three or four")
  await settle(phone)
  laptop.data.dispatch({ type: "delete", ids: [two, three] }, undefined, { objectId: note })
  await laptop.goOnline()
  await settle(laptop)
  // The deletion holds for "two", but "three or four" stays because its text had changed
  // elsewhere. This is the state that the restore must lead back to.
  for (const client of [phone, laptop]) await shows(client, note, "one", "three or four")
  // The laptop has received everything that it wrote.
  const uploaded = () => laptop.data.syncDatabase.getAll("SELECT data FROM local_uploaded")
  await expect.poll(uploaded).toEqual([])
  await restore()
  for (const client of [phone, laptop]) await client.goOnline()
  // The laptop once asked for both lines to be deleted. Repeating that request as it was would
  // take "three or four" away as well.
  await expect
    .poll(() => linesOnServer(note), { timeout: 20_000 })
    .toEqual(["one", "three or four"])
  for (const client of [phone, laptop]) await shows(client, note, "one", "three or four")
})

test("a note that was made of a line, and undone after the backup, stays away", async () => {
  const laptop = await openDevice(await createAccount(server, "Ada"))
  await startPage(laptop)
  const { data } = laptop
  const note = await createNote(laptop, "Plan", line("one"))
  await openOn([laptop], note)
  await settle(laptop)
  // The snapshot is the state before the conversion. From it `convertBlockToObject` works out the
  // state after, and `convertApply` writes the difference between the two.
  const { snapshot: before } = await data.dataStore.convertSnapshot({ ids: [note] })
  const made = { title: "one", classId: classIds.idea, template: [], label: "one" }
  const [one = ""] = topBlocks(laptop, note)
  const idea = crypto.randomUUID()
  const after = data.convertBlockToObject(before, note, one, { ...made, id: idea }, Date.now())
  // This `change` hides the imported helper of the same name within the test. It keeps both
  // states, which the undo below needs.
  const { change } = await data.dataStore.convertApply({ before, after })
  await settle(laptop)
  // Counts the note as there when it is neither in the trash nor gone for good. The row itself
  // must exist, or the destructuring would throw.
  const isThere = () => {
    const { deleted_at, purged_at } = server.store!.readRow("objects", idea)!
    return deleted_at === null && purged_at === null
  }
  expect(isThere()).toBe(true)
  const restore = await server.backUp()

  // Undoes the conversion by swapping the two states. The backup still has the new note, so the
  // undo is what gets lost.
  await data.dataStore.convertApply({ before: change.after, after: change.before })
  await settle(laptop)
  expect(isThere()).toBe(false)
  await restore()
  await laptop.goOnline()
  await expect.poll(isThere, { timeout: 20_000 }).toBe(false)
})

test("what was taken out of notes, types and settings after the backup stays so", async () => {
  const { laptop, phone } = await openBoth()
  const { data } = laptop
  const type = await data.createClass("Book")
  const addField = (id: string) =>
    data.editClass(type!.id, now => addProperty(now, id, "text", `Field ${id}`))
  await addField("author")
  await addField("price")
  const note = await createNote(laptop, "Novel", line("once"))
  await data.updateObjectFields(note, { objectClassId: type!.id })
  await data.updateObjectFields(note, { properties: { author: "Ann", price: "12" } })
  await settle(laptop)
  const restore = await server.backUp()

  // Also takes the property out of the notes that have a value for it, and not just out of the
  // type's definition.
  const cleanup = { type: "removeProperty", propertyId: "price" } as const
  await data.editClass(type!.id, now => deleteClassProperty(now, "price"), { cleanup })
  await settle(laptop)
  // Puts the properties of all notes and the definitions of all types into one string, so a
  // leftover in either place is found.
  const stored = () =>
    server
      .store!.db.prepare<[], string>(
        "SELECT properties FROM objects UNION SELECT definition FROM object_classes",
      )
      .pluck()
      .all()
      .join()
  const hasPrice = () => /price/.test(stored())
  expect(hasPrice()).toBe(false)
  // The phone must have heard of the removal before the restore. Otherwise it would return with
  // the old value as the last it knew.
  const seen = () =>
    phone.data.syncDatabase.getAll("SELECT 1 FROM objects WHERE properties LIKE '%price%'")
  await expect.poll(seen).toEqual([])
  await restore()
  // Shows that the restore has really undone the removal. Without this check the wait below could
  // succeed without testing anything.
  expect(hasPrice()).toBe(true)
  for (const client of [phone, laptop]) await client.goOnline()
  await settle(laptop)
  await expect.poll(hasPrice, { timeout: 20_000 }).toBe(false)
  // The other property of the same note is still there, so the removal took out one value and not
  // the whole set.
  expect(stored()).toContain("Ann")
})

// Each case is a way for a line to leave its note after the backup. `go` runs before the restore,
// and the two optional steps place a further deletion before or after the first contact with the
// restored server.
test.each<{
  way: string
  go: (client: TestClient, monday: string, tuesday: string, friday: string) => Promise<void>
  /** What the user does offline before the device hears of the loss. */
  goOn?: (client: TestClient, monday: string) => Promise<void>
  /** What the user does while nothing arrives from the restored server yet. */
  goOnUnheard?: (client: TestClient, monday: string) => Promise<void>
}>([
  {
    way: "whose old note was deleted for good",
    go: async (client, monday, tuesday) => {
      await carry(client, monday, tuesday)
      await deleteForGood(client, monday)
    },
  },
  {
    way: "whose old note is still there",
    go: (client, monday, tuesday) => carry(client, monday, tuesday),
  },
  {
    way: "whose old note is deleted for good before the device hears of the loss",
    go: (client, monday, tuesday) => carry(client, monday, tuesday),
    // Only trashes and deletes, without waiting for the server, because the device is offline at
    // this point.
    goOn: async ({ data }, monday) => {
      await data.trashObject(monday)
      await data.deleteForever([monday])
    },
  },
  {
    way: "whose old note is deleted for good before the device has what the server has now",
    go: (client, monday, tuesday) => carry(client, monday, tuesday),
    goOnUnheard: deleteForGood,
  },
  {
    way: "as another one",
    go: (client, monday, tuesday) => carry(client, monday, tuesday, true),
  },
  {
    way: "as another one, and whose old note was deleted for good",
    go: async (client, monday, tuesday) => {
      await carry(client, monday, tuesday, true)
      await deleteForGood(client, monday)
    },
  },
  {
    way: "from a note that its own was merged into, and that was deleted for good",
    // The line changes notes twice: Monday is merged into Friday, and from there the line goes on
    // to Tuesday. Friday is then deleted, so the note that the line left isn't the one that the
    // backup has it in.
    go: async (client, monday, tuesday, friday) => {
      await mergeNotes(client, monday, friday)
      await settle(client)
      await carry(client, friday, tuesday)
      await deleteForGood(client, friday)
    },
  },
])(
  "a line that went on after the backup to a note that no device has any more isn't lost: $way",
  async ({ go, goOn, goOnUnheard }) => {
    const laptop = await openDevice(await createAccount(server, "Ada"))
    await startPage(laptop)
    const picture = await laptop.data.storeAsset(new Blob(["a picture"], { type: "image/png" }))
    // The picture's id is in `props` and the content is empty, so this line is lost unless its
    // properties come back, too.
    const image = { kind: "image" as const, content: [], props: { assetId: picture } }
    const friday = await createNote(laptop, "Friday")
    const monday = await createNote(
      laptop,
      "Monday",
      line("call Tom", line("his number"), image),
      line("shopping"),
    )
    const tuesday = await createNote(laptop, "Tuesday", line("old"))
    for (const note of [friday, monday, tuesday]) await openOn([laptop], note)
    await settle(laptop)
    const restore = await server.backUp()

    await go(laptop, monday, tuesday, friday)
    // The laptop gives up all three notes, so it no longer has the line in its new place. What it
    // can still bring must do without the text of an open note.
    await letGoOf(laptop, monday, tuesday, friday)
    laptop.goOffline()
    await goOn?.(laptop, monday)
    await restore()
    await laptop.goOnline()
    // With muted sockets the device can send but hears nothing, so the deletion is made without
    // knowing the restored state. Going offline and online again gives it a working connection.
    if (goOnUnheard) {
      laptop.network.muteSockets()
      await settle(laptop)
      await goOnUnheard(laptop, monday)
      laptop.goOffline()
      await laptop.goOnline()
    }
    await settle(laptop)
    // A line counts as kept if it stands in a note or in the history of one that isn't gone for
    // good. `ifnull` is needed because joining text with NULL gives NULL in SQLite, which would
    // hide lines without properties.
    const texts = server.store!.db.prepare<[], string>(
      `SELECT content || ifnull(props, '') FROM blocks JOIN objects ON objects.id = object_id
      WHERE blocks.deleted_at IS NULL AND purged_at IS NULL
      UNION SELECT before FROM history_rows JOIN history_points ON history_points.id = point_id
      JOIN objects ON objects.id = object_id WHERE before IS NOT NULL AND purged_at IS NULL`,
    )
    const all = texts.pluck().all().join()
    // Lists what wasn't found, so a failure names the lost text or picture.
    expect(["call Tom", "his number", picture].filter(text => !all.includes(text))).toEqual([])
  },
  60_000,
)

test("the history has joined lines when the device has let go of what has their words", async () => {
  const laptop = await openDevice(await createAccount(server, "Ada"))
  await startPage(laptop)
  const note = await createNote(laptop, "Plan", line("one "), line("two"), line("three"))
  await openOn([laptop], note)
  await settle(laptop)
  const restore = await server.backUp()

  const { data } = laptop
  const [, two = "", three = ""] = topBlocks(laptop, note)
  // The last line is joined to the middle one, and that one to the first. The words of "three"
  // have thus moved twice when the device lets go of the note.
  data.dispatch({ type: "mergeIntoPrevious", id: three }, undefined, { objectId: note })
  await settle(laptop)
  data.dispatch({ type: "mergeIntoPrevious", id: two }, undefined, { objectId: note })
  await settle(laptop)
  await letGoOf(laptop, note)
  await restore()
  await laptop.goOnline()
  await settle(laptop)
  // The joined text was in the line that the laptop no longer has, so the server keeps its own
  // "one ". The two joined lines are still deleted, and their words must be found in the history.
  expect(linesOnServer(note)).toEqual(["one "])
  expect(await versionsOf(laptop, note)).toContain("one ,two,three")
})

test("a note stays in the trash when a line of it had been changed there", async () => {
  const laptop = await openDevice(await createAccount(server, "Ada"))
  await startPage(laptop)
  const note = await createNote(laptop, "Plan", line("one"))
  await openOn([laptop], note)
  await laptop.data.trashObject(note)
  await settle(laptop)
  const restore = await server.backUp()
  write(laptop, note, topBlocks(laptop, note)[0]!, "one or two")
  await settle(laptop)
  await restore()
  await laptop.goOnline()
  // The line's new text arrives although its note is in the trash. The note must not be taken out
  // for that, nor be deleted for good, which is what the next check is about.
  await expect.poll(() => linesOnServer(note), { timeout: 20_000 }).toEqual(["one or two"])
  expect(server.store!.readRow("objects", note)).toMatchObject({
    deleted_at: expect.any(String),
    purged_at: null,
  })
})

test("what one device deleted stays so when only another one comes back, which deletes nothing that it let go of", async () => {
  const { laptop, phone } = await openBoth()
  const [kept, draft] = [
    await createNote(laptop, "Kept", line("old")),
    await createNote(laptop, "Draft", line("no good")),
  ]
  for (const note of [kept, draft]) await openOn([laptop, phone], note)
  await hasAllBack(laptop)
  const note = await sharePlan(laptop, phone, "one", "two", "three")
  for (const client of [laptop, phone]) await hasAllBack(client)
  const restore = await server.backUp()
  // The phone lets go of a note that nobody deleted. That its lines are no longer on the device
  // must not be read as a deletion later.
  await letGoOf(phone, kept)
  await openOn([phone], note)
  const ids = [topBlocks(laptop, note)[1]!]
  laptop.data.dispatch({ type: "delete", ids }, undefined, { objectId: note })
  await deleteForGood(laptop, draft)
  // The phone has to see the deleted line go, since it is the only device that can tell the
  // restored server about it.
  await shows(phone, note, "one", "three")
  laptop.goOffline()

  await restore()
  await phone.goOnline()
  await hasAllBack(phone)
  // "two" is gone because the phone had seen its deletion. The line of the kept note is still
  // there, as letting go isn't deleting. The draft's line is there as well, but the note around it
  // has a deletion time.
  expect([note, kept, draft].map(linesOnServer)).toEqual([["one", "three"], ["old"], ["no good"]])
  expect(server.store!.readRow("objects", draft)?.deleted_at).toEqual(expect.any(String))
  expect(await versionsOf(phone, note)).toContain("one,two,three")
})

test("a note that went to the trash after the restore stays there when another device brings what had been lost", async () => {
  const { laptop, phone } = await openBoth()
  const note = await sharePlan(laptop, phone, "one", "two")
  for (const client of [laptop, phone]) await hasAllBack(client)
  const restore = await server.backUp()
  laptop.goOffline()
  write(phone, note, topBlocks(phone, note)[1]!, "two or three")
  await hasAllBack(phone)
  phone.goOffline()

  await restore()
  await laptop.goOnline()
  // This happens on the restored server, after the loss, and is therefore newer than anything that
  // the phone can bring.
  await laptop.data.trashObject(note)
  await hasAllBack(laptop)
  await phone.goOnline()
  await hasAllBack(phone)
  // The phone's text goes into the line, while the note stays where the laptop put it. A late text
  // must not undo a newer decision about the note.
  expect(linesOnServer(note)).toEqual(["one", "two or three"])
  expect(server.store!.readRow("objects", note)?.deleted_at).toEqual(expect.any(String))
})

test.each([
  { first: "the device that deleted it", order: ["laptop", "phone"] },
  { first: "the device that wrote it", order: ["phone", "laptop"] },
] as const)(
  "a deleted line stays so when its writer had yet to get it back, and $first comes first",
  async ({ order }) => {
    const devices = await openBoth()
    const { laptop, phone } = devices
    const note = await sharePlan(laptop, phone, "one")
    for (const client of [laptop, phone]) await hasAllBack(client)
    const restore = await server.backUp()
    // The phone's uploads are taken but don't come back to it. It returns later with a line that
    // it wrote itself and of which it has no confirmed copy.
    phone.network.muteSockets()
    const afterId = topBlocks(phone, note)[0]!
    const inNote = { objectId: note }
    phone.data.dispatch({ type: "insertAfter", afterId, blocks: [line("tw")] }, undefined, inNote)
    // Sends "tw" first and "two" afterwards, so the line is created by one upload and changed by
    // another.
    await settle(phone)
    write(phone, note, topBlocks(phone, note)[1]!, "two")
    await settle(phone)
    await shows(laptop, note, "one", "two")
    phone.goOffline()
    const ids = [topBlocks(laptop, note)[1]!]
    laptop.data.dispatch({ type: "delete", ids }, undefined, inNote)
    // The laptop gets its deletion confirmed, whereas the phone left before it and still believes
    // in the line.
    await hasAllBack(laptop)
    laptop.goOffline()

    await restore()
    for (const name of order) {
      await devices[name].goOnline()
      await hasAllBack(devices[name])
    }
    expect(linesOnServer(note)).toEqual(["one"])
    // The line is deleted, but its last text must be in some version of the note. "tw" alone
    // wouldn't satisfy this.
    expect((await versionsOf(laptop, note)).join()).toContain("two")
  },
  60_000,
)

test.each<{
  what: string
  /**
   * May return a promise or nothing, as the result is awaited either way.
   */
  go: (shared: SharedNote) => unknown
  /** What the user does on the laptop while the phone is still offline. */
  goOn?: (shared: SharedNote) => unknown
  expected: readonly string[]
}>([
  {
    what: "a deleted line",
    go: ({ laptop, note, second }) =>
      laptop.data.dispatch({ type: "delete", ids: [second] }, undefined, { objectId: note }),
    expected: ["one"],
  },
  {
    what: "a line that is again as the backup has it",
    // The text is the same as in the backup, so the restored row looks as if nothing had happened.
    // The phone's "two or three" must still count as the older state.
    go: ({ laptop, note, second }) => write(laptop, note, second, "two"),
    expected: ["one", "two"],
  },
  {
    what: "a line in which somebody writes on",
    // Nothing happens before the restore here. The laptop writes on afterwards, on top of the text
    // that the phone also has.
    go: () => {},
    goOn: ({ laptop, note, second }) => write(laptop, note, second, "two, three or four"),
    expected: ["one", "two, three or four"],
  },
  {
    what: "a note in the trash",
    go: ({ laptop, note }) => laptop.data.trashObject(note),
    expected: [],
  },
  {
    what: "a note that was deleted for good",
    go: ({ laptop, note }) => deleteForGood(laptop, note),
    expected: [],
  },
  {
    what: "a note that was deleted for good, and once more after the restore",
    go: ({ laptop, note }) => deleteForGood(laptop, note),
    // The second deletion runs against a server on which the first one has already been repeated,
    // and must lead to the same result.
    goOn: ({ laptop, note }) => deleteForGood(laptop, note),
    expected: [],
  },
])(
  "$what stays so when a device brings it that hasn't heard of that",
  async ({ go, goOn, expected }) => {
    const { laptop, phone } = await openBoth()
    // Called once before the backup and once after it, so each case covers a note that the
    // restored server has and one that it has never heard of.
    const begin = async () => {
      const note = await sharePlan(laptop, phone, "one", "two")
      return { laptop, note, second: topBlocks(laptop, note)[1]! }
    }
    const old = await begin()
    const restore = await server.backUp()
    const notes = [old, await begin()]
    for (const { note, second } of notes) {
      write(laptop, note, second, "two or three")
      // The phone must have "two or three" before it goes offline, or it would have no outdated
      // state to bring.
      await shows(phone, note, "one", "two or three")
    }
    phone.goOffline()
    for (const shared of notes) await go(shared)
    await settle(laptop)
    await restore()
    await laptop.goOnline()
    await settle(laptop)
    if (goOn) for (const shared of notes) await goOn(shared)
    // The laptop's word has to be on the server before the phone comes, since the test is about
    // the stale device being second.
    await settle(laptop)
    await phone.goOnline()
    await settle(phone)

    const { db } = server.store!
    // A line is listed only if neither it nor its note is deleted: `ifnull` falls back to the
    // note's time when the line has none. A trashed note therefore gives an empty list even though
    // its lines are untouched.
    const lines = db.prepare<[string], string>(
      `SELECT content ->> '$[0].text' FROM blocks JOIN objects ON objects.id = object_id
      WHERE object_id = ? AND ifnull(blocks.deleted_at, objects.deleted_at) IS NULL AND purged_at IS NULL
      ORDER BY sort_key`,
    )
    // The note from the backup and the one made after it must end up alike, so the same
    // expectation is used twice.
    expect(notes.map(({ note }) => lines.pluck().all(note))).toEqual([expected, expected])
    expect(db.prepare("SELECT changes FROM conflicts").all()).toEqual([])
  },
  60_000,
)
