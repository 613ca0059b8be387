import { createHash } from "node:crypto"
import { afterEach, beforeEach, expect, test } from "vitest"
import { specsFromTree } from "#model/blocks/blockSpecs.ts"
import { contentPlainText } from "#model/content/contentText.ts"
import { classIds } from "#model/objects/builtinClasses.ts"
import { addProperty, deleteClassProperty } from "#model/objects/classEditing.ts"
import { json } from "../server/http/reply.ts"
import { folderOf, type ImportFile, startImport } from "./importPackages.ts"
import {
  createNote,
  line,
  mergeNotes,
  openOn,
  settle,
  shows,
  stateOf,
  topBlocks,
  write,
} from "./openNotes.ts"
import { createAccount, openClient, type TestAccount, type TestClient } from "./testClient.ts"
import { startPage } from "./testDevices.ts"
import { startTestServer, type TestServer } from "./testServer.ts"
import { waitUntil } from "./waitUntil.ts"

let server: TestServer
const clients: TestClient[] = []

const openDevice = async (account: TestAccount) => {
  const client = await openClient(server, account)
  clients.push(client)
  client.data.startAssetUploads(client.data.readLocalAsset)
  return client
}

const openBoth = async () => {
  const account = await createAccount(server, "Ada")
  const [laptop, phone] = [await openDevice(account), await openDevice(account)]
  for (const client of [laptop, phone]) await startPage(client)
  return { laptop, phone }
}

/** A note that both devices show. */
const sharePlan = async (laptop: TestClient, phone: TestClient, ...lines: string[]) => {
  const note = await createNote(laptop, "Plan", ...lines.map(text => line(text)))
  await openOn([laptop, phone], note)
  await shows(phone, note, ...lines)
  return note
}

let takesUploads = true

beforeEach(async () => {
  takesUploads = true
  server = await startTestServer({
    intercept: async ({ url }, next) =>
      url === "/api/sync/upload" && !takesUploads ? json({}, 503) : next(),
  })
})
afterEach(async () => {
  await Promise.all(clients.splice(0).map(client => client.close()))
  await server.close()
})

const insertNote = async ({ data }: TestClient, id: string) => {
  const spaceId = data.currentSpaceId()
  await data.syncDatabase.writeTransaction(async tx => {
    await tx.execute(
      `INSERT INTO objects (id, space_id, title, class_id, properties, version)
      VALUES (?, ?, ?, 'RootNote', '{}', 0)`,
      [id, spaceId, `Title of ${id}`],
    )
    await tx.execute(
      `INSERT INTO blocks (id, space_id, object_id, sort_key, part, kind, content, version)
      VALUES (?, ?, ?, 'a0', 'notes', 'text', '[{"type":"text","text":"first"}]', 0)`,
      [`${id}-line`, spaceId, id],
    )
  })
}

const change = (client: TestClient, id: string, text: string) =>
  client.data.syncDatabase.writeTransaction(async tx => {
    await tx.execute("UPDATE objects SET title = ? WHERE id = ?", [text, id])
    const content = JSON.stringify([{ type: "text", text }])
    await tx.execute("UPDATE blocks SET content = ? WHERE id = ?", [content, `${id}-line`])
  })

const select = `SELECT o.id, o.title, b.content ->> '$[0].text' AS line
  FROM objects o JOIN blocks b ON b.object_id = o.id WHERE o.id LIKE 'note%' ORDER BY o.id`

/** A device that meets other rows than it knew pauses before it fetches them all again. */
const holds = (client: TestClient, expected: object[]) =>
  expect
    .poll(() => client.data.syncDatabase.getAll(select), { timeout: 30_000, interval: 50 })
    .toEqual(expected)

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
  await holds(b, [changed, second])
  await server.stop()
  // Builds on what the backup lacks.
  await change(b, "note2", "Written without a server")
  await restore()

  await away.goOnline()
  const last = { id: "note2", title: "Written without a server", line: "Written without a server" }
  await Promise.all([a, b, away].map(client => holds(client, [changed, last])))
  const { db } = server.store!
  expect(db.prepare(select).all()).toEqual([changed, last])
  expect(db.prepare("SELECT * FROM rejected_changes").all()).toEqual([])
}, 60_000)

