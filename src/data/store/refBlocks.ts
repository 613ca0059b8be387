import type { ReferencedBlock } from "#model/store/outlineState.ts"
import { setRefBlocks } from "#model/store/outlineStore.ts"
import { blockFromRow } from "../rows/rowMappers.ts"
import { dataStore } from "./dataStore.ts"

const loading = new Set<string>()

/** Puts blocks that are shown by reference into the outline store; null stands for one that is gone. */
export const loadRefBlocks = async (blockIds: Iterable<string>): Promise<void> => {
  const ids = [...new Set(blockIds)].filter(id => !loading.has(id))
  if (ids.length === 0) return
  for (const id of ids) loading.add(id)
  try {
    const { rows } = await dataStore.getBlocks({ ids })
    const found = new Map<string, ReferencedBlock | null>(ids.map(id => [id, null]))
    for (const row of rows) {
      const { content, kind, props } = blockFromRow(row)
      found.set(row.id, { objectId: row.object_id, content, kind, props })
    }
    setRefBlocks(found)
  } finally {
    for (const id of ids) loading.delete(id)
  }
}
