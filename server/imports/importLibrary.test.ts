/*
 * These tests move whole libraries between accounts of a running test server and compare the
 * database rows afterwards. One server is started for the file, and each test creates its own
 * accounts, so rows of different tests don't mix. Rows get in through the sync upload, a package
 * comes out of an export or a device or is put together by hand, and the import runs over HTTP as
 * it would for a browser. The results are read straight from the store, either in full with ids
 * replaced by names, or as one short line per note. Many tests import the same package twice,
 * because a repeated import must add nothing.
 */
import { createHash, randomUUID } from "node:crypto"
import { afterAll, beforeAll, expect, test, vi } from "vitest"
import { unzip, uploadPackage, zipOf } from "../../harness/importPackages.ts"
import { createNote, line, settle, topBlocks, write } from "../../harness/openNotes.ts"
import { spaceOf, textContent } from "../../harness/simulatedDevice.ts"
import { createAccount, openClient, type TestAccount } from "../../harness/testClient.ts"
import { startPage } from "../../harness/testDevices.ts"
import { startTestServer, type TestServer } from "../../harness/testServer.ts"
import { assetsOf } from "../assets/assetStore.ts"

let server: TestServer

beforeAll(async () => {
  server = await startTestServer()
})
afterAll(() => server.close())

/**
 * Sends a request with the account's session cookie. The body is left out when undefined, so that
 * GET requests carry none. It doesn't check the status of the answer; that is left to the callers.
 */
const ask = (account: TestAccount, method: string, path: string, body?: string | Buffer) =>
  fetch(server.url + path, {
    method,
    headers: { cookie: account.cookie },
    ...(body !== undefined && { body: typeof body === "string" ? body : new Uint8Array(body) }),
  })

const answerOf = async (account: TestAccount, path: string, body: unknown = {}) =>
  (await (await ask(account, "POST", path, JSON.stringify(body))).json()) as Record<string, unknown>

/**
 * Exports the account's library and returns the package's bytes. The export runs on after the
 * first request is answered, so the table is polled until a finished row appears; until then the
 * query gives undefined, which counts as "not yet". After 30 seconds the wait fails.
 */
const exported = async (account: TestAccount): Promise<Buffer> => {
  await ask(account, "POST", "/api/exports")
  const find = server
    .store!.db.prepare<[string], string>(
      "SELECT id FROM export_jobs WHERE user_id = ? AND status = 'done'",
    )
    .pluck()
  const id = await vi.waitUntil(() => find.get(account.id), { timeout: 30_000 })
  const answer = await ask(account, "GET", `/api/exports/${id}/package`)
  // Without this, the next export would have to wait.
  server.store!.removeRow("export_jobs", id)
  return Buffer.from(await answer.arrayBuffer())
}

/**
 * Takes a package through the whole import and returns only when its rows are written, so callers
 * can read the store at once. The import stops at "ready" after the check and goes on to "done"
 * only after the confirmation.
 */
const importInto = async (account: TestAccount, content: Buffer): Promise<void> => {
  // The cookie comes last, so it wins over one in the given headers. The headers must be a plain
  // object, since spreading a Headers instance would yield no entries.
  const send = (path: string, init: RequestInit) =>
    fetch(server.url + path, { ...init, headers: { ...init.headers, cookie: account.cookie } })
  const id = await uploadPackage(send, { source: "plenk-os", fileName: "library.zip", content })
  // Status and error are compared together, so that when an import fails, the message of the test
  // shows its error and not just a wrong status.
  const reach = (status: string) =>
    vi.waitFor(() => {
      const row = server.store!.readRow("import_jobs", id)
      expect([row?.status, row?.error]).toEqual([status, null])
    }, 30_000)
  await reach("ready")
  await answerOf(account, `/api/imports/${id}/confirm`)
  await reach("done")
}