/** Two devices have the note, and so has the backup. */
const backUpSharedNote = async () => {
  const account = await createAccount(server, "Ada")
  const [laptop, phone] = [await openDevice(account), await openDevice(account)]
  for (const { data } of [laptop, phone]) {
    await data.syncDatabase.syncStream("object_body", { object_id: "note1" }).subscribe()
  }
  await insertNote(laptop, "note1")
  await holds(phone, [{ id: "note1", title: "Title of note1", line: "first" }])
  return { laptop, phone, restore: await server.backUp() }
}

test("of two texts for one line that a restored server has lost, both are kept", async () => {
  const { laptop, phone, restore } = await backUpSharedNote()
  laptop.goOffline()
  await change(phone, "note1", "by the phone")
  await expect.poll(phone.data.pendingChangeCount).toBe(0)
  takesUploads = false
  await change(laptop, "note1", "by the laptop")
  await laptop.goOnline()
  const received = () =>
    laptop.data.syncDatabase.getAll("SELECT 1 FROM ps_oplog WHERE data LIKE '%by the phone%'")
  await expect.poll(received).not.toEqual([])
  phone.goOffline()
  await restore()
  takesUploads = true
  await laptop.goOnline()
  await expect.poll(laptop.data.pendingChangeCount, { timeout: 20_000 }).toBe(0)
  const { db } = server.store!
  const texts = db.prepare("SELECT content FROM blocks UNION SELECT changes FROM conflicts").pluck()
  const all = texts.all().join()
  expect([all.includes("by the phone"), all.includes("by the laptop")]).toEqual([true, true])
}, 60_000)

test("of two states of a line the later one stands, whichever device brings its own first", async () => {
  const { laptop, phone, restore } = await backUpSharedNote()
  await change(laptop, "note1", "typed and undone")
  const undone = { id: "note1", title: "typed and undone", line: "typed and undone" }
  for (const client of [phone, laptop]) await holds(client, [undone])
  phone.goOffline()
  await change(laptop, "note1", "final")
  await expect.poll(laptop.data.pendingChangeCount).toBe(0)
  // All that was written has come back.
  const uploaded = () => laptop.data.syncDatabase.getAll("SELECT 1 FROM local_uploaded")
  await expect.poll(uploaded).toEqual([])
  laptop.goOffline()
  await restore()
  const onServer = () => server.store!.db.prepare(select).all()
  await phone.goOnline()
  await expect.poll(onServer, { timeout: 20_000 }).toEqual([undone])
  await laptop.goOnline()
  const final = { id: "note1", title: "final", line: "final" }
  await expect.poll(onServer, { timeout: 20_000 }).toEqual([final])
  for (const client of [phone, laptop]) await holds(client, [final])
  expect(server.store!.db.prepare("SELECT changes FROM conflicts").all()).toEqual([])
}, 60_000)

const mergeRows = ({ data }: TestClient, from: string, into: string) =>
  data.syncDatabase.writeTransaction(async tx => {
    await tx.execute("DELETE FROM objects WHERE id = ?", [from])
    await tx.execute("UPDATE blocks SET object_id = ? WHERE object_id = ?", [into, from])
    await tx.execute("INSERT INTO object_redirects (id, space_id, target_id) VALUES (?, ?, ?)", [
      from,
      data.currentSpaceId(),
      into,
    ])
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
  await mergeRows(laptop, "note1", "note2")
  await mergeRows(laptop, "note2", "note3")
  const merged = ids.map(() => ({ id: "note3", title: "Title of note3", line: "first" }))
  await expect.poll(laptop.data.pendingChangeCount).toBe(0)
  await restore()
  await laptop.goOnline()
  const onServer = () => server.store!.db.prepare(select).all()
  await expect.poll(onServer, { timeout: 20_000 }).toEqual(merged)
  const isGone = (id: string) => Boolean(server.store!.readRow("objects", id)?.purged_at)
  expect(ids.map(isGone)).toEqual([true, true, false])
}, 60_000)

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
  const restore = await server.backUp()
  await insertNote(laptop, "note2")
  const notes = ["note1", "note2"].map(id => ({ id, title: `Title of ${id}`, line: "first" }))
  for (const client of [phone, laptop]) await holds(client, notes)
  phone.goOffline()
  await mergeRows(laptop, "note2", "note1")
  await expect.poll(laptop.data.pendingChangeCount).toBe(0)
  await restore()
  const merged = [notes[0], notes[0]]
  const onServer = () => server.store!.db.prepare(select).all()
  await laptop.goOnline()
  await expect.poll(onServer, { timeout: 20_000 }).toEqual(merged)
  await phone.goOnline()
  await holds(phone, merged as object[])
  await expect.poll(phone.data.pendingChangeCount).toBe(0)
  const there = server.store!.db.prepare(
    "SELECT id FROM objects WHERE purged_at IS NULL AND id LIKE 'note%'",
  )
  expect(there.pluck().all()).toEqual(["note1"])
}, 60_000)

