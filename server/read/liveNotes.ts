import type { TitleOf } from "#model/content/contentText.ts"
import type { Account } from "../accounts/accounts.ts"
import type { TakeBreak } from "../fairness/turns.ts"
import { perStore, type Store } from "../store/openStore.ts"

/** The account whose notes are read. */
export interface Reader {
  readonly store: Store
  readonly account: Account
  /** Called again and again, so that long reading goes on in turns with that of other accounts. */
  readonly takeBreak: TakeBreak
}

/** An object of the account that is neither deleted nor in the trash. */
export interface LiveNote {
  readonly id: string
  readonly title: string
  readonly class_id: string
}

interface StoredNote extends LiveNote {
  readonly place: number
  readonly updated_at: string
}

/** The number of notes that are read at a time. Other requests are answered in between. */
const pieceNotes = 1000

/** In bytes. Longer names are left out: thousands of them would take all memory. */
const longestName = 10_000

const shortOnly = (column: string) =>
  `iif(octet_length(${column}) > ${longestName}, '', ${column}) AS ${column}`

const statements = perStore(({ db }) => ({
  spaces: db.prepare<[string], string>("SELECT id FROM spaces WHERE created_by = ?").pluck(),
  notes: db.prepare<[string, number], StoredNote>(
    `SELECT rowid AS place, id, ${shortOnly("title")}, ${shortOnly("class_id")}, updated_at
     FROM objects INDEXED BY objects_space
     WHERE space_id = ? AND rowid > ? AND deleted_at IS NULL AND purged_at IS NULL
     ORDER BY rowid LIMIT ${pieceNotes}`,
  ),
}))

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

/** All notes of the account, the last edited first. */
export const liveNotesOf = async ({
  store,
  account,
  takeBreak,
}: Reader): Promise<readonly LiveNote[]> => {
  const sql = statements(store)
  const pieces: StoredNote[][] = []
  for (const spaceId of sql.spaces.all(account.id)) {
    for (let piece = sql.notes.all(spaceId, 0); piece.length > 0; ) {
      const last = piece.at(-1)!.place
      pieces.push(piece.sort(byLastEdit))
      await takeBreak()
      piece = sql.notes.all(spaceId, last)
    }
  }
  return mergeSorted(pieces, takeBreak)
}

/** Returns a function that finds the title of a note by its id. */
export const titlesOf = async (
  { takeBreak }: Reader,
  notes: readonly LiveNote[],
): Promise<TitleOf> => {
  const titles = new Map<string, string>()
  for (const [at, { id, title }] of notes.entries()) {
    if (at % pieceNotes === 0) await takeBreak()
    titles.set(id, title)
  }
  return id => titles.get(id)
}

export const chosenNotes = async (
  reader: Reader,
  ids: readonly string[],
): Promise<readonly LiveNote[]> => {
  const wanted = new Set(ids)
  return (await liveNotesOf(reader)).filter(({ id }) => wanted.has(id))
}
