/** Where the users' words are: on the server, in an older copy of its data, and on the devices. */
import Database from "better-sqlite3"
import { importClient, restoringClient } from "../../server/history/historyPoints.ts"
import type { Store } from "../../server/store/openStore.ts"
import type { Device } from "./device.ts"
import { importAuthor } from "./fileActions.ts"
import { type WordLives, wordsIn } from "./wordLives.ts"

type Row = Readonly<Record<string, unknown>> & { readonly id: string }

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
  // A user who writes in a returned line, or moves it, keeps all its words, also those that the upload lacks.
  // Likewise with a returned note, whose lines come back when somebody renames it or gives it a date.
  const kept = db
    .prepare<[number, number], string>(
      `SELECT content || ifnull(props, '') FROM blocks JOIN row_writers ON row_id IN (id, object_id)
      WHERE deleted_at IS NULL AND row_writers.version > ?
      UNION ALL SELECT title || properties FROM objects JOIN row_writers ON row_id = id
      WHERE purged_at IS NULL AND row_writers.version > ?`,
    )
    .pluck()
    .all(restoredAt, restoredAt)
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