const linesOnServer = (note: string) =>
  server
    .store!.db.prepare<[string], string>(
      `SELECT content ->> '$[0].text' FROM blocks WHERE object_id = ? AND deleted_at IS NULL
      ORDER BY sort_key`,
    )
    .pluck()
    .all(note)

test("lines that were joined or deleted after the backup stay so, and so do notes", async () => {
  const { laptop, phone } = await openBoth()
  const note = await createNote(laptop, "Plan", line("one "), line("two"), line("three"))
  const draft = await createNote(laptop, "Draft", line("no good"))
  await openOn([laptop, phone], note)
  await shows(phone, note, "one ", "two", "three")
  const [, two = "", three = ""] = topBlocks(laptop, note)
  write(phone, note, three, "three or four")
  await shows(laptop, note, "one ", "two", "three or four")
  const restore = await server.backUp()

  // As when this device had written in the lines a moment before, and not yet got their versions.
  const sql = "UPDATE blocks SET version = ? WHERE id = ?"
  await laptop.data.syncDatabase.execute(sql, [0, two])
  await laptop.data.syncDatabase.execute(sql, [-1, three])
  const inNote = { objectId: note }
  laptop.data.dispatch({ type: "mergeIntoPrevious", id: two }, undefined, inNote)
  laptop.data.dispatch({ type: "delete", ids: [three] }, undefined, inNote)
  await laptop.data.trashObject(draft)
  await laptop.data.deleteForever([draft])
  await settle(laptop)
  await shows(phone, note, "one two")
  await restore()
  for (const client of [phone, laptop]) await client.goOnline()

  const { db } = server.store!
  const texts = db.prepare<[], string>(
    `SELECT content ->> '$[0].text' FROM blocks JOIN objects ON objects.id = object_id
    WHERE blocks.deleted_at IS NULL AND objects.deleted_at IS NULL AND purged_at IS NULL
      AND title IN ('Plan', 'Draft')`,
  )
  await expect.poll(() => texts.pluck().all(), { timeout: 20_000 }).toEqual(["one two"])
  for (const client of [phone, laptop]) await shows(client, note, "one two")
}, 60_000)

test("a line that was deleted after the backup stays so when another one had been changed elsewhere", async () => {
  const { laptop, phone } = await openBoth()
  const note = await sharePlan(laptop, phone, "one", "two", "three")
  const restore = await server.backUp()

  laptop.goOffline()
  const [, two = "", three = ""] = topBlocks(phone, note)
  write(phone, note, three, "three or four")
  await settle(phone)
  laptop.data.dispatch({ type: "delete", ids: [two, three] }, undefined, { objectId: note })
  await laptop.goOnline()
  await settle(laptop)
  for (const client of [phone, laptop]) await shows(client, note, "one", "three or four")
  // All that was sent has come back.
  const uploaded = () => laptop.data.syncDatabase.getAll("SELECT data FROM local_uploaded")
  await expect.poll(uploaded).toEqual([])
  await restore()
  for (const client of [phone, laptop]) await client.goOnline()
  await expect
    .poll(() => linesOnServer(note), { timeout: 20_000 })
    .toEqual(["one", "three or four"])
  for (const client of [phone, laptop]) await shows(client, note, "one", "three or four")
}, 60_000)

