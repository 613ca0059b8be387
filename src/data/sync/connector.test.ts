/*
 * Uploads local changes through the connector to a fake server and checks what was sent, what
 * stays queued and what the user is told. Apart from the test about tokens, the tests write to
 * `blocks`, which fills the queue `ps_crud`, then call `uploadData` and read the recorded
 * requests. They share one database in a temporary folder, and also the state of the modules for
 * backoff, results and notices, so both are reset before each test.
 */
import { mkdtempSync, rmSync } from "node:fs"
import { tmpdir } from "node:os"
import { join } from "node:path"
import { Schema } from "@powersync/common"
import { afterAll, beforeAll, beforeEach, expect, test, vi } from "vitest"
import { rawTableStatements } from "#exchange/syncedTables.ts"
import { setToaster, type Toast } from "#shared/lib/toasts.ts"
import { openLocalDatabase } from "../../../harness/nodeDatabase.ts"
import { metaStatements, schemaStatements } from "../schema/schemaStatements.ts"
import {
  markAtomicTransaction,
  markQuietTransaction,
  uploadQueueMaxId,
} from "../schema/transactionMarks.ts"
import { SyncConnector } from "./connector.ts"
import { noticeStore, removeNotices } from "./notices.ts"
import { setDatabaseFactory } from "./syncDatabase.ts"
import { recordUploadSuccess, uploadHeld } from "./uploadBackoff.ts"
import { flushUploadResults } from "./uploadNotices.ts"

const folder = mkdtempSync(join(tmpdir(), "morvi-connector-"))
const schema = new Schema([])
schema.withRawTables(rawTableStatements)
const { database } = openLocalDatabase({ schema, folder, name: "connector.sqlite" })
/**
 * Nothing empties this list between tests, so an exact comparison with it relies on earlier tests
 * having shown no toast.
 */
const toasts: Toast[] = []
setDatabaseFactory(() => database)
setToaster({ show: toast => toasts.push(toast), dismiss: () => {} })

/**
 * It answers synchronously, so tests can read its `mock.results` as plain responses.
 */
const server = vi.fn<(address: string, init: RequestInit) => Response>()
const bodies = () => server.mock.calls.map(([, { body }]) => JSON.parse(String(body)))
const answer = (results: object[]) => Response.json({ results })
/** Takes all transactions of a request. */
const takeAll = (_: string, { body }: RequestInit) =>
  Response.json({ results: [], more: JSON.parse(String(body)).more?.map(() => ({ results: [] })) })

beforeAll(async () => {
  for (const statement of [...metaStatements, ...schemaStatements]) {
    await database.execute(statement)
  }
})
beforeEach(async () => {
  // Deleting blocks queues changes too, so the queue has to be emptied after them.
  await database.execute("DELETE FROM blocks")
  await database.execute("DELETE FROM ps_crud")
  // A failed upload holds back the next ones, and that would outlast the test that caused it.
  recordUploadSuccess()
  // Flushing can add notices, so they are removed after it.
  flushUploadResults()
  removeNotices(() => true)
  server.mockReset().mockImplementation(takeAll)
  // As this function is async, an error that `server` throws becomes a rejected promise, like that
  // of a real `fetch`.
  vi.stubGlobal("fetch", async (address: string, init: RequestInit) => server(address, init))
})
afterAll(async () => {
  await database.close()
  rmSync(folder, { recursive: true })
})

const queued = async () => (await database.getAll("SELECT * FROM ps_crud")).length
const insertBlock = (id: string) =>
  database.execute("INSERT INTO blocks (id, object_id, content) VALUES (?, 'note', '[]')", [id])

