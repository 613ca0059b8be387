/** The user's favourites: object ids in an order of their own, shared by all devices. */
import type { DataChangeKind } from "#model/store/outlineState.ts"
import { outlineStore, setFavorites } from "#model/store/outlineStore.ts"
import { addDataStep } from "#model/store/undo.ts"
import { parseJsonText } from "#shared/lib/parseJsonText.ts"
import { sameValue } from "#shared/lib/sameValue.ts"
import { dataStore } from "../store/dataStore.ts"
import { showSaveFailure } from "./recordChanges.ts"

const setting = { key: "favorites", scope: "space" } as const

/**
 * Favourites that the user changes while the database is read are newer than the answer, and stay.
 */
export const loadFavorites = async (): Promise<void> => {
  const before = outlineStore.getState().favorites
  const { value } = await dataStore.getSetting(setting)
  const ids = value === null ? [] : parseJsonText(value)
  if (!Array.isArray(ids) || outlineStore.getState().favorites !== before) return
  const stored = ids.filter(id => typeof id === "string")
  if (!sameValue(stored, before)) setFavorites(stored)
}

/** Shows the list and writes it. False when it could not be written and was taken back. */
const saveFavorites = async (
  ids: readonly string[],
  seen?: readonly string[],
): Promise<boolean> => {
  const before = outlineStore.getState().favorites
  setFavorites(ids)
  try {
    await dataStore.setSetting({
      ...setting,
      value: JSON.stringify(ids),
      ...(seen && { seen: JSON.stringify(seen) }),
    })
    return true
  } catch (error) {
    if (outlineStore.getState().favorites === ids) setFavorites(before)
    showSaveFailure(error)
    // Other tabs or devices may have changed the favourites since.
    await loadFavorites().catch(() => {})
    return false
  }
}

export const setFavoritesList = (ids: readonly string[]): Promise<boolean> => saveFavorites(ids)

/** Changes that another tab has made to the list since stay. */
const reorderFavorites = (ids: readonly string[]): Promise<boolean> =>
  saveFavorites(ids, outlineStore.getState().favorites)

export const removeFavorite = (objectId: string): Promise<boolean> =>
  reorderFavorites(outlineStore.getState().favorites.filter(id => id !== objectId))

/** Puts each restored object back below the favourite that stood above it before. */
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

interface StarredState {
  /** The object that became a favourite, was none any more, or got another place. */
  readonly objectId: string
  readonly favorites: readonly string[]
}

const starChange: DataChangeKind<StarredState> = {
  move(_, { objectId, favorites }) {
    const now = outlineStore.getState().favorites
    const others = now.filter(id => id !== objectId)
    const next = favorites.includes(objectId)
      ? reinsertFavorites(others, favorites, [objectId])
      : others
    if (sameValue(next, now)) return "noLongerFits"
    void reorderFavorites(next)
    return "done"
  },
}

/** By the user's hand, as a step of undo. */
export const moveFavorite = (objectId: string, next: readonly string[]): Promise<boolean> => {
  const [undo, redo] = [outlineStore.getState().favorites, next].map(favorites => ({
    objectId,
    favorites,
  }))
  addDataStep(objectId, { kind: starChange, undo: undo!, redo: redo! })
  return reorderFavorites(next)
}

/** A new favourite comes first. */
export const toggleFavoriteObject = (objectId: string): Promise<boolean> => {
  const { favorites } = outlineStore.getState()
  const others = favorites.filter(id => id !== objectId)
  return moveFavorite(
    objectId,
    others.length < favorites.length ? others : [objectId, ...favorites],
  )
}