test("a note that was made of a line, and undone after the backup, stays away", async () => {
  const laptop = await openDevice(await createAccount(server, "Ada"))
  await startPage(laptop)
  const { data } = laptop
  const note = await createNote(laptop, "Plan", line("one"))
  await openOn([laptop], note)
  await settle(laptop)
  const { snapshot: before } = await data.dataStore.convertSnapshot({ ids: [note] })
  const made = { title: "one", classId: classIds.idea, template: [], label: "one" }
  const [one = ""] = topBlocks(laptop, note)
  const idea = crypto.randomUUID()
  const after = data.convertBlockToObject(before, note, one, { ...made, id: idea }, Date.now())
  const { change } = await data.dataStore.convertApply({ before, after })
  await settle(laptop)
  const isThere = () => {
    const { deleted_at, purged_at } = server.store!.readRow("objects", idea)!
    return deleted_at === null && purged_at === null
  }
  expect(isThere()).toBe(true)
  const restore = await server.backUp()

  await data.dataStore.convertApply({ before: change.after, after: change.before })
  await settle(laptop)
  expect(isThere()).toBe(false)
  await restore()
  await laptop.goOnline()
  await expect.poll(isThere, { timeout: 20_000 }).toBe(false)
}, 60_000)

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

  const cleanup = { type: "removeProperty", propertyId: "price" } as const
  await data.editClass(type!.id, now => deleteClassProperty(now, "price"), cleanup)
  await settle(laptop)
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
  const seen = () =>
    phone.data.syncDatabase.getAll("SELECT 1 FROM objects WHERE properties LIKE '%price%'")
  await expect.poll(seen).toEqual([])
  await restore()
  expect(hasPrice()).toBe(true)
  for (const client of [phone, laptop]) await client.goOnline()
  await settle(laptop)
  await expect.poll(hasPrice, { timeout: 20_000 }).toBe(false)
  expect(stored()).toContain("Ann")
}, 60_000)

/** The texts of these notes leave the device. */
const letGoOf = async ({ data }: TestClient, ...notes: readonly string[]) => {
  await data.openNote(data.homeObjectId())
  Object.assign(data.bodyLimits, { target: 0 })
  data.evictBodies()
  const sql = `SELECT 1 FROM blocks WHERE object_id IN (SELECT value FROM json_each(?))`
  const rows = () => data.syncDatabase.getAll(sql, [JSON.stringify(notes)])
  await waitUntil(async () => (await rows()).length === 0, "the text to leave")
}

/** Cuts the first line of a note, with all that is under it, and pastes it at the end of another one. */
const carry = async (client: TestClient, from: string, to: string, isCopy = false) => {
  const [id = ""] = topBlocks(client, from)
  const blocks = specsFromTree(stateOf(client).trees.get(from)!, [id], !isCopy)
  client.data.dispatch({ type: "delete", ids: [id] }, undefined, { objectId: from })
  await settle(client)
  const afterId = topBlocks(client, to).at(-1)!
  client.data.dispatch({ type: "insertAfter", afterId, blocks }, undefined, { objectId: to })
  await settle(client)
}

const deleteForGood = async (client: TestClient, note: string) => {
  await client.data.trashObject(note)
  await client.data.deleteForever([note])
  await settle(client)
}

test.each<{
  way: string
  go: (client: TestClient, monday: string, tuesday: string, friday: string) => Promise<void>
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
    go: async (client, monday, tuesday, friday) => {
      await mergeNotes(client, monday, friday)
      await settle(client)
      await carry(client, friday, tuesday)
      await deleteForGood(client, friday)
    },
  },
])(
  "a line that went on after the backup to a note that no device has any more isn't lost: $way",
  async ({ go }) => {
    const laptop = await openDevice(await createAccount(server, "Ada"))
    await startPage(laptop)
    const picture = await laptop.data.storeAsset(new Blob(["a picture"], { type: "image/png" }))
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
    await letGoOf(laptop, monday, tuesday, friday)
    await restore()
    await laptop.goOnline()
    await settle(laptop)
    const texts = server.store!.db.prepare<[], string>(
      `SELECT content || ifnull(props, '') FROM blocks JOIN objects ON objects.id = object_id
      WHERE blocks.deleted_at IS NULL AND purged_at IS NULL`,
    )
    const all = texts.pluck().all().join()
    expect(["call Tom", "his number", picture].filter(text => !all.includes(text))).toEqual([])
  },
  60_000,
)