test("waiting transactions travel together, each with its own marks", async () => {
  const marks = [markAtomicTransaction, markQuietTransaction]
  for (const [index, mark] of marks.entries()) {
    await database.writeTransaction(async tx => {
      // The mark is given the highest queue id from before the writes, so this must be read first,
      // in the same transaction.
      const before = await uploadQueueMaxId(tx)
      await tx.execute("INSERT INTO blocks (id) VALUES (?), (?)", [`${index}a`, `${index}b`])
      await mark(tx, before)
    })
  }
  await insertBlock("c")
  await new SyncConnector().uploadData(database)

  // The first transaction has its changes in `ops`. Those of the later ones lie in one flat list,
  // `moreOps`, and each entry of `more` tells by its `count` how many are its own: 2 for 1a and
  // 1b, then 1 for c.
  const [{ more, moreOps, ...first }, ...later] = bodies()
  expect(later).toEqual([])
  expect(first).toMatchObject({ atomic: true, ops: [{ id: "0a" }, { id: "0b" }] })
  expect(more).toMatchObject([{ quiet: true, count: 2 }, { count: 1 }])
  // The exact keys show that the transaction without a mark carries neither `atomic` nor `quiet`.
  expect(Object.keys(more[1])).toEqual(["operationId", "yieldsLines", "after", "count"])
  expect(moreOps.map(({ id }: { id: string }) => id)).toEqual(["1a", "1b", "c"])
  expect(moreOps[0]).toMatchObject({ op: "PUT", table: "blocks" })
  const clientId = await database.getClientId()
  const ids = [first, ...more].map(({ operationId }) => operationId.split(":"))
  expect(ids.map(([client]) => client)).toEqual([clientId, clientId, clientId])
  // An operation id is the client id and a number, joined by a colon. `after` names the number of
  // the transaction before, so the chain runs from the first to the second to the third.
  expect(more.map(({ after }: { after: number }) => String(after))).toEqual([ids[0][1], ids[1][1]])
  expect(await queued()).toBe(0)
  // The marks go together with the transactions that they belong to.
  expect(await database.getAll("SELECT * FROM local_atomic_tx")).toEqual([])
  expect(await database.getAll("SELECT * FROM local_quiet_tx")).toEqual([])
})

/**
 * No text gives `[]`, the same content that `insertBlock` writes.
 */
const content = (text: string) => JSON.stringify(text ? [{ type: "text", text }] : [])
/**
 * Each text is a transaction of its own, so it's up to the upload to join them.
 */
const writeInTurn = async (id: string, ...texts: string[]) => {
  for (const text of texts) {
    await database.execute("UPDATE blocks SET content = ? WHERE id = ?", [content(text), id])
  }
}
const textOf = (json: string): string => JSON.parse(json)[0]?.text ?? ""
/** For each request, the new lines and the changes of texts. */
const sentTexts = () =>
  bodies().map(({ ops, moreOps = [] }) =>
    [...ops, ...moreOps].map(({ id, data }) =>
      data.__before ? `${id}: ${textOf(data.__before.content)} > ${textOf(data.content)}` : id,
    ),
  )

test("texts that go on in one line become the last one, but for a longer draft that was deleted", async () => {
  for (const id of ["a", "b"]) await insertBlock(id)
  await writeInTurn("a", "I", "I go", "I go hone", "I go home")
  // Here the longest text, "A draft for nobody", is sent before "Done", as it would otherwise be
  // lost. The shorter stages of deleting it are left out.
  await writeInTurn("b", "A draft", "A draft for nobody", "A draft for nob", "A dr", "Done")
  // These come after the edits of b and are sent as a change of their own, though the text is the
  // same before and after it.
  await writeInTurn("a", "I go home now", "I go home")
  await new SyncConnector().uploadData(database)
  const joined = ["b:  > A draft for nobody", "b: A draft for nobody > Done"]
  expect(sentTexts()).toEqual([
    ["a", "b", "a:  > I go home", ...joined, "a: I go home > I go home"],
  ])
})

test("what was sent without an answer is sent again as it was", async () => {
  await insertBlock("a")
  await writeInTurn("a", "one", "one two")
  server.mockImplementationOnce(() => {
    throw new Error("the network is gone")
  })
  const connector = new SyncConnector()
  await expect(connector.uploadData(database)).rejects.toThrow("gone")
  // Lifts the hold that the failure has put on uploads; otherwise the second call would be turned
  // away without a request.
  recordUploadSuccess()
  await writeInTurn("a", "one two three", "one two three four")
  await connector.uploadData(database)
  const [first, ...again] = sentTexts()
  expect(first).toEqual(["a", "a:  > one two"])
  // The server may have taken the first request although no answer came. So "one two" is repeated
  // unchanged, and only the newer texts are joined, starting from it. Into how many requests this
  // is split doesn't matter here.
  expect(again.flat()).toEqual([...first!, "a: one two > one two three four"])
})

