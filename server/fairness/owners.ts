/**
 * Who has a turn, or a part of the memory. That is an account, but all accounts from one address that have no notes
 * yet count as one: anybody can make hundreds of them.
 */
import { perStore, type Store } from "../store/openStore.ts"

const accountsOf = perStore(({ db }) => ({
  /** The accounts that have notes. */
  withNotes: new Set<string>(),
  /** The addresses from which the others came last. */
  addresses: new Map<string, string>(),
  note: db.prepare<[string]>(
    `SELECT 1 FROM spaces JOIN objects ON space_id = spaces.id AND objects.id <> home_object_id
     WHERE created_by = ? LIMIT 1`,
  ),
}))

export const ownerOf = (store: Store, accountId: string): string => {
  const { withNotes, addresses, note } = accountsOf(store)
  if (withNotes.has(accountId)) return accountId
  if (!note.get(accountId)) return `new from ${addresses.get(accountId) ?? "anywhere"}`
  withNotes.add(accountId)
  addresses.delete(accountId)
  return accountId
}

/** Remembers the address of an account, and returns `ownerOf` the account. */
export const ownerAt = (store: Store, accountId: string, address: string): string => {
  const { withNotes, addresses } = accountsOf(store)
  // A copy, since a part of a text keeps all of it in memory: here the request's head.
  if (!withNotes.has(accountId)) addresses.set(accountId, structuredClone(address))
  return ownerOf(store, accountId)
}
