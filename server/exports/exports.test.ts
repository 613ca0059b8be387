/*
 * Runs exports from start to end: accounts ask for them over HTTP, and the tests poll the rows of
 * export_jobs and then read the package or the status codes. All tests share one server with its
 * database, and their order matters. The second one goes on with the export that the first has
 * made for Ada, and the third needs Eve to have none yet. The last two create accounts of their
 * own, which no earlier export holds back.
 */
import { createHash } from "node:crypto"
import Database from "better-sqlite3"
import { afterAll, beforeAll, expect, onTestFinished, test } from "vitest"
import yauzl from "yauzl"
import { exportPauseMs, serverStopped } from "#exchange/serverTerms.ts"
import { pause } from "#shared/lib/pause.ts"
import { unzip } from "../../harness/importPackages.ts"
import { spaceOf, textContent } from "../../harness/simulatedDevice.ts"
import { createAccount, type TestAccount } from "../../harness/testClient.ts"
import { startTestServer, type TestServer } from "../../harness/testServer.ts"
import { memoryFor, type Room } from "../fairness/memoryBudget.ts"
import { expireExports } from "./exportJobs.ts"

let server: TestServer
let ada: TestAccount
let eve: TestAccount

beforeAll(async () => {
  server = await startTestServer()
  ada = await createAccount(server, "Ada", "en")
  eve = await createAccount(server, "Eve", "en")
})
afterAll(() => server.close())

/**
 * Each request asks to close its connection, so that none from before a restart of the server is
 * used again.
 */
const ask = (account: TestAccount, method: string, path: string, body?: string) =>
  fetch(server.url + path, {
    method,
    headers: { cookie: account.cookie, connection: "close" },
    body,
  })

/**
 * Gives "started" or the server's reason for refusing, so that a test can compare both outcomes as
 * plain strings.
 */
const start = async (account: TestAccount) => {
  const answer = await ask(account, "POST", "/api/exports")
  return answer.ok ? "started" : ((await answer.json()) as { error: string }).error
}

/**
 * Only fits accounts with a single export: it takes one row, and the query sets no order.
 */
const jobOf = ({ id }: TestAccount) =>
  server
    .store!.db.prepare<[string], { id: string; status: string; size: number; counts: string }>(
      "SELECT * FROM export_jobs WHERE user_id = ?",
    )
    .get(id)

const image = "not really a picture"
/**
 * The id has to be the digest of the bytes. The store drops other bytes without an error, and the
 * package would then lack the file.
 */
const assetId = createHash("sha256").update(image).digest("hex")

const contract = "not really a contract"
const contractId = createHash("sha256").update(contract).digest("hex")

/**
 * Announces, sends and completes a file. The content must be ASCII, since length counts UTF-16
 * units while the store compares the size with the bytes on the disk. The answers aren't checked
 * here, so a failed upload only shows in the package.
 */
const addAsset = async (id: string, content: string, mime: string) => {
  const info = JSON.stringify({ sha256: id, size: content.length, mime })
  await ask(ada, "POST", "/api/assets/presign", info)
  await ask(ada, "PUT", `/api/assets/${id}/content`, content)
  await ask(ada, "POST", "/api/assets/complete", info)
}

