/** Blocks that are shown by reference, in notes that need not be loaded. */

import { type BlockRow, blockFromRow } from "#exchange/rowMappers.ts"
import { livingNote, type NamedPlace, type ReferencedBlock } from "#model/store/outlineState.ts"
import { outlineStore, setRefBlocks } from "#model/store/outlineStore.ts"
import { sameValue } from "#shared/lib/sameValue.ts"
import { bodyStreamHasSynced } from "../bodies/bodySubscriptions.ts"
import { createdHereNotBack } from "../sync/syncDatabase.ts"
import { placesOfBlocks } from "./blockRows.ts"
import { dataStore } from "./dataStore.ts"
import { takeTurn } from "./requestQueue.ts"
import { idList, inIds, readBlockRows } from "./rowReads.ts"

const loading = new Map<string, Promise<void>>()

/** Blocks whose notes could not be had when they were asked for, with the ids of these notes. */
const awaited = new Map<string, string>()

const referencedBlock = (row: BlockRow): ReferencedBlock => {
  const { content, kind, props } = blockFromRow(row)
  return { objectId: row.object_id, content, kind, props }
}

/** Puts them into the outline store. */
export const loadRefBlocks = async (blockIds: Iterable<string>): Promise<void> => {
  const asked = [...new Set(blockIds)]
  const ids = asked.filter(id => !loading.has(id))
  const load = ids.length ? fetchRefBlocks(ids) : undefined
  if (load) for (const id of ids) loading.set(id, load)
  await Promise.all(asked.map(id => loading.get(id)))
}

/** As `livingNote`, also for a block that only the database or the server knows. */
export const findLivingNote = async ({
  objectId,
  blockId,
}: NamedPlace): Promise<string | undefined> => {
  const find = (place: NamedPlace) => livingNote(outlineStore.getState(), place)
  if (blockId && !find({ blockId })) {
    await loadRefBlocks([blockId])
    // A note that is still on its way here says so itself.
    return find({ blockId }) ?? find({ objectId: awaited.get(blockId) }) ?? find({ objectId })
  }
  return find({ objectId, blockId })
}

/** For what is drawn: a reference that cannot be had stays as it is. */
export const showRefBlock = (id: string): void => {
  loadRefBlocks([id]).catch(() => {})
}

const fetchRefBlocks = async (ids: readonly string[]): Promise<void> => {
  try {
    const { rows, pending = [] } = await dataStore.getBlocks({ ids })
    const found = new Map<string, ReferencedBlock | null | undefined>(ids.map(id => [id, null]))
    for (const { id, objectId } of pending) {
      awaited.set(id, objectId)
      found.set(id, outlineStore.getState().refBlocks.get(id) ?? undefined)
    }
    for (const row of rows) found.set(row.id, referencedBlock(row))
    setRefBlocks(found)
  } finally {
    for (const id of ids) loading.delete(id)
  }
}

/** For other notes a missing block says nothing. */
const isNoteHere = async (objectId: string): Promise<boolean> =>
  bodyStreamHasSynced(objectId) || createdHereNotBack(objectId)

/** To be called when blocks have changed: nothing else follows those of notes that aren't loaded. */
export const refreshRefBlocks = async (): Promise<void> => {
  const { refBlocks } = outlineStore.getState()
  const ids = [...new Set([...refBlocks.keys(), ...awaited.keys()])]
  if (!ids.length) return
  const rows = await takeTurn(() => readBlockRows(`b.id ${inIds}`, [idList(ids)]))
  const found = new Map<string, ReferencedBlock | null>(
    rows.map(row => [row.id, referencedBlock(row)]),
  )
  const noteOf = (id: string) => refBlocks.get(id)?.objectId ?? awaited.get(id)
  for (const id of ids) {
    const objectId = noteOf(id)
    if (!found.has(id) && objectId && (await isNoteHere(objectId))) found.set(id, null)
  }

  for (const [id, block] of found) {
    awaited.delete(id)
    if (sameValue(block, refBlocks.get(id))) found.delete(id)
  }
  if (found.size) setRefBlocks(found)
}

/** To be called when references have changed: only they tell in which note a new device finds a block. */
export const findMissingRefBlocks = async (): Promise<void> => {
  const { refBlocks } = outlineStore.getState()
  const missing = [...refBlocks].flatMap(([id, block]) => (block ? [] : [id]))
  if (!missing.length) return
  const places = await placesOfBlocks(missing)
  await loadRefBlocks(
    places.flatMap(({ id, objectId }) => (bodyStreamHasSynced(objectId) ? [] : [id])),
  )
}