/** The whole library of an account, with titles and texts instead of ids. */
const libraryOf = (account: TestAccount) => {
  const { db } = server.store!
  const space = spaceOf(server.store!, { id: account.id, name: "" })
  const all = (sql: string) => db.prepare<[string], Record<string, string>>(sql).all(space)
  // Notes in the trash are kept in the comparison, with their deletion time; only purged ones are
  // left out.
  const objects = all("SELECT * FROM objects WHERE space_id = ? AND purged_at IS NULL")
  const blocks = all("SELECT * FROM blocks WHERE space_id = ? AND deleted_at IS NULL")
  // Ids may differ between accounts, so objects go by their title and blocks by the first word of
  // their text: the heading "Week" becomes <Week>. A block without such text becomes <undefined>.
  const names = new Map([
    ...objects.map(({ id, title }) => [id!, `<${title}>`] as const),
    ...blocks.map(({ id, content }) => [id!, `<${/"text":"(\w+)/.exec(content!)?.[1]}>`] as const),
  ])
  // Replaces ids wherever they stand, also within JSON text such as links and tags. The pattern
  // fits the 36 characters of a UUID (8, a dash, 27 more). An id without a name, such as that of a
  // class, stays as it is and so must be equal in both accounts.
  const named = (value: unknown) =>
    String(value).replace(/[\da-f]{8}-[\da-f-]{27}/g, id => names.get(id) ?? id)
  const home = db.prepare("SELECT home_object_id FROM spaces WHERE id = ?").pluck().get(space)
  // Home is made with the account, so its creation time differs between accounts and is replaced
  // by true. The lists are sorted because the queries promise no order.
  return {
    home: named(home),
    objects: objects
      .map(({ title, class_id, properties, deleted_at, created_at }) =>
        [title, class_id, deleted_at, title === "Home" || created_at, properties].map(named),
      )
      .sort(),
    blocks: blocks
      .map(({ object_id, parent_id, sort_key, part, kind, content, props }) =>
        [object_id, parent_id, sort_key, part, kind, content, props].map(named),
      )
      .sort(),
    settings: all("SELECT * FROM space_settings WHERE space_id = ? AND deleted_at IS NULL")
      .map(({ key, item, value }) => [key, item, value].map(named))
      .sort(),
    classes: all("SELECT * FROM object_classes WHERE space_id = ?").map(row => row.definition),
  }
}

const picture = Buffer.from("not really a picture")
/**
 * A file's id is the SHA-256 of its bytes. The import computes it again and refuses the package if
 * it differs.
 */
const assetId = createHash("sha256").update(picture).digest("hex")

/**
 * Fills an account with one of each thing a library can lose on its way: an own class, a tag, a
 * note with a heading and a picture below it, a note in the trash with links to the first one, and
 * a favorite. The picture is uploaded first, since a block refers to it.
 */
const fill = async (account: TestAccount): Promise<void> => {
  const info = { sha256: assetId, size: picture.length, mime: "image/png" }
  await answerOf(account, "/api/assets/presign", info)
  await ask(account, "PUT", `/api/assets/${assetId}/content`, picture)
  await answerOf(account, "/api/assets/complete", info)
  const space_id = spaceOf(server.store!, { id: account.id, name: "" })
  const ids = Object.fromEntries(
    "plan old tag b1 b2 b3 b4 class".split(" ").map(n => [n, randomUUID()]),
  )
  const put = (table: string, id: string, data: object) => ({
    op: "PUT",
    table,
    id,
    data: { space_id, ...data },
  })
  // Without deleted_at the note is live: JSON.stringify leaves out undefined values, so the field
  // isn't sent at all.
  const object = (
    id: string,
    title: string,
    class_id: string,
    properties = {},
    deleted_at?: string,
  ) => put("objects", id, { title, class_id, properties: JSON.stringify(properties), deleted_at })
  const block = (id: string, object_id: string, values: object) =>
    put("blocks", id, {
      object_id,
      sort_key: "a1",
      part: "notes",
      kind: "text",
      content: "[]",
      ...values,
    })
  // Both links hold ids within the block's content, so the comparison of libraries fails if an
  // import gives rows new ids without changing the links.
  const link = [
    { type: "wikiLink", attrs: { id: ids.plan } },
    { type: "blockRef", attrs: { id: ids.b1 } },
  ]
  // The picture stands before the heading that is its parent, and the upload must still apply
  // both.
  const ops = [
    put("object_classes", randomUUID(), { class_id: ids.class, definition: '{"name":"Recipe"}' }),
    object(ids.tag!, "work", "RootTag"),
    object(ids.plan!, "Plan", ids.class!, { tags: [ids.tag] }),
    object(ids.old!, "Old", "RootPage", {}, "2025-01-01T00:00:00.000Z"),
    block(ids.b2!, ids.plan!, {
      parent_id: ids.b1,
      kind: "image",
      props: JSON.stringify({ assetId, mime: "image/png" }),
    }),
    block(ids.b1!, ids.plan!, { kind: "h2", content: textContent("Week") }),
    block(ids.b3!, ids.old!, { content: JSON.stringify(link) }),
    put("space_settings", randomUUID(), { key: "favorites", item: ids.plan, value: "true" }),
  ]
  const { results } = await answerOf(account, "/api/sync/upload", { operationId: "a:1", ops })
  expect((results as { status: string }[]).map(({ status }) => status)).toEqual(
    ops.map(() => "applied"),
  )
}

