/**
 * A note can be merged into another on another device while somebody writes in it. It stays on the
 * screen until the other note is here with its lines. Then the caret goes along: without one, what is
 * typed next would run as commands.
 */

import { treesFromRows } from "#exchange/treesFromRows.ts"
import { resolveRedirect } from "#model/store/outlineState.ts"
import { outlineStore } from "#model/store/outlineStore.ts"
import type { PersistentMap } from "#shared/lib/persistentMap.ts"
import { bodyStreamHasSynced, waitForBodyForever } from "../bodies/bodySubscriptions.ts"
import { endedWriteCount, localEditMarks, replaceTreesQuietly } from "../saving/saveScheduler.ts"
import { dataStore } from "../store/dataStore.ts"
import { keepEqualBlocks } from "./mergeRemoteRows.ts"

/** The notes that stay, by the ones into which they went. */
const kept = new Map<string, string>()

const isWrittenIn = (id: string): boolean => {
  const { editing, panes } = outlineStore.getState()
  return editing !== null && panes.get(editing.pane)?.objectId === id
}

/** What the database knows of merges, without those of which the page shall hear later. */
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

/** The merge was undone meanwhile. */
export const forgetMerge = (id: string): void => {
  kept.delete(id)
}

/** Both have the same lines, which the editor must find in one of them only. */
export const isPartOfMerge = (id: string): boolean =>
  kept.has(id) || [...kept.values()].includes(id)

/** Puts the lines into the outlines of the other note; false while they are not all there. */
const showTarget = async (id: string, target: string): Promise<boolean> => {
  const isSaved = () => [id, target].every(each => localEditMarks(each).blocks.size === 0)
  if (!isSaved() || !bodyStreamHasSynced(target)) return false
  const writes = endedWriteCount()
  const left = await dataStore.readBlocks({ objectId: id })
  const { rows } = await dataStore.readBlocks({ objectId: target })
  if (left.rows.length || !isSaved() || endedWriteCount() !== writes) return false
  const { trees } = outlineStore.getState()
  const found = [...treesFromRows(rows)].map(([key, tree]) => {
    const shown = trees.get(key)
    return [key, shown ? keepEqualBlocks(shown, tree) : tree] as const
  })
  replaceTreesQuietly(new Map(found))
  return true
}

/** Notes whose text has yet to come. */
const awaited = new Set<string>()

interface MergeEnds {
  /** Lets the note go, in the same moment in which the other one is there. */
  readonly letGo: (id: string, target: string) => void
  /** Called when it is worth asking again. */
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
