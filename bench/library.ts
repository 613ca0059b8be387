/*
 * Measures how long it takes to export a large library, to upload and check the package, and to
 * import it into a second account, and what each step costs the others on the server. Before each
 * step the server is restarted; during it a third account keeps asking for something small while
 * the memory is sampled. The steps build on each other: the exported bytes are uploaded, and the
 * upload's id is the one that is confirmed. At the end both libraries are compared, so an import
 * that loses something fails however fast it was.
 */
import { createHash } from "node:crypto"
import { Readable } from "node:stream"
import { deflateSync } from "node:zlib"
import Database from "better-sqlite3"
import { uploadPackage } from "../harness/importPackages.ts"
import { memoryOf } from "../harness/processes.ts"
import { createAccount, type TestAccount } from "../harness/testClient.ts"
import { startTestServer, type TestServer } from "../harness/testServer.ts"
import { assetsOf } from "../server/assets/assetStore.ts"
import type { Store } from "../server/store/openStore.ts"
import { spacesOfUser } from "../server/store/ownRows.ts"
import { pause } from "../src/shared/lib/pause.ts"
import { elapsed, type Figure, quantile } from "./figure.ts"
import { seedYears } from "./seedYears.ts"
import { seedTasks } from "./tasks.ts"

const pictureCount = 2000

/** Some 20 kB that can't be compressed, behind the first bytes of a PNG. */
const pictureOf = (n: number): Buffer => {
  const noise = Buffer.alloc(20_000)
  // The same n always gives the same bytes, and each n others, so every picture has a hash and
  // thus an asset of its own. Adding one keeps the state from being 0, where it would remain.
  let state = n + 1
  for (let at = 0; at < noise.length; at++) {
    // The product stays below about 1.04e14, well within the integers that a number holds exactly.
    state = (state * 48_271) % 2_147_483_647
    // The buffer keeps only the lowest eight bits: for n = 0 the first state is 48,271, stored as
    // 143.
    noise[at] = state
  }
  return Buffer.concat([Buffer.from("\x89PNG\r\n\x1a\n", "latin1"), deflateSync(noise)])
}

/** Each in a note of its own, but none in Home: there a library adds its lines below those that are there. */
const seedPictures = async (store: Store, { id: userId }: TestAccount, spaceId: string) => {
  const notes = store.db
    .prepare<[string, number], string>(
      `SELECT id FROM objects
      WHERE space_id = ? AND id NOT IN (SELECT home_object_id FROM spaces) LIMIT ?`,
    )
    .pluck()
    .all(spaceId, pictureCount)
  const now = new Date().toISOString()
  const rows: { readonly object_id: string; readonly props: string }[] = []
  for (const [n, object_id] of notes.entries()) {
    const bytes = pictureOf(n)
    const assetId = createHash("sha256").update(bytes).digest("hex")
    const assets = assetsOf(store)
    // Id and size come from the very buffer that is sent next, so what is announced and what
    // arrives agree.
    assets.expect(userId, assetId, { size: bytes.length, mime: "image/png" })
    await assets.receive(userId, assetId, Readable.from([bytes]))
    await assets.complete(userId, assetId)
    rows.push({ object_id, props: JSON.stringify({ assetId, mime: "image/png" }) })
  }
  // The callback is synchronous, so the files had to be stored before it, with their blocks'
  // values gathered in rows. All blocks share one version.
  store.transaction(() => {
    const version = store.nextVersion(spaceId)
    for (const row of rows) {
      store.writeRow("blocks", {
        id: crypto.randomUUID(),
        space_id: spaceId,
        sort_key: "b1",
        part: "notes",
        kind: "image",
        content: "[]",
        version,
        created_at: now,
        updated_at: now,
        ...row,
      })
    }
  })
}

/** Somebody else asks for something small all the time, while the memory is watched. */
const watchServer = (server: TestServer, { cookie }: TestAccount) => {
  const waits: number[] = []
  let memory = 0
  let goesOn = true
  const watch = async () => {
    while (goesOn) {
      const ask = async () => {
        const answer = await fetch(`${server.url}/api/auth/me`, { headers: { cookie } })
        await answer.arrayBuffer()
      }
      // The server ends idle connections, perhaps in the moment in which one is used again.
      waits.push(await elapsed(() => ask().catch(ask)))
      // Only the highest sample is kept. One is taken after each answer, so a shorter peak between
      // two of them goes unseen.
      memory = Math.max(memory, await memoryOf(server.pid!))
      await pause(20)
    }
  }
  const ended = watch()
  // Waits for the round that is still running, so that nobody is asking any more when the server
  // is restarted for the next step.
  return async () => {
    goesOn = false
    await ended
    return { waits, memory }
  }
}

