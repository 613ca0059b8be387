/*
 * Runs in the browser and times a first sync, then single edits and reads, with database options
 * from the query string. The factory has to be set before anything opens the database. The outcome
 * is left on the global object as a promise, for the script that drives the page.
 */
import { PowerSyncDatabase, WASQLiteVFS } from "@powersync/web"
import { fetchAccount } from "#data/account/account.ts"
import { openSyncDatabase } from "#data/connection/openSyncDatabase.ts"
import { setDatabaseFactory, syncDatabase } from "#data/sync/syncDatabase.ts"
import { firstSyncStore } from "#data/sync/firstSync.ts"
import { openStageSnapshot } from "#data/sync/openStages.ts"
const q = new URLSearchParams(location.search)
const vfs = (WASQLiteVFS as any)[q.get("vfs") ?? "OPFSCoopSyncVFS"]
const t0 = performance.now()
const log = (...a: any[]) => console.log(Math.round(performance.now() - t0), ...a)
// `cache` is 0 unless given, `tabs` with any value turns off the support for several tabs, and
// `page` asks for a page size.
setDatabaseFactory(({ schema, fileName, logger }) => {
        const d = new PowerSyncDatabase({ schema, logger: { log: r => log(r.message.slice(0, 150)) }, sync: { logLevel: 10 },
          database: { dbFilename: fileName, vfs, preparedStatementsCache: Number(q.get("cache") ?? 0), ...(q.get("tabs") ? { enableMultiTabs: false } : {}) },
        }); if (q.get("page")) d.database.execute("PRAGMA page_size = " + q.get("page")); return d })
firstSyncStore.subscribe(s => log(JSON.stringify(s).slice(0, 300)))
const run = async () => {
  const account = await fetchAccount()
  const start = performance.now()
  // Statements separated by ";" run before the sync opens, so their effect is part of the measured
  // time.
  if (q.get("pragma")) for (const p of q.get("pragma")!.split(";")) log(p, JSON.stringify(await syncDatabase.database.execute(p)))
  await openSyncDatabase(account?.user.id ?? "")
  const ms = performance.now() - start
  log(JSON.stringify(openStageSnapshot()))
  const { rows } = await syncDatabase.get<{ rows: number }>("SELECT count(*) AS rows FROM objects")
  const ids = (await syncDatabase.getAll<{ id: string }>("SELECT id FROM objects LIMIT 40")).map(r => r.id)
  // Without the connection, no sync traffic mixes with the times of the edits and reads below.
  await syncDatabase.disconnect()
  const t1 = performance.now()
  // In SQL `||` joins texts, so each update really changes its title.
  for (const id of ids) await syncDatabase.execute("UPDATE objects SET title = title || 'x' WHERE id = ?", [id])
  // A mean per row, over at most 40 rows.
  const edit = (performance.now() - t1) / ids.length
  const t2 = performance.now()
  for (const id of ids) await syncDatabase.getAll("SELECT * FROM objects WHERE id = ?", [id])
  const read = (performance.now() - t2) / ids.length
  // Read back from the database, so the result shows the page size in effect and not the one asked
  // for.
  return { ms, rows, edit, read, p: await syncDatabase.get('PRAGMA page_size') }
}
// Not awaited here: the promise is there as soon as the script has run.
Object.assign(globalThis, { firstSync: run() })
