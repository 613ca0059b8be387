/** What must be true in the end, when all devices are online and nobody is writing. */

import Database from "better-sqlite3"
import { ownIdIn } from "#exchange/deterministicIds.ts"
import { blockToRow } from "#exchange/rowMappers.ts"
import { incompleteExport, serverStopped } from "#exchange/serverTerms.ts"
import { syncedTables } from "#exchange/syncedTables.ts"
import { treesFromRows } from "#exchange/treesFromRows.ts"
import type { Block, BlockTree } from "#model/blocks/block.ts"
import { childrenOf, walkBlocks } from "#model/blocks/treeReading.ts"
import { tableText } from "#model/kinds/table.ts"
import { classIds } from "#model/objects/builtinClasses.ts"
import { sameValue } from "#shared/lib/sameValue.ts"
import { tableRules } from "../../server/store/buckets.ts"
import type { Store } from "../../server/store/openStore.ts"
import type { Device } from "./device.ts"
import type { Refusal } from "./uploadRecords.ts"
import type { User } from "./user.ts"

type Row = Readonly<Record<string, unknown>> & { readonly id: string }

/** Tables whose rows in a space must be complete on every device. */
const spaceTables = [
  "objects",
  "blocks",
  "refs",
  "object_redirects",
  "object_classes",
  "task_log",
  "space_settings",
] as const

type SpaceTable = (typeof spaceTables)[number]

/**
 * Without the time of change, since folding a block only changes that on the device where it was
 * folded.
 */
const columns = (table: SpaceTable) =>
  ["id", ...syncedTables[table].columns.filter(column => column !== "updated_at")].join(", ")

const serverRows = ({ db }: Store, table: SpaceTable, spaceId: string): Row[] =>
  db
    .prepare<[string], Row>(
      `SELECT ${columns(table)} FROM ${table}
      WHERE stream_op IS NOT NULL AND space_id = ? ORDER BY id`,
    )
    .all(spaceId)
    .map(row => ({ ...row, id: tableRules[table].deviceId?.(row.id) ?? row.id }))

/** The differences between two lists of rows, limited to a readable number. */
const differences = (theirs: readonly Row[], ours: readonly Row[]): string[] => {
  const byId = new Map(ours.map(row => [row.id, row]))
  const lines: string[] = []
  for (const row of theirs) {
    const own = byId.get(row.id)
    byId.delete(row.id)
    if (!own) lines.push(`${row.id} is missing: ${JSON.stringify(row)}`)
    else {
      for (const column in row) {
        if (own[column] !== row[column]) {
          lines.push(`${row.id} has ${column} ${own[column]}, the server ${row[column]}`)
        }
      }
    }
  }
  for (const row of byId.values()) lines.push(`${row.id} is too many: ${JSON.stringify(row)}`)
  return lines
}

const outlineText = (tree: BlockTree): string => {
  const lines: string[] = []
  walkBlocks(tree, childrenOf(tree, null), id => {
    const row = blockToRow(tree.blocks.get(id)!, "")
    lines.push(JSON.stringify({ ...row, created_at: 0, last_updated: 0 }))
    return "into"
  })
  return lines.join("\n")
}

/** Compares what the page shows with its database. */
const wrongOnScreen = async ({ data }: User): Promise<string[]> => {
  const { objects, trees } = data.outlineStore.getState()
  const { objects: rows } = await data.dataStore.listObjects()
  const wrong: string[] = []
  const shown = (object: unknown) => JSON.stringify(object)
  const classes = [...data.storedClassesStore.getState().stored]
  const storedClasses = [...(await data.readClasses())]
  if (!data.sameValue(classes, storedClasses)) {
    wrong.push(`shows the classes ${shown(classes)}, stored are ${shown(storedClasses)}`)
  }
  const log = data.taskLogStore.getState().entries.map(({ id }) => id)
  const storedLog = await data.syncDatabase.getAll<Row>("SELECT id FROM task_log ORDER BY id")
  if (shown(log.sort()) !== shown(storedLog.map(({ id }) => id))) {
    wrong.push(`shows the task log ${shown(log)}, stored is ${shown(storedLog)}`)
  }
  for (const row of rows) {
    const stored = data.objectFromRow(row)
    if (!data.sameValue(objects.get(row.id), stored)) {
      wrong.push(`shows the object ${shown(objects.get(row.id))}, stored is ${shown(stored)}`)
    }
  }
  if (rows.length !== objects.size) wrong.push(`shows ${objects.size} objects of ${rows.length}`)
  for (const [key, tree] of trees) {
    if (tree.isUnwritten) continue
    const [objectId = ""] = key.split("#")
    // Skips notes that were merged or deleted elsewhere and are no longer shown.
    if (!objects.has(objectId)) continue
    const { rows: blocks } = await data.dataStore.readBlocks({ objectId })
    const stored = treesFromRows(blocks).get(key)
    const [screen, database] = [outlineText(tree), stored ? outlineText(stored) : ""]
    if (screen !== database) wrong.push(`shows of ${key}\n${screen}\nand has stored\n${database}`)
  }
  return wrong
}

