/*
 * Runs openWorkspace on test devices and checks which note is in view, what the save state says
 * and what is stored at each stage of opening. In the usual path a first device makes an account's
 * notes and waits until no change is pending, then a second device opens the same account with
 * functions of its `dataStore` replaced, so that a read is held back or fails. `account` outlives
 * a test: the second test uses the account that the first one created, so their order matters.
 */
import { afterAll, afterEach, beforeAll, expect, test } from "vitest"
import { todayString } from "#model/dates/timeZone.ts"
import { classIds } from "#model/objects/builtinClasses.ts"
import { pause } from "#shared/lib/pause.ts"
import { createNote, line, linesOf, stateOf, topBlocks, write } from "../../../harness/openNotes.ts"
import {
  createAccount,
  openClient,
  type TestAccount,
  type TestClient,
} from "../../../harness/testClient.ts"
import { startTestServer, type TestServer } from "../../../harness/testServer.ts"
import { waitUntil } from "../../../harness/waitUntil.ts"

let server: TestServer
let account: TestAccount
const clients: TestClient[] = []

beforeAll(async () => {
  server = await startTestServer()
})
// `splice(0)` empties the list while handing over its clients, so no later test closes them a
// second time. Vitest waits for the returned promise.
afterEach(() => Promise.all(clients.splice(0).map(client => client.close())))
afterAll(() => server.close())

/**
 * Takes whatever `account` holds at the time of the call. A test that wants an account of its own
 * must assign it first.
 */
const openDevice = async () => {
  const client = await openClient(server, account)
  clients.push(client)
  return client
}

test("the workspace opens with the wanted note, and keeps what is written from the first moment", async () => {
  account = await createAccount(server, "Ada", "en-GB")
  const first = await openDevice()
  const calls: string[] = []
  const hook = (name: string) => async () => calls.push(name)
  const options = {
    afterTemplates: hook("templates"),
    featureSettings: {
      beforeLayouts: [hook("views")],
      afterLayouts: [hook("health")],
    },
  }
  // No object has this id and the options have no `noteInView`, so showFirstNote falls back to the
  // home note.
  expect(await first.data.openWorkspace("unknown", options)).toEqual({ ok: true })
  // "views" precedes "health" because runLayoutHooks awaits one list after the other. The
  // templates are loaded beside it in the same Promise.all, so their first place rests on their
  // query being done before the hooks' turn comes.
  expect(calls).toEqual(["templates", "views", "health"])
  expect(stateOf(first)).toMatchObject({ objectId: first.data.homeObjectId(), saveState: "saved" })
  const { skeletons } = first.data.officialTemplatesStore.getState()
  // The keys are cut out of the row ids: "skeleton:agency" and "skeleton:agency:" with a user's id
  // behind it both give "agency".
  expect([...skeletons.keys()].sort()).toEqual(["agency", "reference"])
  // The template is in the language in which the account was created.
  expect(JSON.stringify(skeletons.get("agency"))).toContain("Concepts: what it is about")
  const note = await createNote(first, "Plan", line("one"))
  const other = await createNote(first, "Other", line("two"))
  // The second device gets these notes from the server, so the first one must have sent them
  // before it opens.
  await waitUntil(async () => (await first.data.pendingChangeCount()) === 0, "the upload")

  const { data, ...second } = await openDevice()
  const client = { data, ...second }
  await data.waitForBody(other)
  // The first note takes long to load, and meanwhile the user opens another one.
  const { waitBody } = data.dataStore
  data.dataStore.waitBody = async args => {
    if (args.objectId === note) await pause(600)
    return waitBody(args)
  }
  const opening = data.openWorkspace(note)
  // The note's id is in the store before its text has arrived. That is the gap in which the user
  // goes elsewhere.
  await waitUntil(() => stateOf(client).objectId === note, "the first note")
  await data.openNote(other)
  // openWorkspace calls watchTreeChanges before it loads any objects, so this text is saved
  // although the opening hasn't ended.
  write(client, other, topBlocks(client, other)[0]!, "written early")
  await opening
  // When the slow text arrives, `isWanted` in showFirstNote finds the other note's id in the
  // store, which is neither null nor the first note's, and the view stays where it is.
  expect(stateOf(client).objectId).toBe(other)
  await data.flushSaves()
  const { rows } = await data.dataStore.readBlocks({ objectId: other })
  expect(rows[0]!.content).toContain("written early")
  expect(stateOf(client).saveState).toBe("saved")
})