// The package goes into an empty account, then into the same one again, and at last back to where
// it came from. All three must end with the same library.
test("an exported library is the same in an empty account, and brings nothing twice", async () => {
  const [ada, eve] = [
    await createAccount(server, "Ada", "en"),
    await createAccount(server, "Eve", "en"),
  ]
  await fill(ada)
  const content = await exported(ada)
  const library = libraryOf(ada)
  // Makes sure that the comparisons below don't hold just because little was there. The four
  // objects are Home, the tag, Plan and Old; the four blocks are the line of Home and the three
  // from fill.
  expect([library.objects.length, library.blocks.length, library.settings.length]).toEqual([
    4, 4, 2,
  ])
  await importInto(eve, content)
  expect(libraryOf(eve)).toEqual(library)
  // The comparison covers only rows, so the picture itself is asked for separately.
  expect((await ask(eve, "GET", `/api/assets/${assetId}`)).status).toBe(200)
  await importInto(eve, content)
  expect(libraryOf(eve)).toEqual(library)
  await importInto(ada, content)
  expect(libraryOf(ada)).toEqual(library)
})

/** The live notes of an account with their lines. */
const notesOf = (account: TestAccount): string[] => {
  const space = spaceOf(server.store!, { id: account.id, name: "" })
  // Gives each note as its title and the first texts of its lines, in order. A line without text,
  // such as a picture, counts as an empty string, since group_concat would skip null: Plan with
  // its heading and picture becomes "Plan: Week, ". The left join keeps notes without lines.
  return server
    .store!.db.prepare<[string], string>(
      `SELECT title || ': ' || group_concat(coalesce(text, ''), ', ') FROM (
         SELECT objects.id, title, content ->> '$[0].text' AS text
         FROM objects LEFT JOIN blocks ON object_id = objects.id AND blocks.deleted_at IS NULL
         WHERE objects.space_id = ? AND objects.deleted_at IS NULL AND purged_at IS NULL
           AND class_id <> 'RootTag' ORDER BY sort_key
       ) GROUP BY id ORDER BY title`,
    )
    .pluck()
    .all(space)
}

/**
 * Starts at 1 because fill sends "a:1" itself; the first change sends "a:2". All accounts share
 * the count, so no operation id from here occurs twice.
 */
let operations = 1

/**
 * Uploads row operations in one request and requires that the server applied every one, so a test
 * can't go on from a state that it didn't reach.
 */
const change = async (account: TestAccount, ...ops: readonly object[]): Promise<void> => {
  const body = { operationId: `a:${++operations}`, ops }
  const { results } = await answerOf(account, "/api/sync/upload", body)
  expect((results as { status: string }[]).map(({ status }) => status)).toEqual(
    ops.map(() => "applied"),
  )
}

/**
 * Finds the home note and its line. The query for the line has no order, so the result is certain
 * only while Home has a single block, as in a new account.
 */
const homeOf = (account: TestAccount) => {
  const { db } = server.store!
  const find = (sql: string, id: string) => db.prepare<[string], string>(sql).pluck().get(id)!
  const space = spaceOf(server.store!, { id: account.id, name: "" })
  const home = find("SELECT home_object_id FROM spaces WHERE id = ?", space)
  return { home, firstLine: find("SELECT id FROM blocks WHERE object_id = ?", home) }
}

const writeLine = (id: string, text: string) => ({
  op: "PATCH",
  table: "blocks",
  id,
  data: { content: textContent(text) },
})

/**
 * Finds a row by a part of its title or content. The text must occur in one row only, as the first
 * match is taken. Rows in the trash are found too, which the test that deletes "Old" for good
 * relies on.
 */
const idOf = (account: TestAccount, table: string, text: string) =>
  server
    .store!.db.prepare<[string, string], string>(
      `SELECT id FROM ${table} WHERE space_id = ? AND ${table === "blocks" ? "content" : "title"} LIKE ?`,
    )
    .pluck()
    .get(spaceOf(server.store!, { id: account.id, name: "" }), `%${text}%`)!

