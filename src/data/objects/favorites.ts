/** The user's favourites: object ids in an order of their own, shared by all devices. */
import { outlineStore, setFavorites } from "#model/store/outlineStore.ts"
import { parseJsonText } from "#shared/lib/parseJsonText.ts"
import { sameValue } from "#shared/lib/sameValue.ts"
import { createWriteJournal, saveLeftValues } from "../saving/leftovers.ts"
import { dataStore } from "../store/dataStore.ts"
import { showSaveFailure } from "./recordChanges.ts"

const setting = { key: "favorites", scope: "space" } as const

/** What is changed here meanwhile is newer and stays. */
export const loadFavorites = async (): Promise<void> => {
  const before = outlineStore.getState().favorites
  const { value } = await dataStore.getSetting(setting)
  const ids = value === null ? [] : parseJsonText(value)
  if (!Array.isArray(ids) || outlineStore.getState().favorites !== before) return
  const stored = ids.filter(id => typeof id === "string")
  if (!sameValue(stored, before)) setFavorites(stored)
}

interface FavoritesChange {
  readonly before: readonly string[]
  readonly after: readonly string[]
}

export const favoritesJournal = createWriteJournal<FavoritesChange>("unwritten-favorites")

/** For the open sequence, once the favourites are loaded. */
export const saveLeftFavorites = (): Promise<boolean> =>
  saveLeftValues(
    favoritesJournal,
    () => outlineStore.getState().favorites,
    ({ after }) => setFavoritesList(after),
  )

/** The same change to a list that another tab has changed since: what that one did stays. */
const rebaseFavorites = (
  { before, after }: FavoritesChange,
  json: string | null,
): readonly string[] => {
  const stored = json === null ? [] : parseJsonText(json)
  if (!Array.isArray(stored) || sameValue(stored, before)) return after
  const added = stored.filter(id => !before.includes(id) && !after.includes(id))
  return [...after.filter(id => stored.includes(id) || !before.includes(id)), ...added]
}

/** Shows the list and writes it. False when it could not be written and was taken back. */
const saveFavorites = async (
  ids: readonly string[],
  written: (change: FavoritesChange, stored: string | null) => readonly string[],
): Promise<boolean> => {
  const before = outlineStore.getState().favorites
  const change = { before, after: ids }
  setFavorites(ids)
  try {
    await favoritesJournal.keepUntilWritten([change], () =>
      dataStore.setSetting({
        ...setting,
        value: stored => JSON.stringify(written(change, stored)),
      }),
    )
    return true
  } catch (error) {
    if (outlineStore.getState().favorites === ids) setFavorites(before)
    showSaveFailure(error)
    // Others may have changed them since.
    await loadFavorites().catch(() => {})
    return false
  }
}

export const setFavoritesList = (ids: readonly string[]): Promise<boolean> =>
  saveFavorites(ids, ({ after }) => after)

export const reorderFavorites = (ids: readonly string[]): Promise<boolean> =>
  saveFavorites(ids, rebaseFavorites)

/** A new favourite comes first. */
export const toggleFavoriteObject = (objectId: string): Promise<boolean> => {
  const { favorites } = outlineStore.getState()
  const others = favorites.filter(id => id !== objectId)
  return reorderFavorites(others.length < favorites.length ? others : [objectId, ...favorites])
}

/** Restored objects return to where they were among those that stayed. */
export const reinsertFavorites = (
  current: readonly string[],
  before: readonly string[],
  restoredIds: Iterable<string>,
): string[] => {
  const restored = new Set(restoredIds)
  const list = [...current]
  for (const [index, id] of before.entries()) {
    if (!restored.has(id) || list.includes(id)) continue
    const above = before.slice(0, index).findLast(other => list.includes(other))
    list.splice(above === undefined ? 0 : list.indexOf(above) + 1, 0, id)
  }
  return list
}