test("an address that names no note begins with the one in view, not with the home note", async () => {
  const first = await openDevice()
  await first.data.openWorkspace("")
  const today = await createNote(first, "Today", line("one"))
  await waitUntil(async () => (await first.data.pendingChangeCount()) === 0, "the upload")
  const { data, ...second } = await openDevice()
  // The empty id matches no object, so `noteInView` decides and homeObjectId isn't asked for.
  expect(await data.openWorkspace("", { noteInView: () => today })).toEqual({ ok: true })
  expect(stateOf({ data, ...second }).objectId).toBe(today)
  // A tree would show that the home note had been loaded on the way.
  expect(stateOf({ data, ...second }).trees.has(data.homeObjectId())).toBe(false)
})

test("today's page is written in while all other notes are still being read", async () => {
  account = await createAccount(server, "Cleo")
  const first = await openDevice()
  await first.data.openWorkspace("")
  const day = todayString()
  const today = await first.data.ensureDailyNote(day)
  const anna = await createNote(first, "Anna", line("one"))
  const { id: travel } = await first.data.ensureTag("travel")
  await waitUntil(async () => (await first.data.pendingChangeCount()) === 0, "the upload")

  const { data, ...second } = await openDevice()
  const client = { data, ...second }
  const { listObjects } = data.dataStore
  let readAll = () => {}
  const mayRead = new Promise<void>(resolve => {
    readAll = resolve
  })
  // Keeps loadObjects waiting until the test calls `readAll`. Everything up to there happens while
  // the day's objects are the ones known.
  data.dataStore.listObjects = async () => {
    await mayRead
    return listObjects()
  }
  // Finds nothing until showWhileLoading has put the day's objects into the store, which is why
  // openWorkspace takes a function and not an id.
  const noteInView = () => data.findDailyNote(day) ?? null
  const opening = data.openWorkspace("", { day, noteInView })
  await waitUntil(() => stateOf(client).trees.has(today), "today's page")
  write(client, today, topBlocks(client, today)[0]!, "written early")
  await data.flushSaves()
  // The save state doesn't say yet that all notes have been read.
  expect(stateOf(client).saveState).toBe("loading")
  // Both were made moments ago, so readDay may have brought them in with the day's objects. Taking
  // them out puts them in the position of older notes that haven't been read yet.
  data.outlineStore.setState(({ objects }) => ({ objects: objects.delete(anna).delete(travel) }))
  // This call answers at once and can't wait for the list. It throws, as a new id would make a
  // second "Anna".
  expect(() => data.resolveOrCreateId("Anna")).toThrow("errors.notesBeingRead")
  // These can wait. They are asked before the list is released and must still give the existing
  // ids, not new objects.
  const asked = [data.findOrCreateTitled("Anna"), data.ensureTag("travel")]
  // A page that is being closed can't wait until the notes have been read.
  const left = data.idAtPageEnd("Begun", classIds.concept)
  readAll()
  await opening
  expect((await Promise.all(asked)).map(({ id }) => id)).toEqual([anna, travel])
  // loadObjects puts the objects already in the store behind the rows it has read, so a note begun
  // meanwhile survives the listing.
  expect(data.findNote("Begun")?.id).toBe(left)
  expect(stateOf(client).saveState).toBe("saved")
  expect(linesOf(client, today)).toEqual(["written early"])
})

test("today's note holds up no others while its text has yet to come", async () => {
  account = await createAccount(server, "Eve")
  const first = await openDevice()
  await first.data.openWorkspace("")
  const day = todayString()
  const today = await first.data.ensureDailyNote(day)
  await waitUntil(async () => (await first.data.pendingChangeCount()) === 0, "the upload")

  const { data, ...second } = await openDevice()
  const { waitBody, listObjects } = data.dataStore
  let areOthersRead = false
  data.dataStore.listObjects = () => {
    areOthersRead = true
    return listObjects()
  }
  data.dataStore.waitBody = async args => {
    // The day's text waits for the list, and the list comes after the day's page. The opening gets
    // on because showDayWhileLoading stops waiting after 500 ms; without that limit each would
    // wait for the other.
    if (args.objectId === today) await waitUntil(() => areOthersRead, "all other notes")
    return waitBody(args)
  }
  const noteInView = () => data.findDailyNote(day) ?? null
  await data.openWorkspace("", { day, noteInView })
  expect(stateOf({ data, ...second }).saveState).toBe("saved")
})

