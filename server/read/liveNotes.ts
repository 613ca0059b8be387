/**
 * The notes of an account, for the questions about them. What several questions read alike is read once, and long
 * titles stay on the disk but for their beginning.
 */
import type { TitleOf } from "#model/content/contentText.ts"
import type { Account } from "../accounts/accounts.ts"
import { inRoom, memoryFor, type Room } from "../fairness/memoryBudget.ts"
import type { TakeBreak } from "../fairness/turns.ts"
import { type SqlValue, spaceBucket } from "../store/buckets.ts"
import { perStore, type Store } from "../store/openStore.ts"

/** An object of the account that is neither deleted nor in the trash. */
export interface LiveNote {
  readonly id: string
  /** The title, or its beginning: see `wholeTitle`. */
  readonly title: string
  readonly class_id: string
}

interface NoteList {
  /** The last edited first. */
  readonly notes: readonly LiveNote[]
  /** Finds the title of a note by its id, or the beginning of the title. */
  readonly titleOf: TitleOf
}

/** The account whose notes are read. */
export interface Reader {
  readonly store: Store
  readonly account: Account
  /** Called again and again, so that long reading goes on in turns with that of other accounts. */
  readonly takeBreak: TakeBreak
  /** For what the reader holds in memory. */
  readonly room: Room
  readonly list: () => Promise<NoteList>
}

interface StoredNote extends LiveNote {
  readonly place: number
  readonly updated_at: string
}

/** The number of notes that are read at a time. Other requests are answered in between. */
const pieceNotes = 1000

/** The part of a title that is kept in memory, in characters. */
const keptTitle = 500

/** In bytes. Longer titles are read one by one, since a thousand of them would keep others waiting. */
const longTitle = 10_000

/** In bytes. The ids of types are shorter. */
const longestClass = 200

/** What a note takes beside its title, in bytes. */
const noteBytes = 250

const statements = perStore(({ db }) => ({
  spaces: db.prepare<[string], string>("SELECT id FROM spaces WHERE created_by = ?").pluck(),
  notes: db.prepare<[string, number], Omit<StoredNote, "title"> & { title: string | null }>(
    `SELECT rowid AS place, id, updated_at,
       iif(octet_length(title) > ${longTitle}, NULL, substr(title, 1, ${keptTitle})) AS title,
       iif(octet_length(class_id) > ${longestClass}, '', class_id) AS class_id
     FROM objects INDEXED BY objects_space
     WHERE space_id = ? AND rowid > ? AND deleted_at IS NULL AND purged_at IS NULL
     ORDER BY rowid LIMIT ${pieceNotes}`,
  ),
  beginning: db
    .prepare<[string, SqlValue], string>(
      `SELECT substr(title, 1, ${keptTitle}) FROM objects WHERE id = ? AND space_id = ?`,
    )
    .pluck(),
  title: db.prepare<[string], string>("SELECT title FROM objects WHERE id = ?").pluck(),
}))

/** Returns a function that finds the beginnings of titles in a space. A line can have thousands of links to one note. */
export const titleReader = (store: Store, spaceId: SqlValue): TitleOf => {
  const known = new Map<string, string | undefined>()
  return id => {
    if (!known.has(id)) known.set(id, statements(store).beginning.get(id, spaceId))
    return known.get(id)
  }
}

export const wholeTitle = (store: Store, { id, title }: LiveNote): string =>
  title.length < keptTitle ? title : (statements(store).title.get(id) ?? title)

const byLastEdit = (a: StoredNote, b: StoredNote): number =>
  a.updated_at > b.updated_at || (a.updated_at === b.updated_at && a.id < b.id) ? -1 : 1

