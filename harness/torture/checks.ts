/** What must be true in the end, when all devices are online and nobody is writing. */

import Database from "better-sqlite3"
import { blockToRow } from "#exchange/rowMappers.ts"
import { incompleteExport } from "#exchange/serverTerms.ts"
import { syncedTables } from "#exchange/syncedTables.ts"
import { treesFromRows } from "#exchange/treesFromRows.ts"
import type { Block, BlockTree } from "#model/blocks/block.ts"
import { childrenOf, walkBlocks } from "#model/blocks/treeReading.ts"
import { tableText } from "#model/kinds/table.ts"
import { classIds } from "#model/objects/builtinClasses.ts"
import { sameValue } from "#shared/lib/sameValue.ts"
import { importClient, restoringClient } from "../../server/history/historyPoints.ts"
import type { Store } from "../../server/store/openStore.ts"
import type { Device, Refusal } from "./device.ts"
import { importAuthor } from "./fileActions.ts"
import type { User } from "./user.ts"
import { type WordLives, wordsIn } from "./wordLives.ts"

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

export const failedPackages = ({ db }: Store, wasRestored: boolean): string[] =>
  db
    .prepare<[], string>(
      `SELECT 'import ' || id || ': ' || error FROM import_jobs WHERE error IS NOT NULL
      UNION SELECT 'export ' || id || ': ' || error FROM export_jobs
      WHERE error IS NOT NULL AND error <> '${incompleteExport}'`,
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
 * All places where a word can still be found, including versions that were set aside or refused.
 */
const living = [
  `SELECT content || ifnull(props, '') FROM blocks WHERE deleted_at IS NULL`,
  `SELECT title || properties FROM objects WHERE purged_at IS NULL`,
  // Deleted classes count, since the first note that uses such a class restores it.
  `SELECT definition FROM object_classes`,
]

/**
 * As `living`, but without the trash. Notes that were deleted for good return there with the copy,
 * and may have the only copy of a word.
 */
const shown = [
  `SELECT content || ifnull(props, '') FROM blocks JOIN objects ON objects.id = object_id
  WHERE ifnull(blocks.deleted_at, objects.deleted_at) IS NULL AND purged_at IS NULL`,
  `SELECT title || properties FROM objects WHERE ifnull(deleted_at, purged_at) IS NULL`,
  `SELECT definition FROM object_classes`,
]

/** Texts that only the server keeps once the device has its answer. */
const setAside = [`SELECT changes FROM conflicts`, `SELECT payload FROM rejected_changes`]

/**
 * Texts that somebody has replaced by an earlier or another version. A restored server learns of
 * that from a device that had received the new version.
 */
const replaced = `SELECT before FROM history_rows JOIN history_points ON id = point_id
  WHERE before IS NOT NULL AND (client_id = 'history' OR client_id LIKE '%-received')`

/** A later version of an imported file takes the place of its earlier lines, but not of what people wrote. */
const replacedByImport = `SELECT before FROM history_rows JOIN history_points ON id = point_id
  WHERE before IS NOT NULL AND client_id = '${importClient}'`

/** Words of packages whose import nobody has confirmed. */
const unimported = ({ db }: Store, words: readonly string[]): string[] => {
  const done = db.prepare<[], string>("SELECT file_name FROM import_jobs WHERE status = 'done'")
  const imported = wordsIn(done.pluck().all().join())
  return words.filter(word => word.startsWith(`‹${importAuthor}.`) && !imported.includes(word))
}

const textIn = (db: Store["db"], queries: readonly string[]): string =>
  queries.flatMap(sql => db.prepare<[], string>(sql).pluck().all()).join("\n")

export const lostWords = (store: Store, lives: WordLives): string[] => {
  lives.letGo(unimported(store, lives.expected()), "was never imported")
  const all = textIn(store.db, [...living, ...setAside, replaced])
  const reimported = textIn(store.db, [replacedByImport])
  const isReimported = (word: string) =>
    word.startsWith(`‹${importAuthor}.`) && reimported.includes(word)
  return lives.expected().filter(word => !all.includes(word) && !isReimported(word))
}

/**
 * Words that are lost with the server's data, since neither the copy nor a device has them. A
 * replaced text is only in the server's history, and the devices replace it again if the copy still
 * shows it.
 */
export const onlyOnServer = (
  db: Store["db"],
  copy: Store["db"],
  devices: readonly Device[],
  lives: WordLives,
): string[] => {
  const [there, aside, past] = [living, setAside, [replaced]].map(queries => textIn(db, queries))
  const copied = textIn(copy, [...living, ...setAside])
  const here = [copied, ...devices.map(device => device.storedText())].join("\n")
  const received = [copied, ...devices.map(device => device.receivedText())].join("\n")
  return lives.expected().filter(word => {
    if (there!.includes(word)) return !here.includes(word)
    return aside!.includes(word) ? !received.includes(word) : past!.includes(word)
  })
}

/** How often each word appears. */
type Places = ReadonlyMap<string, number>

const countWords = (text: string): Places => {
  const places = new Map<string, number>()
  for (const word of wordsIn(text)) places.set(word, (places.get(word) ?? 0) + 1)
  return places
}

/**
 * Changes since the copy in notes that devices have dropped, or not received since. Nobody knows of
 * these changes after the restore.
 */
const changedUnseen = (db: Store["db"], copy: Store["db"], devices: readonly Device[]): string => {
  const sql = "SELECT id, content || ifnull(props, '') AS text FROM blocks WHERE deleted_at IS NULL"
  const read = (store: Store["db"]) => store.prepare<[], Row & { readonly text: string }>(sql).all()
  const known = new Set(devices.flatMap(device => device.storedLines()))
  const there = new Map(read(db).map(({ id, text }) => [id, text]))
  return read(copy)
    .filter(({ id, text }) => {
      const later = there.get(id) ?? text
      return later !== text && !known.has(id + later)
    })
    .map(({ text }) => text)
    .join()
}

/**
 * How often the words must appear after a restore, with 0 for those that only the copy still has.
 * Skips words about which a device has other or unsent changes. Words in `returned`, from an
 * earlier restore, keep their number.
 */
export const settledPlaces = (
  db: Store["db"],
  copy: Store["db"],
  devices: readonly Device[],
  returned: Places,
): Places => {
  const there = countWords(textIn(db, living))
  const here = devices.map(device => countWords(device.storedText()))
  const all = new Set([...there.keys(), ...countWords(textIn(copy, living)).keys()])
  // When a user restores an earlier version, the server writes it. What was removed by that returns
  // with the copy.
  const takenAway = textIn(db, [
    `SELECT before FROM history_rows JOIN history_points ON history_points.id = point_id
    WHERE client_id = '${restoringClient}'`,
  ])
  const unseen = changedUnseen(db, copy, devices)
  const places = countWords(textIn(db, shown))
  // Writing in a note that somebody has just moved to the trash restores it.
  const isInTrash = (word: string) => places.get(word) !== there.get(word)
  const isSettled = (word: string) =>
    !word.startsWith(`‹${importAuthor}.`) &&
    !isInTrash(word) &&
    !takenAway.includes(word) &&
    !unseen.includes(word) &&
    here.every(words => (words.get(word) ?? 0) <= (there.get(word) ?? 0))
  const countOf = (word: string) => returned.get(word) ?? places.get(word) ?? 0
  return new Map([...all].filter(isSettled).map(word => [word, countOf(word)]))
}

/** The server's latest version. Edits after a restore have later ones, and rows that come back don't. */
export const latestVersion = (db: Store["db"]): number =>
  db.prepare<[], number | null>("SELECT max(version) FROM versions").pluck().get() ?? 0

/**
 * Words that appear more often than in `places`, although nobody has written them since the
 * restore.
 */
export const returnedWords = (
  db: Store["db"],
  places: Places,
  writtenSince: ReadonlySet<string>,
  restoredAt: number,
): Places => {
  const now = countWords(textIn(db, shown))
  // A user who writes in a returned line, or moves it, keeps all its words, also those that the
  // upload lacks.
  const kept = db
    .prepare<[number], string>(
      `SELECT content || ifnull(props, '') FROM blocks JOIN row_writers ON row_id = id
      WHERE deleted_at IS NULL AND row_writers.version > ?`,
    )
    .pluck()
    .all(restoredAt)
    .join("\n")
  const hasReturned = ([word, count]: readonly [string, number]) =>
    (now.get(word) ?? 0) > count && !writtenSince.has(word) && !kept.includes(word)
  return new Map([...places].filter(hasReturned))
}

interface PastVersion {
  readonly version: number
  readonly client_id: string
  readonly kind: string
  readonly ended_at: string
}

/** What happened to the block or object with the word, as far as the server knows. */
export const serverAccount = ({ db }: Store, word: string): string => {
  const lines = ["What the server knows of it:"]
  const sql = `SELECT 'blocks' AS name, id FROM blocks WHERE instr(content || ifnull(props, ''), @word) > 0
    UNION SELECT 'objects', id FROM objects WHERE instr(title || properties, @word) > 0
    UNION SELECT 'classes', id FROM object_classes WHERE instr(definition, @word) > 0
    UNION SELECT 'past', row_id FROM history_rows WHERE instr(before, @word) > 0`
  const found = db.prepare<[{ word: string }], Row & { readonly name: string }>(sql).all({ word })
  const rowsOf = (id: unknown) =>
    (["blocks", "objects", "object_classes"] as const).flatMap(table =>
      db.prepare<[unknown], Row>(`SELECT * FROM ${table} WHERE id = ?`).all(id),
    )
  for (const id of new Set(found.map(row => row.id))) {
    const versions = db
      .prepare<[string], PastVersion>(
        `SELECT version, client_id, kind, ended_at FROM history_rows
        JOIN history_points ON id = point_id WHERE row_id = ? ORDER BY version`,
      )
      .all(id)
    for (const { version, client_id: client, kind, ended_at: at } of versions) {
      lines.push(`  version ${version} of ${id}: ${kind} by ${client || "the server"} at ${at}`)
    }
    for (const row of rowsOf(id)) {
      lines.push(`  now ${JSON.stringify(row)}`)
      for (const object of rowsOf(row.object_id)) lines.push(`  in ${JSON.stringify(object)}`)
    }
  }
  return lines.join("\n")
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
 * All texts that the server shows or could show again without a user's doing. These are also deleted lines that
 * a device still has: if it edits one, the line comes back with the text that it had at last.
 */
export const serverText = (database: string, devices: readonly Device[]): string => {
  const db = new Database(database, { readonly: true })
  const onDevices = devices.flatMap(device => device.storedLines()).map(line => line.slice(0, 36))
  const deleted = db
    .prepare<[string], string>(
      `SELECT content || ifnull(props, '') FROM blocks
      WHERE deleted_at IS NOT NULL AND id IN (SELECT value FROM json_each(?))`,
    )
    .pluck()
    .all(JSON.stringify(onDevices))
  const text = textIn(db, [...living, ...setAside])
  db.close()
  return [text, ...deleted].join("\n")
}

/** Words that had been gone before a device crashed. */
export const dugUpWords = ({ db }: Store, lives: WordLives): string[] => {
  const there = new Set(wordsIn(textIn(db, living)))
  const isImported = (word: string) => word.startsWith(`‹${importAuthor}.`)
  return [...lives.buried()].filter(word => there.has(word) && !isImported(word))
}

/**
 * Devices are told of every change that had no full effect, so the server must have a record of it.
 */
export const unrecordedRefusals = ({ db }: Store, refusals: readonly Refusal[]): string[] => {
  const idsIn = (sql: string) => new Set(db.prepare<[], string>(sql).pluck().all())
  const rejected = idsIn("SELECT operation_id FROM rejected_changes")
  const aside = idsIn("SELECT row_id FROM conflicts UNION SELECT row_id FROM taken_versions")
  return refusals
    .filter(({ operationId, id, status }) =>
      status === "rejected" ? !rejected.has(operationId) : !aside.has(id),
    )
    .map(({ operationId, id, status }) => `No record of ${id} in ${operationId}, ${status}`)
}
