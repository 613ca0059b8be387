/**
 * Who has a turn, or a part of the memory. That is an account at the site from which it came last, since sites come
 * first: anybody can make hundreds of accounts. All accounts of a site that have no notes yet count as one.
 */
import { perStore, type Store } from "../store/openStore.ts"

const accountsOf = perStore(({ db }) => ({
  withNotes: new Set<string>(),
  /** The sites from which the accounts came last. */
  sites: new Map<string, string>(),
  note: db.prepare<[string]>(
    `SELECT 1 FROM spaces JOIN objects ON space_id = spaces.id AND objects.id <> home_object_id
     WHERE created_by = ? LIMIT 1`,
  ),
}))

/** The site of an owner. Whoever has no account is a site. */
export const siteOfOwner = (owner: string): string => owner.slice(owner.indexOf(" ") + 1)

/**
 * The owner of an account's work. Accounts that haven't come since the server started, but have imports and exports
 * that go on, share a site.
 */
export const ownerOf = (store: Store, accountId: string): string => {
  const { withNotes, sites, note } = accountsOf(store)
  if (!withNotes.has(accountId) && note.get(accountId)) withNotes.add(accountId)
  return `${withNotes.has(accountId) ? accountId : "new"} ${sites.get(accountId) ?? "unknown"}`
}

/** Remembers the site of an account, and returns `ownerOf` the account. */
export const ownerAt = (store: Store, accountId: string, site: string): string => {
  const { sites } = accountsOf(store)
  // A copy, since a part of a text keeps all of it in memory: here the request's head.
  if (sites.get(accountId) !== site) sites.set(accountId, structuredClone(site))
  return ownerOf(store, accountId)
}