test("when the data can't be read there is one note, of which nothing is written", async () => {
  account = await createAccount(server, "Bob")
  const client = await openDevice()
  const { data } = client
  const storedBlocks = () => data.syncDatabase.getAll("SELECT id, content FROM blocks ORDER BY id")
  const before = await storedBlocks()
  // The database itself opens, so the error falls into the second `try` of openWorkspace. That one
  // goes on in memory and still answers `ok: true`, with the message kept as `saveError`.
  data.dataStore.listObjects = () => Promise.reject(new Error("malformed"))
  expect(await data.openWorkspace("")).toEqual({ ok: true })
  const { objects, saveState, saveError, objectId } = stateOf(client)
  expect([...objects.values()].map(({ title }) => title)).toEqual(["morvi-os"])
  expect([saveState, saveError]).toEqual(["memory", "malformed"])
  expect(objectId).toBe(data.homeObjectId())

  data.startRemoteRefresh()
  write(client, objectId!, topBlocks(client, objectId!)[0]!, "only here")
  // Gives a refresh or a delayed save the time to replace the text or to store it. Neither may
  // happen.
  await pause(700)
  expect(linesOf(client, objectId!)[0]).toBe("only here")
  const storedTitles = async () =>
    (await data.dataStore.queryRows({ sql: "SELECT id, title FROM objects ORDER BY id" })).rows
  const titles = await storedTitles()
  // Changed fields and new objects take other ways to the database than typed text, so each of
  // them is tried.
  await data.updateObjectFields(objectId!, { title: "only here" })
  await data.persistNewObject(data.newObjectRecord("Only here too", classIds.concept))
  expect(stateOf(client).saveState).toBe("memory")
  expect([await storedBlocks(), await storedTitles()]).toEqual([before, titles])
})

test("what the failing database no longer took waits for the next page", async () => {
  account = await createAccount(server, "Dan")
  const client = await openDevice()
  const { data } = client
  const home = data.homeObjectId()
  const wanted = await createNote(client, "Plan", line("one"))
  const storedHome = async () => (await data.dataStore.readBlocks({ objectId: home })).rows
  let fail = () => {}
  const { waitBody } = data.dataStore
  // Loading the wanted note hangs until the test calls `fail`, which is set when its text is asked
  // for.
  data.dataStore.waitBody = args =>
    args.objectId === wanted
      ? new Promise((_, reject) => {
          fail = () => reject(new Error("disk I/O error"))
        })
      : waitBody(args)
  // The note was made on this page. Without its entry here it is loaded like one from elsewhere,
  // through the function replaced above.
  data.createdHere.delete(wanted)
  const opening = data.openWorkspace(wanted)
  await waitUntil(() => stateOf(client).objectId === wanted, "the wanted note's place")
  await data.openNote(home)
  write(client, home, topBlocks(client, home)[0]!, "written before")
  await data.flushSaves()
  const before = await storedHome()
  // From here on writes are refused while reads still work, so `storedHome` can tell what really
  // got into the database.
  data.dataStore.apply = () => Promise.reject(new Error("disk I/O error"))
  write(client, home, topBlocks(client, home)[0]!, "written too late")
  // The rejection reaches openWorkspace through openNote, and the page goes on in memory with
  // "written too late" still unsaved.
  fail()
  await opening
  expect(stateOf(client).saveState).toBe("memory")

  const guard = { notice: "", busy: "merge.busy", writing: "merge.saveFirst" } as const
  await expect(data.runGuardedMerge(guard, async () => {})).rejects.toThrow("merge.saveFirst")
  write(client, home, topBlocks(client, home)[0]!, "only here")
  await data.flushSaves()
  expect(await storedHome()).toEqual(before)

  client.closeTab()
  const next = await client.reopen()
  clients.push(next)
  await next.data.openWorkspace("")
  // This text was typed before the page went over to memory. It never reached the database of that
  // page, yet the next one has to bring it in.
  await waitUntil(() => linesOf(next, home).includes("written too late"), "the text")
})

test("official templates that can't be read are left out", async () => {
  account = await createAccount(server, "Cleo")
  const { data } = await openDevice()
  await data.syncDatabase.execute("DELETE FROM official_templates")
  // Each row holds id, scopes, blocks and sort. "b" with 1 must come before "a" with 2, against
  // the order of insertion. "[" isn't JSON and "{}" is no array, so the loader skips both rows;
  // with sort 0 they would otherwise stand in front.
  const rows = [
    ["a", '["day"]', "[]", 2],
    ["b", "[]", '[{"content":[]}]', 1],
    ["broken", "[", "[]", 0],
    ["no blocks", "[]", "{}", 0],
  ]
  for (const row of rows) {
    // The id is passed twice, as it also serves as the name.
    await data.syncDatabase.execute(
      `INSERT INTO official_templates (id, kind, name, scopes, blocks, sort)
      VALUES (?, 'template', ?, ?, ?, ?)`,
      [row[0], ...row],
    )
  }
  await data.loadOfficialTemplates()
  expect(data.officialTemplatesStore.getState().templates).toEqual([
    { name: "b", scopes: [], blocks: [{ content: [] }] },
    { name: "a", scopes: ["day"], blocks: [] },
  ])
})