test("a joined line stays in the backup when the device has let go of what has its words", async () => {
  const laptop = await openDevice(await createAccount(server, "Ada"))
  await startPage(laptop)
  const note = await createNote(laptop, "Plan", line("one "), line("two"), line("three"))
  await openOn([laptop], note)
  await settle(laptop)
  const restore = await server.backUp()

  const { data } = laptop
  const [, two = "", three = ""] = topBlocks(laptop, note)
  data.dispatch({ type: "mergeIntoPrevious", id: three }, undefined, { objectId: note })
  await settle(laptop)
  data.dispatch({ type: "mergeIntoPrevious", id: two }, undefined, { objectId: note })
  await settle(laptop)
  await letGoOf(laptop, note)
  await restore()
  await laptop.goOnline()
  await settle(laptop)
  expect(linesOnServer(note)).toEqual(["one ", "two", "three"])
}, 60_000)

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
  await expect.poll(() => linesOnServer(note), { timeout: 20_000 }).toEqual(["one or two"])
  expect(server.store!.readRow("objects", note)).toMatchObject({
    deleted_at: expect.any(String),
    purged_at: null,
  })
}, 60_000)

interface SharedNote {
  readonly laptop: TestClient
  readonly note: string
  readonly second: string
}

test.each<{
  what: string
  go: (shared: SharedNote) => unknown
  /** What the laptop's user does while the other device is still away. */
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
    go: ({ laptop, note, second }) => write(laptop, note, second, "two"),
    expected: ["one", "two"],
  },
  {
    what: "a line in which somebody writes on",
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
    goOn: ({ laptop, note }) => deleteForGood(laptop, note),
    expected: [],
  },
])(
  "$what stays so when a device brings it that hasn't heard of that",
  async ({ go, goOn, expected }) => {
    const { laptop, phone } = await openBoth()
    const begin = async () => {
      const note = await sharePlan(laptop, phone, "one", "two")
      return { laptop, note, second: topBlocks(laptop, note)[1]! }
    }
    const old = await begin()
    const restore = await server.backUp()
    const notes = [old, await begin()]
    for (const { note, second } of notes) {
      write(laptop, note, second, "two or three")
      await shows(phone, note, "one", "two or three")
    }
    phone.goOffline()
    for (const shared of notes) await go(shared)
    await settle(laptop)
    await restore()
    await laptop.goOnline()
    await settle(laptop)
    if (goOn) for (const shared of notes) await goOn(shared)
    await settle(laptop)
    await phone.goOnline()
    await settle(phone)

    const { db } = server.store!
    const lines = db.prepare<[string], string>(
      `SELECT content ->> '$[0].text' FROM blocks JOIN objects ON objects.id = object_id
      WHERE object_id = ? AND ifnull(blocks.deleted_at, objects.deleted_at) IS NULL AND purged_at IS NULL
      ORDER BY sort_key`,
    )
    expect(notes.map(({ note }) => lines.pluck().all(note))).toEqual([expected, expected])
    expect(db.prepare("SELECT changes FROM conflicts").all()).toEqual([])
  },
  60_000,
)

/** Whatever was sent has come back. */
const hasAllBack = async (client: TestClient) => {
  await settle(client)
  const uploaded = () => client.data.syncDatabase.getAll("SELECT 1 FROM local_uploaded")
  await expect.poll(uploaded, { timeout: 20_000 }).toEqual([])
}