const fillLibrary = async () => {
  await addAsset(assetId, image, "image/png")
  await addAsset(contractId, contract, "application/octet-stream")
  const space_id = spaceOf(server.store!, { id: ada.id, name: "" })
  const put = (table: string, id: string, data: object) => ({
    ...{ op: "PUT", table, id },
    data: { space_id, ...data },
  })
  const note = (id: string, title: string, deleted_at: string | null = null) =>
    put("objects", id, { title, class_id: "RootPage", properties: '{"size":1}', deleted_at })
  // The id is also the sort key, so b4 comes before b5 in the note.
  const block = (id: string, object_id: string, values: object) =>
    put("blocks", id, { object_id, parent_id: null, sort_key: id, part: "notes", ...values })
  const ops = [
    note("n1", "A/B: plans"),
    note("n2", "Thrown away", "2025-01-01T00:00:00.000Z"),
    block("b1", "n1", { kind: "h2", content: textContent("Week") }),
    block("b2", "n1", {
      parent_id: "b1",
      kind: "image",
      content: "[]",
      props: JSON.stringify({ assetId }),
    }),
    block("b4", "n1", {
      content: JSON.stringify([{ type: "blockRef", attrs: { id: "b1" } }]),
    }),
    block("b5", "n1", {
      kind: "file",
      content: "[]",
      props: JSON.stringify({ assetId: contractId, name: "合同 副本.pdf" }),
    }),
    block("b3", "n2", { kind: "text", content: textContent("old") }),
    note("n3", "Links"),
    ...["n4", "n5"].map(id => note(id, `${"很长的标题".repeat(20)} ${id}`)),
    put("objects", "t1", { title: "plans", class_id: "RootTag", properties: "{}" }),
    block("b6", "n3", {
      content: JSON.stringify([
        { type: "wikiLink", attrs: { id: "n1" } },
        { type: "text", text: " and " },
        { type: "wikiLink", attrs: { id: "n1", label: "them" } },
        { type: "text", text: " and " },
        { type: "wikiLink", attrs: { id: "n2" } },
      ]),
    }),
  ]
  await ask(ada, "POST", "/api/sync/upload", JSON.stringify({ operationId: "a:1", ops }))
}

test("a library comes as one file with all that it takes to make it again", async () => {
  await fillLibrary()
  // The second is even because the basic time field of a zip entry counts in steps of two seconds.
  const updated_at = "2015-03-04T05:06:08.000Z"
  server.store!.db.prepare("UPDATE objects SET updated_at = ? WHERE id = 'n3'").run(updated_at)
  expect(await start(ada)).toBe("started")
  // The first request has written its row before it was answered, so this one finds an unfinished
  // export.
  expect(await start(ada)).toBe("export_running")
  await expect.poll(() => jobOf(ada)?.status, { timeout: 10_000 }).toBe("done")
  expect(await start(ada)).toBe("too_soon")

  const { id, size, counts } = jobOf(ada)!
  const { url } = (await (
    await ask(ada, "GET", `/api/exports/${id}/download?day=2026-02-03`)
  ).json()) as {
    url: string
  }
  const answer = await ask(ada, "GET", url)
  expect(answer.headers.get("content-disposition")).toBe(
    'attachment; filename="morvi-os-2026-02-03.zip"',
  )
  const bytes = Buffer.from(await answer.arrayBuffer())
  expect(bytes.length).toBe(size)

  const files = await unzip(bytes)
  const manifest = JSON.parse(files.get("manifest.json")!)
  // Seven objects are n1 to n5, t1 and Home, which the test hasn't uploaded. The deleted n2 counts
  // as well, since only purged objects are left out.
  expect(manifest).toMatchObject({ format: "plenk-os-export", version: 2, counts: { objects: 7 } })
  expect(manifest.counts).toEqual(JSON.parse(counts))
  const rowsOf = (table: string): unknown[] =>
    files
      .get(`data/${table}.jsonl`)!
      .split("\n")
      .flatMap(line => (line ? [JSON.parse(line)] : []))
  expect(rowsOf("objects")).toMatchObject([
    { id: manifest.homeObjectId, title: "Home" },
    { id: "n1", title: "A/B: plans", properties: { size: 1 } },
    { id: "n2", deleted_at: "2025-01-01T00:00:00.000Z" },
    { id: "n3" },
    { id: "n4" },
    { id: "n5" },
    { id: "t1" },
  ])
  // Blocks come grouped by object, in the order of the objects, which is why b3 of n2 follows b5
  // of n1. The skipped first row belongs to Home.
  expect(rowsOf("blocks").slice(1)).toMatchObject([
    { id: "b1", object_id: "n1", content: [{ type: "text", text: "Week" }] },
    { id: "b2", parent_id: "b1", props: { assetId } },
    { id: "b4", content: [{ type: "blockRef", attrs: { id: "b1" } }] },
    { id: "b5", props: { assetId: contractId } },
    { id: "b3", object_id: "n2" },
    { id: "b6" },
  ])
  expect(files.get(`notes/assets/${assetId}.png`)).toBe(image)
  // A file name can't contain the slash of the title, so it becomes a dash there and in links,
  // while the heading keeps it. The reference to b1 turns into a link to the heading "Week".
  expect(files.get("notes/A/B- plans.md")).toBe(`---
type: Page
---

# A/B: plans

## Week

- ![](../assets/${assetId}.png)

- [[A/B- plans#Week|Week]]
- [合同 副本.pdf](../assets/${contractId}.pdf)
`)
  // The stored type says nothing about the ending here, so it comes from the file name in block
  // b5.
  expect(files.get(`notes/assets/${contractId}.pdf`)).toBe(contract)
  // Other programs find a linked note by the name of its file.
  expect(files.get("notes/Links.md")).toContain(
    "- [[A/B- plans|A/B: plans]] and [[A/B- plans|them]] and [[Thrown away]]\n",
  )
  // A deleted note stays in the data files but gets no Markdown file of its own.
  expect(files.has("notes/Thrown away.md")).toBe(false)
  // To other programs it would be one more note.
  expect(files.has("notes/plans.md")).toBe(false)
  const times = new Map<string, string>()
  for await (const entry of (await yauzl.fromBufferPromise(bytes)).eachEntry()) {
    times.set(entry.fileName, entry.getLastModDate().toISOString())
  }
  expect(times.get("notes/Links.md")).toBe(updated_at)
  // Linux allows 255 bytes for a file name.
  const long = [...files.keys()].filter(path => path.startsWith("notes/很长"))
  // Each long title has 100 Chinese characters, which are 300 bytes in UTF-8, so the names must be
  // cut. The titles differ only in their last character. Two results show that the cut names still
  // differ, since equal paths would be one key in the map.
  expect(long.map(path => Buffer.byteLength(path.slice("notes/".length)) <= 255)).toEqual([
    true,
    true,
  ])
})

