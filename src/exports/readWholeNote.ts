/** Reads everything that stands in a note, to write it elsewhere. */

import { flushSaves } from "#data/saving/saveScheduler.ts"
import { dataStore } from "#data/store/dataStore.ts"
import { type BlockRow, referencedBlockIds } from "#exchange/rowMappers.ts"
import { AppError } from "#model/errors/appError.ts"
import { outlineStore } from "#model/store/outlineStore.ts"
import { attachmentWrites } from "../data/saving/saveNow.ts"

/** Until then the database lacks what was typed last. */
export const waitUntilWritten = async (): Promise<void> => {
  await attachmentWrites().settle()
  await flushSaves()
  if (outlineStore.getState().saveState !== "saved") throw new AppError("errors.waitSaved")
}

/** Fails rather than leaving out what can't be read now. */
export const readNoteRows = async (objectId: string): Promise<readonly BlockRow[]> => {
  const { rows, bodyUnknown } = await dataStore.loadBlocks({ objectId })
  if (bodyUnknown && rows.length === 0) throw new AppError("errors.bodyNotCached")
  return rows
}

/** The blocks of other notes that these refer to. */
export const readReferencedRows = async (
  rows: readonly BlockRow[],
): Promise<readonly BlockRow[]> => {
  const own = new Set(rows.map(({ id }) => id))
  const ids = referencedBlockIds(rows).filter(id => !own.has(id))
  return ids.length ? (await dataStore.getBlocks({ ids })).rows : []
}