test.each<{
  what: string
  /** What the laptop's user does after the first restore. */
  go?: (shared: SharedNote) => unknown
  /** Who comes first after the second one. */
  first?: "laptop" | "phone"
}>([
  { what: "when the server is restored twice", first: "laptop" },
  { what: "when it is the first to come after a second restore", first: "phone" },
  {
    what: "when their line was deleted between two restores",
    go: async ({ laptop, note, second }) => {
      laptop.data.dispatch({ type: "delete", ids: [second] }, undefined, { objectId: note })
      await hasAllBack(laptop)
    },
    first: "phone",
  },
  {
    what: "when their line was changed after the first restore, which the second one has yet to hear of",
    go: async ({ laptop, note, second }) => {
      laptop.goOffline()
      write(laptop, note, second, "two or four")
      await laptop.data.flushSaves()
    },
    first: "phone",
  },
  {
    what: "when their note was deleted for good after the restore, and come back with all of it",
    go: ({ laptop, note }) => deleteForGood(laptop, note),
  },
])(
  "words that only a device has that was away are kept $what",
  async ({ go, first }) => {
    const { laptop, phone } = await openBoth()
    const restore = await server.backUp()
    const note = await sharePlan(laptop, phone, "one", "two")
    await hasAllBack(laptop)
    laptop.goOffline()
    const [, second = ""] = topBlocks(phone, note)
    write(phone, note, second, "two or three")
    await hasAllBack(phone)
    phone.goOffline()

    await restore()
    await laptop.goOnline()
    await hasAllBack(laptop)
    await go?.({ laptop, note, second })
    if (first) {
      laptop.goOffline()
      await restore()
    }
    for (const client of first === "laptop" ? [laptop, phone] : [phone, laptop]) {
      await client.goOnline()
      await hasAllBack(client)
    }
    const texts = server.store!.db.prepare<[], string>(
      `SELECT content FROM blocks JOIN objects ON objects.id = object_id
      WHERE blocks.deleted_at IS NULL AND purged_at IS NULL
      UNION SELECT changes FROM conflicts UNION SELECT before FROM history_rows`,
    )
    const all = texts.pluck().all().join()
    expect(["one", "two or three"].filter(text => !all.includes(text))).toEqual([])
  },
  60_000,
)

/** What the earlier versions of a note say, the newest first. */
const versionsOf = async ({ data }: TestClient, note: string): Promise<string[]> => {
  const [, ...earlier] = await data.loadHistoryPoints(note)
  const snapshots = await Promise.all(earlier.map(({ at }) => data.loadHistorySnapshot(note, at)))
  return snapshots.map(({ blocks }) =>
    blocks
      .toSorted((a, b) => (a.sortKey < b.sortKey ? -1 : 1))
      .map(({ content }) => contentPlainText(content))
      .join(),
  )
}

test("what devices had before a loss comes into the history of a note once, and changes no other version", async () => {
  const account = await createAccount(server, "Ada")
  const devices = [await openDevice(account), await openDevice(account), await openDevice(account)]
  const [laptop, phone, tablet] = devices as [TestClient, TestClient, TestClient]
  for (const client of devices) await startPage(client)
  const note = await createNote(laptop, "Plan", line("one"), line("two"))
  await openOn(devices, note)
  await shows(phone, note, "one", "two")
  const restore = await server.backUp()
  const [one = "", two = ""] = topBlocks(laptop, note)
  write(laptop, note, one, "one!")
  write(laptop, note, two, "two or three")
  for (const client of devices) await shows(client, note, "one!", "two or three")
  for (const client of [phone, tablet]) client.goOffline()
  write(laptop, note, two, "two or four")
  await hasAllBack(laptop)

  await restore()
  await laptop.goOnline()
  await hasAllBack(laptop)
  write(laptop, note, one, "first")
  await settle(laptop)
  for (const client of [phone, tablet]) {
    await client.goOnline()
    await hasAllBack(client)
  }
  expect(await versionsOf(laptop, note)).toEqual([
    "first,two or three",
    "first,two or four",
    "one!,two or four",
    "one,two",
  ])
}, 60_000)

test("a text that the server had lost stands beside what others have changed in its line since", async () => {
  const { laptop, phone } = await openBoth()
  const note = await sharePlan(laptop, phone, "one", "two")
  await hasAllBack(laptop)
  const restore = await server.backUp()
  phone.goOffline()
  const [, two = ""] = topBlocks(laptop, note)
  write(laptop, note, two, "two or three")
  await hasAllBack(laptop)
  laptop.goOffline()

  await restore()
  await phone.goOnline()
  await phone.data.syncDatabase.execute("UPDATE blocks SET kind = 'todo' WHERE id = ?", [two])
  await hasAllBack(phone)
  await laptop.goOnline()
  await hasAllBack(laptop)
  expect(linesOnServer(note)).toEqual(["one", "two or three"])
  expect(server.store!.readRow("blocks", two)?.kind).toBe("todo")
  expect(server.store!.db.prepare("SELECT changes FROM conflicts").all()).toEqual([])
}, 60_000)

test("words that somebody writes offline into a line that the backup lacks, and others had deleted, are kept", async () => {
  const { laptop, phone } = await openBoth()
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
  for (const client of [laptop, phone]) {
    await client.goOnline()
    await hasAllBack(client)
  }
  expect(linesOnServer(note)).toEqual(["one", "two or three"])
}, 60_000)