const runningJobs = ({ db }: Store): string[] =>
  db
    .prepare<[], string>(
      `SELECT 'import ' || id FROM import_jobs WHERE status IN ('checking', 'importing')
      UNION SELECT 'export ' || id FROM export_jobs WHERE status IN ('queued', 'running')`,
    )
    .pluck()
    .all()

/** Null if all devices and the server agree; otherwise a description of the difference. */
export const disagreement = async (
  store: Store,
  users: readonly User[],
): Promise<string | null> => {
  const [first] = users
  const spaceId = first!.data.currentSpaceId()
  const [job] = runningJobs(store)
  if (job) return `the server still works on ${job}`
  const expected = new Map(spaceTables.map(table => [table, serverRows(store, table, spaceId)]))
  const folds = new Set<string>()
  const favorites = new Set<string>()
  for (const user of users) {
    const { data, name } = user
    // Removes the caret, since a late step may have set it, and the blocks above the caret are
    // always unfolded.
    data.setEditing(null)
    if (data.hasUnsavedWork()) return `${name} has unsaved work`
    const pending = await data.pendingChangeCount()
    if (pending) {
      const { connected, dataFlowStatus } = data.syncDatabase.currentStatus
      const state = `${connected ? "connected" : "not connected"}, ${dataFlowStatus.uploadError}`
      const queued = await data.syncDatabase.getAll("SELECT * FROM ps_crud LIMIT 3")
      const folds = await data.syncDatabase.getAll("SELECT * FROM local_collapse_queue LIMIT 3")
      const what = JSON.stringify([...queued, ...folds])
      return `${name} has yet to upload ${pending} changes (${state}): ${what}`
    }
    if (data.unfinishedWrites().length)
      return `${name} has yet to finish the writes of a closed page`
    if (data.pendingAssetCount())
      return `${name} has yet to upload ${data.pendingAssetCount()} files`
    for (const { id } of expected.get("objects")!) data.subscribeBody(id)
    for (const [table, expectedRows] of expected) {
      const rows = await data.syncDatabase.getAll<Row>(
        `SELECT ${columns(table)} FROM ${table} ORDER BY id`,
      )
      const wrong = differences(expectedRows, rows)
      if (wrong.length) return [`${name} differs in its ${table}:`, ...wrong.slice(0, 6)].join("\n")
    }
    const [wrong] = await wrongOnScreen(user)
    if (wrong) return `${name} ${wrong}`
    const folded = await data.syncDatabase.getAll<Row>(
      "SELECT id FROM blocks WHERE collapsed = 1 ORDER BY id",
    )
    folds.add(folded.map(({ id }) => id).join(" "))
    // Favourites whose note was deleted may still be in the list, but aren't shown.
    const { favorites: ids, objects } = data.outlineStore.getState()
    favorites.add(ids.filter(id => objects.has(id)).join(" "))
  }
  if (folds.size > 1) return `different blocks are folded:\n${[...folds].join("\n")}`
  if (favorites.size > 1) return `the favourites differ:\n${[...favorites].join("\n")}`
  return null
}

const keysRise = (tree: BlockTree, ids: readonly string[]): boolean => {
  const keyOf = (id: string) => tree.blocks.get(id)!.sortKey
  return ids.every((id, index) => index === 0 || keyOf(ids[index - 1]!) <= keyOf(id))
}

