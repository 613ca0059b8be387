import type { TitleOf } from "#model/content/contentText.ts"
import type { Account } from "../accounts/accounts.ts"
import type { Store } from "../store/openStore.ts"
import { perStore } from "../store/perStore.ts"

/** Whose notes are read, and from where. */
export interface Reader {
  readonly store: Store
  readonly account: Account
}

/** An object that is neither in the trash nor deleted, in a space of the reader's. */
export interface LiveNote {
  readonly id: string
  readonly title: string
  readonly class_id: string
}

const selectNotes = perStore(({ db }) =>
  db.prepare<[string], LiveNote>(
    `SELECT id, title, class_id FROM objects
     WHERE space_id IN (SELECT id FROM spaces WHERE created_by = ?)
       AND deleted_at IS NULL AND purged_at IS NULL
     ORDER BY updated_at DESC, id`,
  ),
)

/** The last edited first. */
export const liveNotesOf = ({ store, account }: Reader): LiveNote[] =>
  selectNotes(store).all(account.id)

/** For links between the notes, which show the titles. */
export const titlesOf = (notes: readonly LiveNote[]): TitleOf => {
  const titles = new Map(notes.map(({ id, title }) => [id, title]))
  return id => titles.get(id)
}

export const chosenNotes = (reader: Reader, ids: readonly string[]): LiveNote[] => {
  const wanted = new Set(ids)
  return liveNotesOf(reader).filter(({ id }) => wanted.has(id))
}