test("a line that was deleted and brought back after the backup isn't deleted again", async () => {
  const { laptop, phone } = await openBoth()
  const note = await sharePlan(laptop, phone, "one", "two")
  const restore = await server.backUp()

  phone.goOffline()
  const [, two = ""] = topBlocks(phone, note)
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
  expect(linesOnServer(note)).toEqual(["one", "two"])
}, 60_000)

test("a line stays in the backup when what it was joined to was changed elsewhere, too", async () => {
  const { laptop, phone } = await openBoth()
  const note = await sharePlan(laptop, phone, "one", "two")
  const restore = await server.backUp()

  const inNote = { objectId: note }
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

  const texts = server.store!.db.prepare<[], string>(
    "SELECT content FROM blocks WHERE deleted_at IS NULL UNION SELECT changes FROM conflicts",
  )
  expect(texts.pluck().all().join()).toContain("two")
}, 60_000)

test("a file that was added after the backup comes back, also from a device that only looked at it", async () => {
  const account = await createAccount(server, "Ada")
  const [laptop, phone] = [await openDevice(account), await openDevice(account)]
  const restore = await server.backUp()
  const id = await laptop.data.storeAsset(new Blob(["a picture"], { type: "image/png" }))
  await expect.poll(laptop.data.pendingAssetCount).toBe(0)
  await phone.data.readAsset(id)
  laptop.goOffline()
  await restore()
  await phone.goOnline()
  const tablet = await openDevice(account)
  const read = () => tablet.data.readAsset(id).then(file => file.text(), String)
  await expect.poll(read, { timeout: 20_000 }).toBe("a picture")
}, 60_000)

test("what a server took in its last moment, and sent to nobody, comes back", async () => {
  const laptop = await openDevice(await createAccount(server, "Ada"))
  for (const id of ["note1", "note2"]) {
    await laptop.data.syncDatabase.syncStream("object_body", { object_id: id }).subscribe()
  }
  await insertNote(laptop, "note1")
  await expect.poll(laptop.data.pendingChangeCount).toBe(0)
  const restore = await server.backUp()
  laptop.network.muteSockets()
  await change(laptop, "note1", "Written last")
  await insertNote(laptop, "note2")
  await expect.poll(laptop.data.pendingChangeCount).toBe(0)
  await restore()
  await laptop.goOnline()
  const expected = [
    { id: "note1", title: "Written last", line: "Written last" },
    { id: "note2", title: "Title of note2", line: "first" },
  ]
  const onServer = () => server.store!.db.prepare(select).all()
  await expect.poll(onServer, { timeout: 20_000 }).toEqual(expected)
  await holds(laptop, expected)
}, 60_000)

test("a server that is restored twice gets back what it had got back after the first time", async () => {
  const laptop = await openDevice(await createAccount(server, "Ada"))
  const { syncDatabase, pendingChangeCount } = laptop.data
  await syncDatabase.syncStream("object_body", { object_id: "note1" }).subscribe()
  await insertNote(laptop, "note1")
  await expect.poll(pendingChangeCount).toBe(0)
  const restore = await server.backUp()
  await change(laptop, "note1", "Written later")
  const received = () => syncDatabase.getAll("SELECT 1 FROM ps_oplog WHERE data LIKE '%later%'")
  await expect.poll(received).toHaveLength(2)
  // The device gives, and has yet to hear of it.
  laptop.network.muteSockets()
  await restore()
  const expected = [{ id: "note1", title: "Written later", line: "Written later" }]
  const onServer = () => server.store!.db.prepare(select).all()
  await expect.poll(onServer, { timeout: 20_000 }).toEqual(expected)
  await expect.poll(pendingChangeCount).toBe(0)
  await restore()
  await laptop.goOnline()
  await expect.poll(onServer, { timeout: 20_000 }).toEqual(expected)
  await holds(laptop, expected)
}, 60_000)

