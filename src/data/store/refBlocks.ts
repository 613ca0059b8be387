/** Blocks that are shown by reference, in notes that need not be loaded. */

import { type BlockRow, blockFromRow } from "#exchange/rowMappers.ts"
import { livingNote, type NamedPlace, type ReferencedBlock } from "#model/store/outlineState.ts"
import { outlineStore, setRefBlocks } from "#model/store/outlineStore.ts"
import { endsWithin } from "#shared/lib/pause.ts"
import { sameValue } from "#shared/lib/sameValue.ts"
import { bodyStreamHasSynced } from "../bodies/bodySubscriptions.ts"
import { isUnconfirmedNote } from "../sync/syncDatabase.ts"
import { placesOfBlocks } from "./blockRows.ts"
import { dataStore } from "./dataStore.ts"
import { takeTurn } from "./requestQueue.ts"
import { idList, inIds, readBlockRows } from "./rowReads.ts"

const loading = new Map<string, Promise<void>>()

/**
 * Blocks that were asked for and whose notes could not be fetched, each with the id of its note.
 */
const awaited = new Map<string, string>()

const referencedBlock = (row: BlockRow): ReferencedBlock => {
  const { content, kind, props } = blockFromRow(row)
  return { objectId: row.object_id, content, kind, props }
}

/** Loads the blocks into the outline store. */
export const loadRefBlocks = async (blockIds: Iterable<string>): Promise<void> => {
  const asked = [...new Set(blockIds)]
  const ids = asked.filter(id => !loading.has(id))
  const load = ids.length ? fetchRefBlocks(ids) : undefined
  if (load) for (const id of ids) loading.set(id, load)
  await Promise.all(asked.map(id => loading.get(id)))
}

/** For this long a link waits for its line. Then the note opens, even if the line is still to come. */
export const longestSearchMs = 150

/**
 * As `livingNote`, but also looks in the database and asks the server. If nothing but the block is
 * given, a reference to it soon names the note, and its page says what is still on its way here.
 */
export const findLivingNote = async ({
  objectId,
  blockId,
}: NamedPlace): Promise<string | undefined> => {
  const find = (place: NamedPlace) => livingNote(outlineStore.getState(), place)
  if (!blockId || find({ blockId })) return find({ objectId, blockId })
  const search = loadRefBlocks([blockId])
  if (!objectId && !(await endsWithin(search, longestSearchMs))) {
    const [place] = await placesOfBlocks([blockId])
    const note = find({ objectId: place?.objectId })
    if (note) return note
  }
  await search
  return find({ blockId }) ?? find({ objectId: awaited.get(blockId) }) ?? find({ objectId })
}

/** Loads a block for a view. If it can't be loaded, the view stays as it is. */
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

/** Only for a note that is wholly on this device does a missing block mean a deleted one. */
const isNoteHere = async (objectId: string): Promise<boolean> =>
  bodyStreamHasSynced(objectId) || isUnconfirmedNote(objectId)

/**
 * Reads the referenced blocks again. To be called when blocks have changed, since those of notes
 * that aren't loaded aren't updated otherwise.
 */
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

/**
 * Looks again for blocks that were missing. To be called when references have changed, since only
 * they tell a new device in which note a block lies.
 */
export const findMissingRefBlocks = async (): Promise<void> => {
  const { refBlocks } = outlineStore.getState()
  const missing = [...refBlocks].flatMap(([id, block]) => (block ? [] : [id]))
  if (!missing.length) return
  const places = await placesOfBlocks(missing)
  await loadRefBlocks(
    places.flatMap(({ id, objectId }) => (bodyStreamHasSynced(objectId) ? [] : [id])),
  )
}