test("what is written in Home while a library arrives stays, and so does a new name", async () => {
  const [ann, bea] = [
    await createAccount(server, "Ann", "en"),
    await createAccount(server, "Bea", "en"),
  ]
  await fill(ann)
  await change(ann, writeLine(homeOf(ann).firstLine, "from before"))
  const content = await exported(ann)
  const { home, firstLine } = homeOf(bea)
  const assets = assetsOf(server.store!)
  // Taken before the spy replaces it, so that the mock can still give the real answer.
  const { list } = assets
  // The import asks for the files right after it has read the notes.
  vi.spyOn(assets, "list").mockImplementationOnce(async accountId => {
    // Changes the account in the middle of the import, when the notes are already read but not yet
    // written. An import that wrote what it had read would lose both changes.
    await change(bea, writeLine(firstLine, "my first words"), {
      op: "PATCH",
      table: "objects",
      id: home,
      data: { title: "Start" },
    })
    return list(accountId)
  })
  // The spy is removed even if the import fails, so it can't reach later tests.
  await importInto(bea, content).finally(() => vi.restoreAllMocks())
  expect(notesOf(bea)).toEqual(["Plan: Week, ", "Start: my first words, from before"])
})

/**
 * Adds a daily note with one tag. The ids are random, so in two accounts only the date tells that
 * the notes are of the same day. The lines get the keys a0, a1 and so on, so the lines of two such
 * notes have equal keys, and a merge has to place them anew.
 */
const addDay = async (account: TestAccount, tag: string, ...texts: readonly string[]) => {
  const space_id = spaceOf(server.store!, { id: account.id, name: "" })
  const [object_id, tagId] = [randomUUID(), randomUUID()]
  const put = (table: string, id: string, data: object) => ({
    ...{ op: "PUT", table, id },
    data: { space_id, ...data },
  })
  const properties = JSON.stringify({ date: "2026-03-04", tags: [tagId] })
  await change(
    account,
    put("objects", tagId, { title: tag, class_id: "RootTag", properties: "{}" }),
    put("objects", object_id, { title: "2026-03-04", class_id: "RootDailyNote", properties }),
    ...texts.map((text, at) => {
      const place = { object_id, part: "notes", sort_key: `a${at}`, kind: "text" }
      return put("blocks", randomUUID(), { ...place, content: textContent(text) })
    }),
  )
}

test("a day that both libraries have is one note, with the lines of both", async () => {
  const [ann, bea] = [
    await createAccount(server, "Cleo", "en"),
    await createAccount(server, "Dora", "en"),
  ]
  await addDay(ann, "there", "one", "two")
  await addDay(bea, "here", "own", "words")
  // An empty home note wouldn't be imported.
  await change(bea, writeLine(homeOf(bea).firstLine, "mine"))
  const content = await exported(ann)
  // Runs twice, once for each character. The second import must find its lines there already and
  // not append "one, two" again.
  for (const _ of "12") {
    await importInto(bea, content)
    expect(notesOf(bea)).toEqual(["2026-03-04: own, words, one, two", "Home: mine"])
  }
})

const idOfClass = (account: TestAccount) =>
  server
    .store!.db.prepare<[string], string>("SELECT id FROM object_classes WHERE space_id = ?")
    .pluck()
    .get(spaceOf(server.store!, { id: account.id, name: "" }))!

test("what was changed in a library since it was moved comes with the next move", async () => {
  const [ann, bea] = [
    await createAccount(server, "Fay", "en"),
    await createAccount(server, "Gus", "en"),
  ]
  await fill(ann)
  // Looks the note up by the title "Plan". In the change that renames it to "Aims", the arguments
  // are built before anything is sent, so the lookup still works.
  const add = (text: string, sort_key: string) => ({
    op: "PUT",
    table: "blocks",
    id: randomUUID(),
    data: {
      space_id: spaceOf(server.store!, { id: ann.id, name: "" }),
      object_id: idOf(ann, "objects", "Plan"),
      ...{ part: "notes", sort_key, kind: "text", content: textContent(text) },
    },
  })
  // These two lines tell the cases apart: "call Tom" is later changed only in the source, "sleep"
  // in both accounts.
  await change(ann, add("call Tom", "b1"), add("sleep", "b2"))
  await importInto(bea, await exported(ann))
  await change(bea, writeLine(idOf(bea, "blocks", "sleep"), "sleep long"))
  await change(
    ann,
    writeLine(idOf(ann, "blocks", "call Tom"), "call Ida"),
    writeLine(idOf(ann, "blocks", "sleep"), "sleep well"),
    { op: "PATCH", table: "objects", id: idOf(ann, "objects", "Plan"), data: { title: "Aims" } },
    add("dig", "b3"),
    {
      ...{ op: "PATCH", table: "object_classes", id: idOfClass(ann) },
      data: { definition: '{"name":"Dish","properties":[{"id":"cook"}]}' },
    },
  )
  await importInto(bea, await exported(ann))
  // The class is merged by its parts: the name stays "Recipe", as it was here, and the new
  // property is added.
  expect(libraryOf(bea).classes).toEqual(['{"name":"Recipe","properties":[{"id":"cook"}]}'])
  // What was changed only in the source is taken over: the title, "call Ida" and the new line
  // "dig". The line changed on both sides keeps the text from here, "sleep long". The gap after
  // "Week" is the picture.
  expect(notesOf(bea)).toEqual(["Aims: Week, , call Ida, sleep long, dig", "Home: "])
})