test("the text of a note that a device is letting go of comes back, too", async () => {
  const laptop = await openDevice(await createAccount(server, "Ada"))
  const { syncDatabase, pendingChangeCount } = laptop.data
  await syncDatabase.syncStream("object_body", { object_id: "note1" }).subscribe()
  const restore = await server.backUp()
  await insertNote(laptop, "note1")
  await expect.poll(pendingChangeCount).toBe(0)
  await holds(laptop, [{ id: "note1", title: "Title of note1", line: "first" }])
  // All that was written has come back, and is taken over.
  await expect.poll(() => syncDatabase.getAll("SELECT 1 FROM ps_updated_rows")).toHaveLength(0)
  laptop.goOffline()
  // So far the sync client gets with a checkpoint that is broken off.
  const received = "row_type = 'blocks' AND row_id = 'note1-line'"
  await syncDatabase.execute(`DELETE FROM ps_oplog WHERE ${received}`)
  await restore()
  await laptop.goOnline()
  const onServer = () => server.store!.db.prepare(select).all()
  await expect
    .poll(onServer, { timeout: 20_000 })
    .toEqual([{ id: "note1", title: "Title of note1", line: "first" }])
}, 60_000)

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
  await change(laptop, "note1", "by the laptop")
  await change(phone, "note1", "by the phone")
  await restore()
  const { db } = server.store!
  const texts = db.prepare("SELECT content FROM blocks UNION SELECT changes FROM conflicts").pluck()
  for (const client of [laptop, phone]) {
    await client.goOnline()
    await expect.poll(client.data.pendingChangeCount, { timeout: 20_000 }).toBe(0)
  }
  const all = texts.all().join()
  expect([all.includes("by the phone"), all.includes("by the laptop")]).toEqual([true, true])
}, 60_000)

const picture = Buffer.from("GIF89a, as far as anybody looks")

const tripWithPicture = async (): Promise<ImportFile> => {
  const content = await folderOf("obsidian", { "Trip.md": "![](a.gif)\n", "a.gif": picture })
  return { source: "obsidian", fileName: "v.zip", content }
}

const readPicture = async ({ data }: TestClient) => {
  const id = createHash("sha256").update(picture).digest("hex")
  return data.readAsset(id).then(file => file.text(), String)
}

test("an import that was going on in the backup goes on, and brings the pictures that nobody has seen", async () => {
  const account = await createAccount(server, "Ada")
  const laptop = await openDevice(account)
  const { isDone } = await startImport(server, account, await tripWithPicture())
  const restore = await server.backUp()
  await isDone()
  await restore()
  await isDone()
  await laptop.goOnline()
  expect(await readPicture(laptop)).toBe(picture.toString())
}, 60_000)

test("an import that the backup lacks brings its pictures again, and nothing twice", async () => {
  const account = await createAccount(server, "Ada")
  const laptop = await openDevice(account)
  const restore = await server.backUp()
  await (await startImport(server, account, await tripWithPicture())).isDone()
  const blocks = () =>
    server
      .store!.db.prepare(
        `SELECT object_id, blocks.id, props FROM blocks JOIN objects ON objects.id = object_id
         WHERE title = 'Trip' AND blocks.deleted_at IS NULL`,
      )
      .all() as { object_id: string }[]
  const imported = blocks()
  const { syncDatabase } = laptop.data
  await syncDatabase.syncStream("object_body", { object_id: imported[0]!.object_id }).subscribe()
  await expect
    .poll(() => syncDatabase.getAll("SELECT id FROM blocks WHERE kind = 'image'"))
    .toHaveLength(1)
  await restore()
  await laptop.goOnline()
  await expect.poll(blocks, { timeout: 20_000 }).toEqual(imported)
  expect(await readPicture(laptop)).toContain("errors.assetNotInCloud")
  await (await startImport(server, account, await tripWithPicture())).isDone()
  expect(await readPicture(laptop)).toBe(picture.toString())
  expect(blocks()).toEqual(imported)
}, 60_000)

test("a library whose package the backup lacks can be exported again at once", async () => {
  const { id, cookie } = await createAccount(server, "Ada")
  const startExport = async () =>
    (await fetch(`${server.url}/api/exports`, { method: "POST", headers: { cookie } })).status
  expect(await startExport()).toBe(202)
  const job = () =>
    server.store!.db.prepare("SELECT status FROM export_jobs WHERE user_id = ?").pluck().get(id)
  await expect.poll(job, { timeout: 20_000 }).toBe("done")
  await (await server.backUp())()
  expect(await startExport()).toBe(202)
}, 60_000)
