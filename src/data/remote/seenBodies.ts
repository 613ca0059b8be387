/**
 * Most of what changes in the rows of a note is what this page has written, and then its echo from the
 * server. In a long note it takes a while to find that out from all rows, so the few that can have
 * changed are looked for.
 */

import { blockToRow } from "#exchange/rowMappers.ts"
import { type BlockTree, objectParts, treeKey } from "#model/blocks/block.ts"
import { outlineStore } from "#model/store/outlineStore.ts"
import { diffMaps } from "#shared/lib/persistentMap.ts"
import { sameBlockRow } from "../rows/blockVersions.ts"
import { localEditMarks } from "../saving/saveScheduler.ts"
import { dataStore } from "../store/dataStore.ts"
import { idList, inIds, readBlockRows } from "../store/rowReads.ts"

/**
 * The sync client lists here what was written on this device until the server's answer is stored. A
 * block that the server refuses gets its old row back, and nothing else tells of that.
 */
export const unansweredRows = (table: "blocks" | "objects"): string =>
  `SELECT row_id FROM ps_updated_rows WHERE row_type = '${table}'`

/** The outlines of an object that are loaded; a part that has no rows yet is not `stored`. */
export const loadedParts = (objectId: string) => {
  const { trees } = outlineStore.getState()
  return objectParts.flatMap(part => {
    const key = treeKey(objectId, part)
    const tree = trees.get(key)
    return tree ? [{ part, key, tree, stored: !tree.isUnwritten }] : []
  })
}

/**
 * By block id: a text that changes with what comes from the server and with folds. It ends in 1 while
 * the server's answer to a write of this device, here or in another tab, is still to come.
 */
type RowStamps = Readonly<Record<string, string>>

const stampQuery = `SELECT json_group_object(
    id, ifnull(version, '') || ':' || collapsed || ':' || (id IN (${unansweredRows("blocks")}))
  ) AS stamps FROM blocks WHERE object_id = ?`

interface SeenBody {
  readonly stamps: RowStamps
  readonly trees: readonly BlockTree[]
  /** Blocks that it didn't count for, since the database was yet to get them. */
  readonly unsaved: ReadonlySet<string>
}

/** What the store last agreed with the database on, by object id. */
const seenBodies = new Map<string, SeenBody>()

export const rememberBody = (objectId: string, stamps: RowStamps): void => {
  const trees = loadedParts(objectId).map(({ tree }) => tree)
  seenBodies.set(objectId, { stamps, trees, unsaved: localEditMarks(objectId).blocks })
}

export const readStamps = async (objectId: string): Promise<RowStamps> => {
  const params = () => [objectId]
  const { rows } = await dataStore.queryRows<{ stamps: string }>({ sql: stampQuery, params })
  return JSON.parse(rows[0]!.stamps)
}

export const isShownAlready = async (objectId: string, stamps: RowStamps): Promise<boolean> => {
  const seen = seenBodies.get(objectId)
  const parts = loadedParts(objectId)
  if (seen?.trees.length !== parts.length || !parts.every(({ stored }) => stored)) return false
  const changed = new Set(seen.unsaved)
  for (const id in stamps) {
    if (seen.stamps[id] !== stamps[id] || stamps[id]!.endsWith("1")) changed.add(id)
  }
  for (const id in seen.stamps) if (stamps[id] === undefined) changed.add(id)
  // What was changed here may have been put back since.
  for (const [index, { tree }] of parts.entries()) {
    diffMaps(seen.trees[index]!.blocks, tree.blocks, id => changed.add(id))
  }
  const rows = changed.size ? await readBlockRows(`b.id ${inIds}`, [idList(changed)]) : []
  const rowsById = new Map(rows.map(row => [row.id, row]))

  const { blocks: unsaved, folds } = localEditMarks(objectId)
  const shownParts = loadedParts(objectId)
  return [...changed].every(id => {
    const row = rowsById.get(id)
    const place = shownParts.find(({ tree }) => tree.blocks.has(id))
    const shown = place && blockToRow(place.tree.blocks.get(id)!, objectId, place.part)
    if (!unsaved.has(id)) return sameBlockRow(shown, row)
    return !shown || !row || folds.has(id) || shown.collapsed === row.collapsed
  })
}