/** What a library holds, without the ids that an import gives anew. */
const contentOf = (db: Database.Database, spaceId: string, userId: string) => {
  // Each query takes one parameter and gives its first column. It is the space unless another id
  // is passed, as for the files, which belong to an account.
  const all = (sql: string, id = spaceId) => db.prepare<[string], string>(sql).pluck().all(id)
  // Matches a UUID of 36 characters: 8 digits, 4 digits, and then 22 characters for the groups of
  // 4, 4 and 12 with the two hyphens between them.
  const ids = /[\da-f]{8}-[\da-f]{4}-[\da-f-]{22}/g
  const hash = createHash("sha256")
  const notes = all(
    `SELECT title || class_id || coalesce(properties, '') || coalesce(deleted_at, '') FROM objects
    WHERE space_id = ? AND purged_at IS NULL`,
  )
  const blocks = all(
    `SELECT o.title || b.sort_key || b.part || b.content || coalesce(b.props, '')
    FROM blocks b JOIN objects o ON o.id = b.object_id WHERE b.space_id = ? AND b.deleted_at IS NULL`,
  )
  // Sorted only once the ids are gone. They differ in the copy, and so may the order in which the
  // rows are read; either would change the hash of equal contents.
  for (const text of [...notes, ...blocks].map(each => each.replace(ids, "")).sort())
    hash.update(text)
  // The hash covers notes and blocks alone. Links and files are compared by their number.
  return {
    notes: notes.length,
    blocks: blocks.length,
    links: all("SELECT id FROM refs WHERE space_id = ? AND deleted_at IS NULL").length,
    files: all("SELECT id FROM assets WHERE account_id = ? AND completed_at IS NOT NULL", userId)
      .length,
    hash: hash.digest("hex"),
  }
}

/** Ten years of notes, taken out as a package and into another account. */
export const run = async (): Promise<Figure[]> => {
  const server = await startTestServer()
  try {
    const [from, to, other] = [
      await createAccount(server, "From", "en"),
      await createAccount(server, "To", "en"),
      await createAccount(server, "Other"),
    ]
    const store = server.store!
    const [fromSpace = ""] = spacesOfUser(store, from.id)
    const [toSpace = ""] = spacesOfUser(store, to.id)
    seedYears(store, fromSpace)
    seedTasks(store, fromSpace)
    await seedPictures(store, from, fromSpace)
    const file = store.db.name
    // A connection of its own to the same file, which sees what the server has committed even
    // while that runs in another process.
    const db = new Database(file, { readonly: true })
    const figures: Figure[] = []

    const ask = (account: TestAccount) => (path: string, init: RequestInit) =>
      fetch(server.url + path, { ...init, headers: { ...init.headers, cookie: account.cookie } })
    // Asks every 100 ms, so a measured time can be longer than the job by about that much. An
    // error on the job ends the waiting; a job that is missing or has another status doesn't. One
    // row for an account is enough, as each starts a single job here.
    const reach = async (table: string, account: TestAccount, status: string): Promise<string> => {
      const find = db.prepare<[string], { id: string; status: string; error: string | null }>(
        `SELECT id, status, error FROM ${table} WHERE user_id = ?`,
      )
      for (;;) {
        const job = find.get(account.id)
        if (job?.status === status) return job.id
        if (job?.error) throw new Error(`${table}: ${job.status}, ${job.error}`)
        await pause(100)
      }
    }
    const measure = async (name: string, limit: number, work: () => Promise<unknown>) => {
      // A server keeps memory for a while that it no longer needs.
      await server.restart("own process")
      // Read after the restart and before anybody asks, so the figure is the growth: 150 MB here
      // and a peak of 400 MB count as 250.
      const before = await memoryOf(server.pid!)
      const end = watchServer(server, other)
      const value = await elapsed(work)
      const { waits, memory } = await end()
      figures.push(
        { name, value, unit: "ms", limit },
        { name: `${name}: memory that it takes`, value: memory - before, unit: "MB", limit: 400 },
        {
          name: `${name}: answers to others, 99 of 100`,
          value: quantile(waits, 0.99),
          unit: "ms",
          limit: 100,
        },
        { name: `${name}: the slowest answer`, value: Math.max(...waits), unit: "ms", limit: 500 },
      )
    }

    let content = Buffer.alloc(0)
    await measure("export", 60_000, async () => {
      await ask(from)("/api/exports", { method: "POST" })
      const id = await reach("export_jobs", from, "done")
      const answer = await ask(from)(`/api/exports/${id}/package`, {})
      // Fetching the whole package belongs to the measured time, and its bytes are what the next
      // step uploads.
      content = Buffer.from(await answer.arrayBuffer())
    })
    let id = ""
    await measure("upload and check", 10_000, async () => {
      id = await uploadPackage(ask(to), { source: "plenk-os", fileName: "library.zip", content })
      await reach("import_jobs", to, "ready")
    })
    await measure("import", 120_000, async () => {
      await ask(to)(`/api/imports/${id}/confirm`, { method: "POST", body: "{}" })
      await reach("import_jobs", to, "done")
    })
    const [left, right] = [contentOf(db, fromSpace, from.id), contentOf(db, toSpace, to.id)]
    db.close()
    // Equal contents don't prove enough, as both sides could lack the pictures; hence the count.
    // The texts can be compared because contentOf builds both objects with their keys in the same
    // order.
    if (JSON.stringify(left) !== JSON.stringify(right) || right.files !== pictureCount) {
      throw new Error(`${JSON.stringify(left)} became ${JSON.stringify(right)}`)
    }
    return figures
  } finally {
    await server.close()
  }
}