/** Every block must be in the list of its parent, and lead up to the top of the outline. */
export const brokenTrees = (users: readonly User[]): string[] =>
  users.flatMap(({ name, data }) =>
    [...data.outlineStore.getState().trees].flatMap(([key, tree]) => {
      const faults: string[] = []
      const reached = new Map<string, number>()
      const visit = (parentId: string | null, depth: number): void => {
        const ids = childrenOf(tree, parentId)
        if (!keysRise(tree, ids)) faults.push(`keys that don't rise under ${parentId}`)
        for (const id of ids) {
          const block: Block | undefined = tree.blocks.get(id)
          if (block?.parentId !== parentId) faults.push(`${id} is no child of ${parentId}`)
          reached.set(id, (reached.get(id) ?? 0) + 1)
          if (depth < 1000) visit(id, depth + 1)
          else faults.push(`a loop at ${id}`)
        }
      }
      visit(null, 0)
      if (reached.size !== tree.blocks.size) faults.push("blocks without a way to the top")
      if ([...reached.values()].some(times => times > 1)) faults.push("a block in two lists")
      return faults.map(fault => `${name} has in ${key}: ${fault}`)
    }),
  )

export const brokenRows = (store: Store): string[] => {
  const read = (sql: string) => store.db.prepare<[], Row>(sql).all()
  const objects = new Set(
    read("SELECT id FROM objects WHERE purged_at IS NULL").map(({ id }) => id),
  )
  const blocks = new Map(
    read("SELECT * FROM blocks WHERE deleted_at IS NULL").map(row => [row.id, row]),
  )
  const faults: string[] = []
  for (const block of blocks.values()) {
    const parent = blocks.get(String(block.parent_id))
    if (!objects.has(String(block.object_id))) faults.push(`${block.id} is in no object`)
    if (block.parent_id !== null && !parent) faults.push(`${block.id} has lost its parent`)
    if (parent && (parent.object_id !== block.object_id || parent.part !== block.part)) {
      faults.push(`${block.id} is elsewhere than its parent`)
    }
    let steps = 0
    for (let at: Row | undefined = block; at && steps <= blocks.size; steps++) {
      at = blocks.get(String(at.parent_id))
    }
    if (steps > blocks.size) faults.push(`${block.id} is under itself`)
    const { cells } = JSON.parse(String(block.props)) ?? {}
    const isSound =
      block.kind !== "table" || sameValue(JSON.parse(String(block.content)), tableText(cells))
    if (!isSound) faults.push(`${block.id} says something else than its cells`)
  }
  return faults.map(fault => `The server's block ${fault}`)
}

/** Rows that refer to something that doesn't exist. */
const orphanQueries = {
  "a link in the index without its block": `SELECT refs.id FROM refs
    LEFT JOIN blocks ON blocks.id = block_id AND blocks.deleted_at IS NULL
    WHERE blocks.object_id IS NOT refs.object_id OR instr(blocks.content, refs.target_id) = 0`,
  "a note of a class that isn't there": `SELECT id FROM objects
    WHERE purged_at IS NULL AND class_id NOT IN (SELECT value FROM json_each(@builtin))
      AND class_id NOT IN (SELECT class_id FROM object_classes WHERE deleted_at IS NULL)`,
  "a redirect of a note that is there": `SELECT object_redirects.id FROM object_redirects
    JOIN objects USING (id) WHERE object_redirects.deleted_at IS NULL AND purged_at IS NULL`,
  "a class that is there twice": `SELECT max(id) FROM object_classes WHERE deleted_at IS NULL
    GROUP BY class_id HAVING count(*) > 1`,
  "a setting that is there twice": `SELECT max(id) FROM space_settings WHERE deleted_at IS NULL
    GROUP BY space_id, key, item HAVING count(*) > 1`,
}

export const orphans = ({ db }: Store): string[] =>
  Object.entries(orphanQueries).flatMap(([what, sql]) => {
    const builtin = JSON.stringify(Object.values(classIds))
    const ids = db.prepare<[object], string>(sql).pluck().all({ builtin })
    return ids.map(id => `The server has ${what}: ${id}`)
  })

/** Exports that lack files, or that were running when the server crashed twice. Their owner is told, and can begin again. */
const toldExports = [incompleteExport, serverStopped].map(error => `'${error}'`).join()