test("a day that was thrown away comes back with an import, with what was written here", async () => {
  const [ann, bea] = [
    await createAccount(server, "Hal", "en"),
    await createAccount(server, "Ivy", "en"),
  ]
  await addDay(ann, "there", "one", "two")
  const content = await exported(ann)
  await importInto(bea, content)
  const day = idOf(bea, "objects", "2026-03-04")
  // Changes a line and then puts the whole day into the trash, so the import has to bring the note
  // back without replacing the changed line by "one" or adding it beside.
  await change(bea, writeLine(idOf(bea, "blocks", "one"), "one and only"), {
    ...{ op: "PATCH", table: "objects", id: day },
    data: { deleted_at: new Date().toISOString() },
  })
  await importInto(bea, content)
  expect(notesOf(bea)).toEqual(["2026-03-04: one and only, two", "Home: "])
})

test("a note that an import put into the trash can be deleted for good", async () => {
  const [ann, bea] = [
    await createAccount(server, "Meg", "en"),
    await createAccount(server, "Ned", "en"),
  ]
  await fill(ann)
  const content = await exported(ann)
  await importInto(bea, content)
  // The second import meets the trashed note that the first one made, and must leave it in a state
  // in which it can be deleted.
  await importInto(bea, content)
  const id = idOf(bea, "objects", "Old")
  const deletion = () => ({
    ...{ op: "DELETE", table: "objects", id },
    data: { base_version: server.store!.readRow("objects", id)?.version },
  })
  await change(bea, deletion())
  // The row itself stays after the deletion and is marked by purged_at.
  expect(server.store!.readRow("objects", id)?.purged_at).toBeTruthy()
})

test("an older package takes nothing back that a newer one brought", async () => {
  const [ann, bea] = [
    await createAccount(server, "Jim", "en"),
    await createAccount(server, "Kay", "en"),
  ]
  await fill(ann)
  await importInto(bea, await exported(ann))
  // Exported before the changes below, so this package still says "Plan" and "Week".
  const older = await exported(ann)
  await change(ann, writeLine(idOf(ann, "blocks", "Week"), "Month"), {
    op: "PATCH",
    table: "objects",
    id: idOf(ann, "objects", "Plan"),
    data: { title: "Aims" },
  })
  // The newer package goes first. The older one then differs from what stands here, but that
  // difference must not be taken for a change back.
  for (const content of [await exported(ann), older]) {
    await importInto(bea, content)
    expect(notesOf(bea)).toEqual(["Aims: Month, ", "Home: "])
  }
})

test("what a device had yet to send comes with its saved notes into the account that has them", async () => {
  const account = await createAccount(server, "Ole", "en")
  const phone = await openClient(server, account)
  await startPage(phone)
  const note = await createNote(phone, "Trip", line("train"), line("hotel"), line("boat"))
  // The note has to reach the server before the phone goes offline, so that only the later edits
  // are unsent.
  await settle(phone)
  await phone.data.openNote(note)
  phone.goOffline()
  const [train, hotel] = topBlocks(phone, note)
  // Each text is saved by itself, so the line has two unsent saves, and the import has to arrive
  // at the last one, "train at nine".
  for (const text of ["train at", "train at nine"]) {
    write(phone, note, train!, text)
    await phone.data.flushSaves()
  }
  write(phone, note, hotel!, "hotel Astoria")
  await phone.data.flushSaves()
  const { file } = await phone.data.packDeviceLibrary()
  await phone.close()
  // Now the hotel line has changed on both sides since the phone last synced. The account's text
  // wins, and the phone's "hotel Astoria" is kept as a conflict.
  await change(account, writeLine(hotel!, "hotel Bristol"))

  const content = Buffer.from(await file.arrayBuffer())
  const conflicts = server
    .store!.db.prepare<[string], string>("SELECT changes FROM conflicts WHERE object_id = ?")
    .pluck()
  for (const _time of ["first", "again"]) {
    await importInto(account, content)
    expect(notesOf(account)).toContain("Trip: train at nine, hotel Bristol, boat")
    expect(conflicts.all(note)).toEqual([expect.stringContaining("hotel Astoria")])
  }
  // The package has nothing new about this line, so a third import must not put "train at nine"
  // over the later text, nor record a second conflict.
  await change(account, writeLine(train!, "train at ten"))
  await importInto(account, content)
  expect(notesOf(account)).toContain("Trip: train at ten, hotel Bristol, boat")
  expect(conflicts.all(note)).toHaveLength(1)
})

