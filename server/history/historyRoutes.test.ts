/*
 * Checks the history and conflict routes over HTTP against a running server. Ada owns the note and
 * uploads in the name of two devices, while Eve has an account but no access to it. All tests
 * share this server and the uploads made at the start, and they depend on their order: the second
 * expects the text that the first has restored.
 */
import { afterAll, beforeAll, expect, test } from "vitest"
import { spaceOf, textContent } from "../../harness/simulatedDevice.ts"
import { createAccount, type TestAccount } from "../../harness/testClient.ts"
import { startTestServer, type TestServer } from "../../harness/testServer.ts"

let server: TestServer
let ada: TestAccount
let eve: TestAccount

// Runs once the whole module is loaded, so it can use the constants and the upload queue that are
// defined further down.
beforeAll(async () => {
  server = await startTestServer()
  ada = await createAccount(server, "Ada", "en")
  eve = await createAccount(server, "Eve", "en")
  upload("a", [
    put("objects", "note", { title: "Note", class_id: "RootPage", properties: "{}" }),
    put("blocks", "one", { ...place, kind: "text", content: textContent("one") }),
  ])
  // Separates the edits by `a`: without a point by `b` in between, "uno" would join the point that
  // created the note.
  upload("b", [patch("one", { kind: "todo" }, { kind: "text" })])
  upload("a", [patch("one", { content: textContent("uno") }, { content: textContent("one") })])
  // `b` still takes "one" for the present text, but it is "uno" by now. This edit is set aside and
  // adds no point.
  upload("b", [patch("one", { content: textContent("eins") }, { content: textContent("one") })])
  await uploads
})
afterAll(() => server.close())

const place = { object_id: "note", parent_id: null, sort_key: "a0", part: "notes", props: null }

const put = (table: string, id: string, data: object) => ({ op: "PUT", table, id, data })
/**
 * Every patch claims to be based on version 1, as from a device that has seen no edit since the
 * block was created.
 */
const patch = (id: string, data: object, before: object) => ({
  ...{ op: "PATCH", table: "blocks", id },
  data: { ...data, __before: before, base_version: 1 },
})

interface Answer {
  readonly points: readonly { readonly at: string; readonly kind: string }[]
  readonly conflicts: readonly { readonly id: string }[]
  readonly error?: string
}

const ask = async (account: TestAccount, method: string, path: string, body?: unknown) => {
  const answer = await fetch(server.url + path, {
    method,
    headers: { cookie: account.cookie },
    body: body === undefined ? undefined : JSON.stringify(body),
  })
  return { status: answer.status, body: (await answer.json()) as Answer }
}

/**
 * Uploads wait for each other, since their order decides which edit becomes a conflict. `upload`
 * itself returns at once, so callers wait for this promise.
 */
let uploads: Promise<unknown> = Promise.resolve()
let count = 0
const upload = (device: string, ops: readonly ReturnType<typeof put>[]) => {
  const space_id = spaceOf(server.store!, { id: ada.id, name: "" })
  const owned = ops.map(op => ({ ...op, data: { space_id, ...op.data } }))
  // The operation id, such as "a:1", is the only part of the request that names the device. The
  // counter keeps the ids distinct.
  const body = { operationId: `${device}:${++count}`, ops: owned }
  uploads = uploads.then(() => ask(ada, "POST", "/api/sync/upload", body))
}

const pointsOf = async () => (await ask(ada, "GET", "/api/objects/note/history")).body.points

test("the history lists its moments, and shows and restores each of them", async () => {
  const points = await pointsOf()
  expect(points).toMatchObject([
    { kind: "edit", blocks: 1, object: false },
    { kind: "edit", blocks: 1, object: false },
    { kind: "edit", blocks: 1, object: true },
  ])
  // The routes find a point by its time. Index 2 is the oldest, the state right after the note was
  // created.
  const at = encodeURIComponent(points[2]!.at)
  const past = await ask(ada, "GET", `/api/objects/note/history/snapshot?at=${at}`)
  const content = [{ type: "text", text: "one" }]
  expect(past.body).toEqual({
    object: { title: "Note", properties: {} },
    blocks: [{ id: "one", parentId: null, part: "notes", sortKey: "a0", content }],
  })
  const restore = (body: unknown) => ask(ada, "POST", "/api/objects/note/history/restore", body)
  expect(await restore({ at: points[2]!.at })).toMatchObject({ body: { titleKept: false } })
  // The kind and the text of the block both go back, but it is one block and counts once.
  expect((await pointsOf())[0]).toMatchObject({ kind: "restore", blocks: 1 })
  expect(await restore({ at: "2001-01-01" })).toMatchObject({ body: { error: "too_old" } })
  // Undefined drops out of the JSON, so that body is empty. The list matters because JavaScript
  // would turn ["2030"] into a valid date.
  for (const at of [undefined, 5, "x", ["2030"]]) expect((await restore({ at })).status).toBe(400)
})

test("a version that was set aside is shown beside the present one, and used or dropped", async () => {
  const path = "/api/objects/note/conflicts"
  const { conflicts } = (await ask(ada, "GET", path)).body
  // The present text is "one" and not "uno", since the test before has restored the first state.
  expect(conflicts).toMatchObject([
    { target: "block", content: [{ text: "eins" }], current: { content: [{ text: "one" }] } },
  ])
  const conflict = `${path}/block/${conflicts[0]!.id}`
  // Eve tries while the conflict still exists, so a 404 can't come from its absence. Ada's use of
  // it below shows that Eve's DELETE had no effect.
  for (const method of ["GET", "DELETE"]) {
    expect((await ask(eve, method, method === "GET" ? path : conflict)).status).toBe(404)
  }
  expect((await ask(eve, "POST", `${conflict}/use`, {})).status).toBe(404)
  expect((await ask(ada, "POST", `${conflict}/use`, {})).status).toBe(200)
  // Using a version also removes it from the conflicts, so there is nothing left to drop.
  expect((await ask(ada, "DELETE", conflict)).status).toBe(404)
  expect(server.store!.readRow("blocks", "one")?.content).toBe(textContent("eins"))
})

test("nobody else sees or restores anything of it", async () => {
  // A time that is valid for Ada, so the refusals below are due to the account and not to the
  // time.
  const { at } = (await pointsOf())[0]!
  const rest = ["", `/snapshot?at=${encodeURIComponent(at)}`]
  for (const path of rest) {
    expect(await ask(eve, "GET", `/api/objects/note/history${path}`)).toEqual({
      status: 404,
      body: { error: "not_found" },
    })
  }
  expect((await ask(eve, "POST", "/api/objects/note/history/restore", { at })).status).toBe(404)
})