test("an atomic transaction that was refused tells one thing", async () => {
  await database.writeTransaction(async tx => {
    const before = await uploadQueueMaxId(tx)
    await tx.execute("INSERT INTO blocks (id) VALUES ('a')")
    await markAtomicTransaction(tx, before)
  })
  const refused = { id: "a", table: "blocks", status: "rejected", reason: "edited_elsewhere" }
  // Two results for one transaction, a rejection and a conflict, must end in one toast and no
  // notice.
  server.mockReturnValue(answer([refused, { ...refused, status: "conflict" }]))
  await new SyncConnector().uploadData(database)
  flushUploadResults()
  expect(toasts.map(({ kind }) => kind)).toEqual(["error"])
  expect(noticeStore.getState().items).toEqual([])
})

test("what the server refuses for good is noted down there, and holds up nothing", async () => {
  server.mockImplementation((_, { body }) => {
    const { ops } = JSON.parse(String(body))
    // The server refuses a request as long as it has "bad" without a `refused` reason. Once the
    // connector sends that change with the reason, it is accepted.
    const isBad = ops.some(({ id, refused }: { id: string; refused?: string }) =>
      refused ? false : id === "bad",
    )
    return isBad ? Response.json({ error: "a fault of ours" }, { status: 400 }) : answer([])
  })
  await database.execute("INSERT INTO blocks (id) VALUES ('a'), ('b'), ('bad'), ('c')")
  await insertBlock("later")
  await new SyncConnector().uploadData(database)
  // Calls and results of the mock have the same order, so the index of an accepted answer finds
  // its request. The list then shows that each change was accepted once and in the order of the
  // queue.
  const taken = server.mock.results.flatMap(({ value }, index) =>
    value.ok ? bodies()[index].ops : [],
  )
  expect(taken.map(({ id, refused }) => [id, refused])).toEqual([
    ["a", undefined],
    ["b", undefined],
    ["bad", "server_error"],
    ["c", undefined],
    ["later", undefined],
  ])
  expect(await queued()).toBe(0)
})

test("of an atomic transaction that is refused for good the words are noted down", async () => {
  server.mockImplementation((_, { body }) => {
    const { ops } = JSON.parse(String(body))
    // This 413 has the server's own JSON error, and it holds until the changes come with a
    // `refused` reason.
    return ops.some(({ refused }: { refused?: string }) => !refused)
      ? Response.json({ error: "too_large" }, { status: 413 })
      : answer([{ id: null, table: null, status: "rejected", reason: "too_large" }])
  })
  await database.writeTransaction(async tx => {
    const before = await uploadQueueMaxId(tx)
    await tx.execute("INSERT INTO blocks (id, content) VALUES ('a', 'words'), ('b', 'more')")
    // Moves both blocks without touching their words. The last request is still expected to have
    // just two changes, with the words.
    await tx.execute("UPDATE blocks SET object_id = 'other'")
    await markAtomicTransaction(tx, before)
  })
  await new SyncConnector().uploadData(database)
  const { ops, atomic } = bodies().at(-1)
  expect([atomic, ops.map(({ data }: { data: { content: string } }) => data.content)]).toEqual([
    true,
    ["words", "more"],
  ])
  flushUploadResults()
  expect(noticeStore.getState().items[0]?.code).toBe("notices.refused")
  expect(await queued()).toBe(0)
})

test("behind a proxy that takes little in one go, everything gets through in pieces", async () => {
  // An HTML body shows that this 413 isn't from the server itself. As only single changes pass,
  // the three blocks of one transaction have to be sent one by one.
  server.mockImplementation((_, { body }) =>
    JSON.parse(String(body)).ops.length > 1 ? new Response("<html>", { status: 413 }) : answer([]),
  )
  await database.execute("INSERT INTO blocks (id) VALUES ('a'), ('b'), ('c')")
  await new SyncConnector().uploadData(database)
  expect(await queued()).toBe(0)
})

test.each(["applied", "redirected"])(
  "a deletion beside words that were %s is remembered with its version",
  async status => {
    await database.execute("INSERT INTO blocks (id, version) VALUES ('goes', 3), ('stays', 0)")
    // Drops the queued insertions, so that only the deletion and the new words are uploaded.
    await database.execute("DELETE FROM ps_crud")
    server.mockImplementation((_, { body }) => {
      const { ops } = JSON.parse(String(body))
      // Forces the two changes into separate requests, so each gets a status of its own.
      if (ops.length > 1) return new Response("<html>", { status: 413 })
      const [{ op, table, id }] = ops
      const outcome = op === "DELETE" ? { status: "applied" } : { status }
      return Response.json({ results: [{ table, id, ...outcome }], version: 7, lastOp: 1 })
    })
    await database.writeTransaction(async tx => {
      await tx.execute("DELETE FROM blocks WHERE id = 'goes'")
      await tx.execute("UPDATE blocks SET content = 'words' WHERE id = 'stays'")
    })
    await new SyncConnector().uploadData(database)
    const kept = await database.getAll("SELECT row_id, version FROM local_deletions")
    // The version is the 7 from the answer, not the 3 that the row had, and the block that stays
    // leaves no entry.
    expect(kept).toEqual([{ row_id: "goes", version: 7 }])
  },
)