test("a change in a package that doesn't know what stands here replaces nothing", async () => {
  const account = await createAccount(server, "Pat", "en")
  const { home, firstLine } = homeOf(account)
  const name = { op: "PATCH", table: "objects", id: home, data: { title: "Start" } }
  await change(account, writeLine(firstLine, "mine"), name)
  const files = Object.fromEntries(await unzip(await exported(account)))
  const deep = "[".repeat(100_000) + "]".repeat(100_000)
  // Three changes to a line that says "mine": one without an earlier text, one with a wrong one,
  // and one with the right one but content nested 100,000 deep. The base version is far above any
  // real one, so it can't be what turns them down.
  const changes = [
    { content: textContent("theirs") },
    { content: textContent("theirs"), __before: { content: textContent("a guess") } },
    { content: deep, __before: { content: textContent("mine") } },
  ].map(data => ({ type: "blocks", id: firstLine, data: { ...data, base_version: 1e15 } }))
  const title = { title: "Theirs", __before: { title: "a guess" }, base_version: 1e15 }
  const unsent = [...changes, { type: "objects", id: home, data: title }]
  const lines = unsent.map(each => JSON.stringify(each)).join("\n")
  await importInto(account, await zipOf({ ...files, "data/unsent.jsonl": lines }))
  expect(notesOf(account)).toEqual(["Start: mine"])
})

test("of a library only what is too long stays out, and the report names it", async () => {
  const account = await createAccount(server, "Sue", "en")
  const files = Object.fromEntries(await unzip(await exported(account)))
  // The line of Home serves as the pattern for the others, so they have all the columns that an
  // export writes.
  const [first = ""] = String(files["data/blocks.jsonl"]).split("\n")
  const lineOf = (text: string, values: object = {}) =>
    JSON.stringify({
      ...JSON.parse(first),
      id: randomUUID(),
      content: [{ type: "text", text }],
      ...values,
    })
  // Chosen beforehand because the line "below" names the overlong line as its parent.
  const long = randomUUID()
  const object = (id: string, title: string, class_id: string) =>
    JSON.stringify({ id, title, class_id, properties: {} })
  const note = { object_id: randomUUID() }
  const objects = [
    files["data/objects.jsonl"],
    object(note.object_id, "Novel", "RootPage"),
    object(randomUUID(), `t${"a".repeat(60_000)}g`, "RootTag"),
  ]
  // The second line has 4.5 million characters of three bytes each, about 13.5 MB in UTF-8. The
  // lines around it are short and must arrive.
  const blocks = [
    first,
    lineOf(`endless ${"字".repeat(4_500_000)}`, { ...note, id: long, sort_key: "a1" }),
    lineOf("below", { ...note, parent_id: long, sort_key: "a2" }),
    lineOf("end", { ...note, sort_key: "a3" }),
  ]
  const tables = {
    "data/objects.jsonl": objects.join("\n"),
    "data/blocks.jsonl": blocks.join("\n"),
  }
  await importInto(account, await zipOf({ ...files, ...tables }))
  // "below" is kept although its parent stayed out.
  expect(notesOf(account)).toEqual(["Home: ", "Novel: below, end"])
  const { db } = server.store!
  const report = db.prepare<[string], string>("SELECT report FROM import_jobs WHERE user_id = ?")
  const { problems } = JSON.parse(report.pluck().get(account.id)!)
  // The tag's title of 60,002 characters is shortened in the middle, so that both ends can be
  // recognized. A line is named by its note and the start of its text.
  expect(problems.map(({ detail }: { detail: { name: string } }) => detail.name)).toEqual([
    expect.stringMatching(/^ta{50,100}…a{50,100}g$/),
    expect.stringMatching(/^Novel: endless 字+$/),
  ])
})
