/**
 * A note may be merged into another one on another device while the user writes in it. This page
 * then keeps showing the old note until the other one is here with all lines, and moves the caret
 * there. If the caret were lost, the next letters would run as commands.
 */

import { treesFromRows } from "#exchange/treesFromRows.ts"
import { resolveRedirect } from "#model/store/outlineState.ts"
import { outlineStore } from "#model/store/outlineStore.ts"
import type { PersistentMap } from "#shared/lib/persistentMap.ts"
import { bodyStreamHasSynced, waitForBodyForever } from "../bodies/bodySubscriptions.ts"
import { replaceTreesQuietly, storedVersion, unsavedEdits } from "../saving/saveScheduler.ts"
import { dataStore } from "../store/dataStore.ts"
import { keepEqualBlocks } from "./mergeRemoteRows.ts"

/** Merged notes that are still shown, each with the note that it went into. */
const kept = new Map<string, string>()

const isWrittenIn = (id: string): boolean => {
  const { editing, panes } = outlineStore.getState()
  return editing !== null && panes.get(editing.pane)?.objectId === id
}

/** The redirects of the database without those of notes that the user is writing in. */
export const redirectsForNow = (stored: PersistentMap<string>): PersistentMap<string> => {
  const { objects, redirects } = outlineStore.getState()
  const next = stored.edit()
  for (const id of stored.keys()) {
    if (redirects.has(id) || !objects.has(id) || !isWrittenIn(id)) continue
    kept.set(id, resolveRedirect(id, stored))
    next.delete(id)
  }
  return next.finish()
}

export const isKeptForNow = (id: string): boolean => kept.has(id)

export const areNotesKept = (): boolean => kept.size > 0

/** Called when the merge has been undone. */
export const forgetMerge = (id: string): void => {
  kept.delete(id)
}

/**
 * During the change both notes have the same lines, and the editor must find each line only once.
 */
export const isPartOfMerge = (id: string): boolean =>
  kept.has(id) || [...kept.values()].includes(id)

/** Loads the lines of the other note. False while some of them are missing or unsaved. */
const showTarget = async (id: string, target: string): Promise<boolean> => {
  const isSaved = () => [id, target].every(each => unsavedEdits(each).blocks.size === 0)
  if (!isSaved() || !bodyStreamHasSynced(target)) return false
  const writes = storedVersion()
  const old = await dataStore.readBlocks({ objectId: id })
  const { rows } = await dataStore.readBlocks({ objectId: target })
  if (old.rows.length || !isSaved() || storedVersion() !== writes) return false
  const { trees } = outlineStore.getState()
  const found = [...treesFromRows(rows)].map(([key, tree]) => {
    const shown = trees.get(key)
    return [key, shown ? keepEqualBlocks(shown, tree) : tree] as const
  })
  replaceTreesQuietly(new Map(found))
  return true
}

/** Notes whose text is being waited for. */
const awaited = new Set<string>()

interface MergeEnds {
  /** Removes the merged note, at the moment when the other one is ready. */
  readonly letGo: (id: string, target: string) => void
  /** Called when it is time to call `endMerges` again. */
  readonly later: () => void
}

export const endMerges = async ({ letGo, later }: MergeEnds): Promise<void> => {
  for (const [id, target] of kept) {
    if (!isWrittenIn(id) || (await showTarget(id, target))) {
      kept.delete(id)
      letGo(id, target)
    } else if (!bodyStreamHasSynced(target) && !awaited.has(target)) {
      awaited.add(target)
      void waitForBodyForever(target).then(() => {
        awaited.delete(target)
        later()
      })
    }
  }
}