export const failedPackages = ({ db }: Store, wasRestored: boolean): string[] =>
  db
    .prepare<[], string>(
      `SELECT 'import ' || id || ': ' || error FROM import_jobs WHERE error IS NOT NULL
      UNION SELECT 'export ' || id || ': ' || error FROM export_jobs
      WHERE error IS NOT NULL AND error NOT IN (${toldExports})`,
    )
    .pluck()
    .all()
    // The package may be imported, and deleted, between the copies of the database and of the
    // packages.
    .filter(job => !wasRestored || !job.endsWith("package_gone"))
    .map(job => `The server couldn't deal with the ${job}`)

/** The ids of all files in notes. */
const shownFiles = (db: Store["db"]): string[] =>
  db
    .prepare<[], string>(
      `SELECT DISTINCT props ->> 'assetId' AS asset FROM blocks
      WHERE deleted_at IS NULL AND json_valid(props) AND asset IS NOT NULL`,
    )
    .pluck()
    .all()

/**
 * Files that came with an import and that no device has opened are lost when the server loses its
 * data.
 */
export const filesOnlyOnServer = (db: Store["db"], devices: readonly Device[]): string[] => {
  const here = new Set(devices.flatMap(device => device.storedFiles()))
  return shownFiles(db).filter(id => !here.has(id))
}

/** Every device must be able to open all files in notes. */
export const missingFiles = async (
  { db }: Store,
  users: readonly User[],
  lost: ReadonlySet<string>,
): Promise<string[]> => {
  const ids = shownFiles(db).filter(id => !lost.has(id))
  const readings = users.flatMap(({ name, data }) =>
    ids.map(async id => {
      const digest = await data.readAsset(id).then(data.sha256Hex, String)
      return digest === id ? [] : [`${name} can't open the file ${id}: ${digest}`]
    }),
  )
  return (await Promise.all(readings)).flat()
}

/**
 * Remembers the versions that users take over, since these disappear from the table of conflicts, and the
 * texts that a device has set aside for another one of its own. Texts that go on from a refused merge or
 * conversion aren't meant, as others had changed the note and the user was told. Must be called before anybody
 * writes.
 */
export const watchVersions = (database: string): void => {
  const db = new Database(database)
  db.exec(`CREATE TABLE taken_versions (row_id TEXT);
    CREATE TRIGGER version_taken AFTER DELETE ON conflicts
    BEGIN INSERT INTO taken_versions VALUES (old.row_id); END;
    CREATE TABLE own_conflicts (row_id TEXT, content TEXT);
    CREATE TRIGGER own_conflict AFTER INSERT ON conflicts
    WHEN new.changes ->> 'content' IS NOT NULL AND EXISTS (SELECT 1 FROM row_writers
      WHERE row_id = new.row_id AND client_id = new.client_id AND other_id IS NULL)
      AND NOT EXISTS (SELECT 1 FROM rejected_changes
      WHERE table_name = 'atomic' AND instr(payload, new.row_id))
    BEGIN INSERT INTO own_conflicts VALUES (new.row_id, new.changes ->> 'content'); END`)
  db.close()
}

/** Both tabs of a device write for one person, so what they write in a line must stay there. */
export const ownConflicts = ({ db }: Store): string[] =>
  db
    .prepare<[], string>(
      "SELECT DISTINCT row_id || ', which only this device has written: ' || content FROM own_conflicts",
    )
    .pluck()
    .all()
    .map(text => `A device's text was set aside in ${text}`)

/**
 * Devices are told of every change that had no full effect, so the server must have a record of it.
 */
export const unrecordedRefusals = ({ db }: Store, refusals: readonly Refusal[]): string[] => {
  const idsIn = (sql: string) => new Set(db.prepare<[], string>(sql).pluck().all())
  const rejected = idsIn("SELECT operation_id FROM rejected_changes")
  const aside = idsIn("SELECT row_id FROM conflicts UNION SELECT row_id FROM taken_versions")
  const spaces = [...idsIn("SELECT id FROM spaces")]
  const isAside = (id: string) =>
    aside.has(id) || spaces.some(spaceId => aside.has(ownIdIn(spaceId, id)))
  return refusals
    .filter(({ operationId, id, status }) =>
      status === "rejected" ? !rejected.has(operationId) : !isAside(id),
    )
    .map(({ operationId, id, status }) => `No record of ${id} in ${operationId}, ${status}`)
}
