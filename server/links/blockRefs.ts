import { createHash } from "node:crypto"
import type { Row, SqlValue } from "../store/buckets.ts"
import type { Store } from "../store/openStore.ts"
import { perStore } from "../store/perStore.ts"
import { isRowThere } from "../upload/uploadSession.ts"
import { linksOf, mayHoldLinks } from "./contentLinks.ts"

/**
 * The link index that devices read backlinks and the graph from. Any change of it makes every open
 * view read again, so only real differences are written, under ids that stay.
 */

const statements = perStore(({ db }) => ({
  ofBlock: db.prepare<[string], Row>(
    `SELECT id, space_id, object_id, block_id, target_type, target_id, target_object_id, part
     FROM refs WHERE block_id = ?`,
  ),
  toBlock: db.prepare<[string, SqlValue], Row>(
    `SELECT id, space_id, object_id, block_id, target_type, target_id, target_object_id, part
     FROM refs WHERE target_id = ? AND target_type = 'block' AND space_id = ?`,
  ),
  objectOfBlock: db
    .prepare<[string, SqlValue], string>(
      "SELECT object_id FROM blocks WHERE id = ? AND space_id = ? AND deleted_at IS NULL",
    )
    .pluck(),
}))

const refIdOf = (blockId: string, type: string, targetId: string): string => {
  const hex = createHash("sha256").update(`${blockId} ${type} ${targetId}`).digest("hex")
  return [
    hex.slice(0, 8),
    hex.slice(8, 12),
    `8${hex.slice(13, 16)}`,
    `a${hex.slice(17, 20)}`,
    hex.slice(20, 32),
  ].join("-")
}

const refsFor = (store: Store, block: Row): Row[] => {
  const { objects, blocks } = linksOf(block.content)
  const spaceId = block.space_id ?? null
  const toRef = (type: string, targetId: string, targetObjectId: string | null): Row => ({
    id: refIdOf(block.id, type, targetId),
    space_id: spaceId,
    object_id: block.object_id ?? null,
    block_id: block.id,
    target_type: type,
    target_id: targetId,
    target_object_id: targetObjectId,
    part: block.part ?? null,
  })
  return [
    ...objects.map(id => toRef("object", id, id)),
    ...blocks.map(id =>
      toRef("block", id, statements(store).objectOfBlock.get(id, spaceId) ?? null),
    ),
  ]
}

const isSame = (a: Row, b: Row): boolean => Object.keys(b).every(column => a[column] === b[column])

/** Brings the index in step with one block that has been written. */
export const updateRefs = (store: Store, before: Row | undefined, after: Row): void => {
  const sql = statements(store)
  const old = isRowThere(before) ? before : null
  const is = isRowThere(after)
  const isMoved = is && old && (old.object_id !== after.object_id || old.part !== after.part)
  if (is !== (old !== null) || isMoved || old?.content !== after.content) {
    const wanted = new Map((is ? refsFor(store, after) : []).map(ref => [ref.id, ref]))
    for (const ref of old && mayHoldLinks(old.content) ? sql.ofBlock.all(after.id) : []) {
      const next = wanted.get(ref.id)
      if (!next) store.removeRow("refs", ref.id)
      else if (isSame(ref, next)) wanted.delete(ref.id)
    }
    for (const ref of wanted.values()) store.writeRow("refs", ref)
  }
  if (is && (!old || isMoved)) {
    for (const ref of sql.toBlock.all(after.id, after.space_id ?? null)) {
      if (ref.target_object_id === after.object_id) continue
      store.writeRow("refs", { ...ref, target_object_id: after.object_id ?? null })
    }
  }
}