/** Merges sorted lists. Sorting a hundred thousand notes at once would keep other requests waiting. */
const mergeSorted = async (
  lists: StoredNote[][],
  takeBreak: TakeBreak,
): Promise<readonly StoredNote[]> => {
  while (lists.length > 1) {
    const [a, b] = lists.splice(0, 2) as [StoredNote[], StoredNote[]]
    const merged: StoredNote[] = []
    let taken = 0
    for (const note of a) {
      while (taken < b.length && byLastEdit(b[taken]!, note) < 0) merged.push(b[taken++]!)
      merged.push(note)
      if (merged.length % 1000 === 0) await takeBreak()
    }
    while (taken < b.length) merged.push(b[taken++]!)
    lists.push(merged)
  }
  return lists[0] ?? []
}

const readList = async (
  { store, takeBreak }: Pick<Reader, "store" | "takeBreak">,
  spaces: readonly string[],
  room: Room,
): Promise<NoteList> => {
  const sql = statements(store)
  const pieces: StoredNote[][] = []
  const titles = new Map<string, string>()
  for (const spaceId of spaces) {
    for (let rows = sql.notes.all(spaceId, 0); rows.length > 0; ) {
      const piece: StoredNote[] = []
      for (const row of rows) {
        const title = row.title ?? sql.beginning.get(row.id, spaceId) ?? ""
        if (row.title === null) await takeBreak()
        room.need(noteBytes + 2 * title.length)
        piece.push({ ...row, title })
        titles.set(row.id, title)
      }
      pieces.push(piece.sort(byLastEdit))
      await takeBreak()
      rows = sql.notes.all(spaceId, rows.at(-1)!.place)
    }
  }
  return { notes: await mergeSorted(pieces, takeBreak), titleOf: id => titles.get(id) }
}

interface SharedList {
  readonly list: Promise<NoteList>
  readonly room: Room
  readonly buckets: readonly string[]
  readers: number
}

/** The lists that are being read or used, by account id. A list is dropped as soon as a note changes. */
const listsOf = perStore((store: Store) => {
  const lists = new Map<string, SharedList>()
  store.onCommit(changed => {
    for (const [accountId, { buckets }] of lists) {
      if (buckets.some(bucket => changed.has(bucket))) lists.delete(accountId)
    }
  })
  return lists
})

const joinList = (reader: Omit<Reader, "list">): SharedList => {
  const { store, account } = reader
  const lists = listsOf(store)
  const known = lists.get(account.id)
  if (known) return known
  const spaces = statements(store).spaces.all(account.id)
  const owner = reader.room.ownerId
  const room = memoryFor.reading.open(owner)
  const read = async (memory: Room) => {
    const notes = await readList(reader, spaces, memory)
    return { notes, bytes: memory.bytes }
  }
  const list = inRoom({ part: "reading", owner }, read).then(({ notes, bytes }) => {
    room.need(bytes)
    return notes
  })
  // The readers hear of an error, and read a new list when they begin again.
  list.catch(() => {
    if (lists.get(account.id)?.list === list) lists.delete(account.id)
  })
  const shared = { list, room, buckets: spaces.map(spaceBucket), readers: 0 }
  lists.set(account.id, shared)
  return shared
}

/** Reads an account's notes for a question, together with others that are answered at the same time. */
export const readNotes = async <T>(
  reader: Omit<Reader, "list">,
  read: (reader: Reader) => T | Promise<T>,
): Promise<T> => {
  let joined: SharedList | undefined
  const list = () => {
    if (!joined) (joined = joinList(reader)).readers++
    return joined.list
  }
  try {
    return await read({ ...reader, list })
  } finally {
    if (joined && --joined.readers === 0) {
      joined.room.close()
      const lists = listsOf(reader.store)
      if (lists.get(reader.account.id) === joined) lists.delete(reader.account.id)
    }
  }
}

export const chosenNotes = async (
  { list }: Reader,
  ids: readonly string[],
): Promise<readonly LiveNote[]> => {
  const wanted = new Set(ids)
  return (await list()).notes.filter(({ id }) => wanted.has(id))
}
