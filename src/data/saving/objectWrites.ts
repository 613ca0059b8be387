/** Makes one write for each object out of the changed lines in the ledger. */
import { type BlockRow, blockToRow } from "#exchange/rowMappers.ts"
import { objectParts, parseTreeKey, treeKey } from "#model/blocks/block.ts"
import type { OutlineState } from "#model/store/outlineState.ts"
import type { SaveLedger, TreeChanges } from "./saveLedger.ts"

type Trees = OutlineState["trees"]

export interface ObjectWrite {
  readonly objectId: string
  /** All changed lines, including those that moved to another object. */
  readonly ids: Set<string>
  readonly upserts: BlockRow[]
  readonly deletes: string[]
  /** The stored versions of the written lines. */
  readonly seen: BlockRow[]
}

/** The stored rows of changed lines, in the objects where they were before. */
const rowsBeforeEdits = (changes: TreeChanges): ReadonlyMap<string, BlockRow> => {
  const rows = new Map<string, BlockRow>()
  for (const [key, lines] of changes) {
    const { objectId, part } = parseTreeKey(key)
    for (const [id, { stored }] of lines) {
      if (stored) rows.set(id, blockToRow(stored, objectId, part))
    }
  }
  return rows
}

/** Returns a function that finds the row of a line in any part of the object, or null. */
const currentRows = (objectId: string, trees: Trees) => {
  const parts = objectParts.flatMap(part => {
    const tree = trees.get(treeKey(objectId, part))
    return tree ? [{ part, blocks: tree.blocks }] : []
  })
  return (id: string): BlockRow | null => {
    const place = parts.find(({ blocks }) => blocks.has(id))
    return place ? blockToRow(place.blocks.get(id)!, objectId, place.part) : null
  }
}

const objectWrites = ({ waiting, failed }: SaveLedger, trees: Trees): ObjectWrite[] => {
  const before = rowsBeforeEdits(waiting)
  const writes = new Map<string, ObjectWrite>()
  for (const [key, lines] of waiting) {
    // The object was deleted together with its rows.
    if (!trees.has(key)) continue
    const { objectId, part } = parseTreeKey(key)
    const write = writes.get(objectId) ?? {
      objectId,
      ids: new Set(),
      upserts: [],
      deletes: [],
      seen: [],
    }
    writes.set(objectId, write)
    for (const [id, { stored }] of lines) {
      write.ids.add(id)
      // A line that is new in this object may have come from another one.
      const row = stored ? blockToRow(stored, objectId, part) : before.get(id)
      if (row && (stored || row.object_id !== objectId)) write.seen.push(row)
    }
  }
  // A line that moved to another object is written there and not deleted. A line that is in two
  // objects is written once.
  const kept = new Set<string>()
  for (const { objectId, ids, upserts } of writes.values()) {
    const rowOf = currentRows(objectId, trees)
    for (const id of ids) {
      const row = kept.has(id) ? null : rowOf(id)
      if (!row) continue
      upserts.push(row)
      kept.add(id)
    }
  }
  for (const { ids, deletes } of writes.values()) {
    // A line that was added and deleted since the last write was never stored. If there is a row
    // with its id, another device has written that.
    for (const id of ids) if (!kept.has(id) && before.has(id)) deletes.push(id)
  }
  /**
   * Objects whose write has failed come last, so that they don't hold up the others. Objects with
   * deleted lines come after those without, so that text which moved is written before it is
   * deleted.
   */
  const order = ({ objectId, deletes }: ObjectWrite) =>
    (failed.indexOf(objectId) + 1) * 2 + Number(deletes.length > 0)
  return [...writes.values()]
    .sort((a, b) => order(a) - order(b))
    .map(write => {
      const written = new Set([...write.deletes, ...write.upserts.map(({ id }) => id)])
      return { ...write, seen: write.seen.filter(({ id }) => written.has(id)) }
    })
}

/**
 * The writes of all waiting lines, in groups that are one transaction each. Objects between which
 * lines moved are in one group. Otherwise the server, which moves lines along with their parent,
 * would also move those that had left the parent or were deleted before.
 */
export const waitingWrites = (ledger: SaveLedger, trees: Trees): ObjectWrite[][] => {
  let groups: ObjectWrite[][] = []
  for (const write of objectWrites(ledger, trees)) {
    const isLinked = (group: ObjectWrite[]) =>
      group.some(({ ids }) => [...ids].some(id => write.ids.has(id)))
    const linked = groups.filter(isLinked)
    groups = [...groups.filter(group => !linked.includes(group)), [...linked.flat(), write]]
  }
  return groups
}

/** The arguments with which the data store writes a group. */
export const applyArgs = (writes: readonly ObjectWrite[]) => {
  const [{ objectId, deletes }, ...others] = writes as [ObjectWrite, ...ObjectWrite[]]
  return {
    objectId,
    deletes,
    others: others.map(other => ({ objectId: other.objectId, deletes: other.deletes })),
    upserts: writes.flatMap(write => write.upserts),
    seen: writes.flatMap(write => write.seen),
  }
}