test("a clash leads to the note of its block, if that is still there", async () => {
  await insertBlock("here")
  const conflict = (id: string) => ({ id, table: "blocks", status: "conflict" })
  server.mockReturnValue(answer([conflict("here")]))
  await new SyncConnector().uploadData(database)
  flushUploadResults()
  // Without another change the queue would be empty, and the second conflict would have no request
  // to answer.
  await insertBlock("other")
  server.mockReturnValue(answer([conflict("gone")]))
  await new SyncConnector().uploadData(database)
  flushUploadResults()
  // The newest notice comes first: "gone" has no row to find a note by, while "here" still leads
  // to its object.
  expect(noticeStore.getState().items.map(({ objectId }) => objectId)).toEqual([undefined, "note"])
})

test.each([
  ["the page of a network that wants a sign-in", () => new Response("<html>", { status: 200 })],
  ["a failed server", () => new Response("", { status: 500 })],
  ["a busy server", () => new Response("", { status: 429 })],
])("the queue survives %s", async (_, reply) => {
  await insertBlock("a")
  server.mockImplementation(reply)
  const connector = new SyncConnector()
  // Even status 200 counts as a failure if the body isn't the expected JSON.
  await expect(connector.uploadData(database)).rejects.toThrow(/^upload \d+$/)
  expect(await queued()).toBe(1)
  expect(uploadHeld()).toBe(true)
  await expect(connector.uploadData(database)).rejects.toThrow("upload backing off")
  // The second call was turned away by the backoff before it reached the network.
  expect(server).toHaveBeenCalledOnce()
})

test("the last words of a page that is no longer seen are sent even if it ends", async () => {
  await insertBlock("a")
  await new SyncConnector().uploadData(database)
  vi.stubGlobal("document", { visibilityState: "hidden" })
  await insertBlock("b")
  await new SyncConnector().uploadData(database)
  // `beforeEach` doesn't take back stubbed globals, so without this the later tests would run as a
  // hidden page.
  vi.stubGlobal("document", undefined)
  expect(server.mock.calls.map(([, { keepalive }]) => keepalive)).toEqual([false, true])
})

test("a token that was asked for ahead is taken once, and not when it is old", async () => {
  // Only `setTimeout` is faked, so the age of a token has to be measured by a timer for the jump
  // below to count.
  vi.useFakeTimers({ toFake: ["setTimeout"] })
  let given = 0
  server.mockImplementation(() => Response.json({ endpoint: "here", token: String(++given) }))
  const connector = new SyncConnector()
  const token = async () => (await connector.fetchCredentials()).token
  connector.requestAhead()
  // The first call takes the token that was asked for ahead, and the second has to ask again.
  expect([await token(), await token()]).toEqual(["1", "2"])
  connector.requestAhead()
  // The request must have gone out before the clock moves; 20 seconds later token 3 is dropped and
  // a fourth is fetched.
  await vi.waitFor(() => expect(given).toBe(3))
  vi.advanceTimersByTime(20_000)
  expect(await token()).toBe("4")
  vi.useRealTimers()
})

// Three transactions wait. The first reply covers two of them, the second, without `more`, just
// one.
test.each([
  ["has answered a part", (results: object[]) => Response.json({ results, more: [{ results }] })],
  ["takes one at a time", (results: object[]) => Response.json({ results })],
])("if the server %s, the rest is sent again", async (_, reply) => {
  for (const id of ["a", "b", "c"]) await insertBlock(id)
  server.mockImplementation(() => reply([]))
  await new SyncConnector().uploadData(database)
  // Sets, because what wasn't answered shows up in more than one request.
  expect(new Set(sentTexts().flat())).toEqual(new Set(["a", "b", "c"]))
  expect(sentTexts().at(-1)).toContain("c")
  expect(await queued()).toBe(0)
})
