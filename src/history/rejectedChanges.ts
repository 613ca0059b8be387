/** The changes of this account that the server didn't accept, until they are dealt with. */

import { queuedSql } from "#data/store/dataStore.ts"
import { idList, inIds } from "#data/store/rowReads.ts"
import { watchTable } from "#data/sync/syncDatabase.ts"
import { nowIso } from "#exchange/rowMappers.ts"
import {
  type RejectedChangeRecord,
  type RejectedChangeView,
  type RejectedContext,
  toRejectedChangeView,
} from "./rejectedChangeView.ts"

/** The newest first. */
export const loadRejectedChanges = async (
  objects: RejectedContext["objects"],
): Promise<readonly RejectedChangeView[]> => {
  const rows = await queuedSql.rows<RejectedChangeRecord>(
    `SELECT id, table_name, row_id, payload, reason, created_at FROM rejected_changes
     WHERE resolved_at IS NULL ORDER BY created_at DESC`,
  )
  const blockIds = rows.flatMap(row => (row.table_name === "blocks" ? [row.row_id ?? ""] : []))
  const places = blockIds.length
    ? await queuedSql.rows<{ id: string; object_id: string }>(
        `SELECT id, object_id FROM blocks WHERE id ${inIds}`,
        () => [idList(blockIds)],
      )
    : []
  const objectOfBlock = new Map(places.map(({ id, object_id }) => [id, object_id]))
  return rows.map(row =>
    toRejectedChangeView(row, { objects, objectOfBlock: id => objectOfBlock.get(id) }),
  )
}

/** They count as dealt with on all devices; nothing is sent again. */
export const discardRejectedChanges = async (ids: readonly string[]): Promise<void> => {
  if (!ids.length) return
  await queuedSql.execute(
    `UPDATE rejected_changes SET resolved_at = ? WHERE id ${inIds} AND resolved_at IS NULL`,
    () => [nowIso(), idList(ids)],
  )
}

export const watchRejectedChanges = (tell: () => unknown): (() => void) =>
  watchTable("rejected_changes", tell)