test("an export is its owner's, and goes when its time is over", async () => {
  const { id } = jobOf(ada)!
  for (const way of ["download", "package"]) {
    expect((await ask(eve, "GET", `/api/exports/${id}/${way}`)).status).toBe(404)
  }
  // At a start, the server removes finished exports whose package is gone. This one still has its
  // file, so it must stay available.
  await server.restart()
  expect((await ask(ada, "GET", `/api/exports/${id}/package`)).status).toBe(200)
  // A package is kept for exportPauseMs after it is finished. That was before now, so this time
  // lies past its expires_at and the test needn't wait.
  expireExports(server.store!, new Date(Date.now() + exportPauseMs))
  expect(jobOf(ada)?.status).toBe("expired")
  expect((await ask(ada, "GET", `/api/exports/${id}/download`)).status).toBe(410)
})

test("an export begins again after a crash, and after a second one only when its owner wants it", async () => {
  const id = "left"
  const created_at = new Date().toISOString()
  // A row as an interrupted export leaves it, written directly so that no build starts yet.
  server.store!.writeRow("export_jobs", { id, user_id: eve.id, status: "running", created_at })
  // Imitates a crash while the export was being written. `earlier` is the number of crashes
  // already on record: with 0 the export is built again, with 1 it is given up.
  const startAfterCrash = async (earlier: number) => {
    await server.stop()
    const db = new Database(server.database)
    db.prepare("INSERT INTO running_work (id, is_running, crashes) VALUES (?, 1, ?)").run(
      id,
      earlier,
    )
    // After the first round the export is "done", and a starting server only resumes queued or
    // running ones.
    db.prepare("UPDATE export_jobs SET status = 'running' WHERE id = ?").run(id)
    db.close()
    await server.restart()
  }
  await startAfterCrash(0)
  await expect.poll(() => jobOf(eve)?.status, { timeout: 10_000 }).toBe("done")
  await startAfterCrash(1)
  expect(jobOf(eve)).toMatchObject({ status: "failed", error: serverStopped })
  // An export that was given up starts no pause, so its owner can ask again at once.
  expect(await start(eve)).toBe("started")
})

