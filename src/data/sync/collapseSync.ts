/**
 * Carries the folded blocks to other devices. Triggers queue every change, and this turns the queue
 * into user settings, one for each folded block.
 */
import { collapseRowIdFor } from "#exchange/deterministicIds.ts"
import { syncDatabase } from "./syncDatabase.ts"

interface CollapseEntry {
  readonly seq: number
  readonly block_id: string
  readonly collapsed: number
}

const migratedKey = "collapse_sync_migrated"

/** Queues the blocks that were folded before that was synced; runs once per database. */
const migrateCollapseState = async (): Promise<void> => {
  const isMigrated = "SELECT 1 FROM local_meta WHERE key = ?"
  if (await syncDatabase.getOptional(isMigrated, [migratedKey])) return
  await syncDatabase.writeTransaction(async tx => {
    if (await tx.getOptional(isMigrated, [migratedKey])) return
    if (!(await tx.getOptional("SELECT 1 FROM users LIMIT 1"))) return
    await tx.execute(
      `INSERT INTO local_collapse_queue (block_id, collapsed)
      SELECT id, 1 FROM blocks WHERE collapsed = 1`,
    )
    const now = new Date().toISOString()
    await tx.execute("INSERT INTO local_meta (key, value) VALUES (?, ?)", [migratedKey, now])
  })
}

/** The last entry of each block, in the order of the queue. */
const latestCollapseEntries = (entries: readonly CollapseEntry[]): CollapseEntry[] => {
  const latest = new Map<string, CollapseEntry>()
  for (const entry of entries) {
    const known = latest.get(entry.block_id)
    if (!known || known.seq < entry.seq) latest.set(entry.block_id, entry)
  }
  return [...latest.values()].sort((a, b) => a.seq - b.seq)
}

export const flushCollapseQueue = async (): Promise<void> => {
  // Mostly the queue is empty, and that can be found out without waiting for other writes.
  if (!(await syncDatabase.getOptional("SELECT 1 FROM local_collapse_queue LIMIT 1"))) return
  await syncDatabase.writeTransaction(async tx => {
    const entries = await tx.getAll<CollapseEntry>(
      "SELECT * FROM local_collapse_queue ORDER BY seq",
    )
    const last = entries.at(-1)
    if (!last) return
    const user = await tx.getOptional<{ id: string }>("SELECT id FROM users LIMIT 1")
    if (!user) return

    const latest = latestCollapseEntries(entries)
    const folded = latest
      .filter(({ collapsed }) => collapsed)
      .map(({ block_id }) => ({ id: collapseRowIdFor(user.id, block_id), item: block_id }))
    const unfolded = latest.filter(({ collapsed }) => !collapsed).map(({ block_id }) => block_id)
    // All entries in one statement: folding a long note queues thousands.
    await tx.execute(
      `INSERT INTO user_settings (id, user_id, key, item, value, version, updated_at)
      SELECT value ->> 'id', ?, 'collapsed', value ->> 'item', 'true', 0, ? FROM json_each(?)
      WHERE true ON CONFLICT (id) DO NOTHING`,
      [user.id, new Date().toISOString(), JSON.stringify(folded)],
    )
    await tx.execute(
      `DELETE FROM user_settings
      WHERE key = 'collapsed' AND item IN (SELECT value FROM json_each(?))`,
      [JSON.stringify(unfolded)],
    )
    await tx.execute("DELETE FROM local_collapse_queue WHERE seq <= ?", [last.seq])
  })
}

let running = false
let runAgain = false
let started = false

const syncCollapseState = async (): Promise<void> => {
  runAgain = true
  if (running) return
  running = true
  while (runAgain) {
    runAgain = false
    try {
      await migrateCollapseState()
      await flushCollapseQueue()
    } catch (error) {
      console.error("[collapse] sync failed", error)
    }
  }
  running = false
}

export const startCollapseSync = (): void => {
  if (started) return
  started = true
  void syncCollapseState()
  syncDatabase.onChange(
    { onChange: syncCollapseState },
    { tables: ["local_collapse_queue", "blocks", "users"], throttleMs: 300 },
  )
}
