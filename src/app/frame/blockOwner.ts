import { dataStore } from "#data/store/dataStore.ts"
import { findBlock } from "#model/store/outlineState.ts"
import { outlineStore } from "#model/store/outlineStore.ts"

/** The object that holds the block now; a link may name the one that it was moved away from. */
export const blockOwner = async (
  objectId: string,
  blockId: string | null | undefined,
): Promise<string> => {
  if (!blockId) return objectId
  const loaded = findBlock(outlineStore.getState().trees, blockId)
  if (loaded) return loaded.objectId
  const { rows } = await dataStore.getBlocks({ ids: [blockId] })
  const owner = rows.find(({ id }) => id === blockId)?.object_id
  return owner && outlineStore.getState().objects.has(owner) ? owner : objectId
}