test("an export that waits for memory is no reason for a crash", async () => {
  const bo = await createAccount(server, "Bo", "en")
  const running = () => server.store!.db.prepare("SELECT id FROM running_work").pluck().all()
  const unfinished = server.store!.db.prepare(
    "SELECT id FROM export_jobs WHERE status IN ('queued', 'running')",
  )
  // Eve's export from the test before may still be running. It would show up in running_work.
  await expect.poll(() => unfinished.all(), { timeout: 20_000 }).toEqual([])
  const megabytes = 8 * 1024 ** 2
  const others: Room[] = []
  const leave = () => others.map(room => room.close())
  // Frees the memory even if an expectation fails, or later exports would keep waiting. After a
  // success it runs a second time, so closing a room twice must do no harm.
  onTestFinished(() => void leave())
  // Opens one more room and takes 8 MiB at a time until it is refused. False means that the new
  // room got nothing, so the budget is used up.
  const fill = (): boolean => {
    const room = memoryFor.moving.open(`other ${others.length}`)
    others.push(room)
    while (room.take(megabytes));
    return room.bytes > 0
  }
  while (fill());
  await start(bo)
  // The row says "running" before the process has its memory, so this status alone doesn't show
  // that the work has begun.
  await expect.poll(() => jobOf(bo)?.status).toBe("running")
  // Gives the export time to enter itself in running_work too early, which the next line would
  // catch.
  await pause(200)
  expect(running()).toEqual([])
  leave()
  await expect.poll(running).toEqual([jobOf(bo)!.id])
  await expect.poll(() => jobOf(bo)?.status, { timeout: 20_000 }).toBe("done")
})

test("a note that can't be written, and rows that can't be read, end no server", async () => {
  const store = server.store!
  const mal = await createAccount(server, "Mal", "en")
  const space_id = spaceOf(store, { id: mal.id, name: "" })
  const nested = { space_id, object_id: "deep", part: "notes", sort_key: "a0" }
  store.transaction(() => {
    store.writeRow("objects", {
      id: "deep",
      space_id,
      title: "Deep",
      class_id: "x",
      properties: "{}",
    })
    // Each block is the child of the one before: e0 has no parent, e1 lies in e0, and e9999 is
    // 10,000 levels deep. Code that calls itself for each level could run out of stack here.
    for (let at = 0; at < 10_000; at++) {
      const [parent_id, content] = [at ? `e${at - 1}` : null, textContent(`line ${at}.`)]
      store.writeRow("blocks", { ...nested, id: `e${at}`, parent_id, content })
    }
  })
  await start(mal)
  await expect.poll(() => jobOf(mal)?.status, { timeout: 20_000 }).toBe("done")
  const answer = await ask(mal, "GET", `/api/exports/${jobOf(mal)!.id}/package`)
  const files = await unzip(Buffer.from(await answer.arrayBuffer()))
  expect(files.get("notes/Deep.md")).toContain("line 9999.")

  // Without this row there is no pause, and jobOf finds only the next export.
  store.removeRow("export_jobs", jobOf(mal)!.id)
  // A lone brace isn't valid JSON, so this definition can't be parsed. The export must end as
  // "failed" while the server goes on.
  store.writeRow("object_classes", { id: "broken", space_id, class_id: "x", definition: "{" })
  await start(mal)
  await expect.poll(() => jobOf(mal)?.status, { timeout: 10_000 }).toBe("failed")
})
