import type { LockContext } from "@powersync/common"
import {
  type BlockRow,
  blockFromRow,
  nowIso,
  objectFromRow,
  objectToRow,
} from "#exchange/rowMappers.ts"
import { treesFromRows } from "#exchange/treesFromRows.ts"
import { normalizePart } from "#model/blocks/block.ts"
import { AppError } from "#model/errors/appError.ts"
import type { MessageKey } from "#model/i18n/messages.ts"
import type { StoreSnapshot } from "#model/objects/objectRecord.ts"
import { executeMerge } from "#model/snapshots/executeMerge.ts"
import type { MergeChoices } from "#model/snapshots/mergePlan.ts"
import { groupBy } from "#shared/lib/groupBy.ts"
import { sameValue } from "#shared/lib/sameValue.ts"
import { partSkeletons } from "../objects/definitionStores.ts"
import { markAtomicTransaction, uploadQueueMaxId } from "../schema/transactionMarks.ts"
import { currentSpaceId, syncDatabase } from "../sync/syncDatabase.ts"
import { upsertBlocks } from "./blockRows.ts"
import { sameBlockRow } from "./blockVersions.ts"
import { fitChange, isWritten, type Snapshots } from "./fitChange.ts"
import { insertRow } from "./insertRow.ts"
import { insertObjects, updateObjectRows } from "./objectRows.ts"
import { takeTurn } from "./requestQueue.ts"
import { idList, inIds, readBlockRows, readObjectRows, readRedirects } from "./rowReads.ts"
import { writeSettingRows } from "./settingRows.ts"
import {
  changedKeys,
  convertGuard,
  readFavorites,
  readObjectsSnapshot,
  readStoreSnapshot,
  requireBodies,
  sameObject,
  snapshotBlockRows,
  snapshotObjectIds,
} from "./snapshots.ts"
import { rememberTexts } from "./writtenTexts.ts"

/** The rows and values that differ between two snapshots. */
const snapshotChange = ({ before, after }: Snapshots) => {
  const blocksBefore = snapshotBlockRows(before)
  const blocksAfter = snapshotBlockRows(after)
  const favoritesBefore = before.favorites ?? []
  const isReordered = after.favorites && !sameValue(after.favorites, favoritesBefore)
  return {
    before,
    after,
    blocksBefore,
    blocksAfter,
    favoritesBefore,
    objectIds: changedKeys(before.objects, after.objects, sameObject),
    blockIds: changedKeys(blocksBefore, blocksAfter, sameBlockRow),
    redirectIds:
      before.redirects && after.redirects
        ? changedKeys(before.redirects, after.redirects, Object.is)
        : [],
    /** Null when the favourites stay as they are. */
    favorites: isReordered ? after.favorites : null,
  }
}

type SnapshotChange = ReturnType<typeof snapshotChange>

/** The ids that have no value in the map. */
const missingIn = (
  ids: readonly string[],
  map: ReadonlyMap<string, unknown> | undefined,
): string[] => ids.filter(id => !map?.has(id))

/** The values of those ids that have one. */
const valuesIn = <V>(ids: readonly string[], map: ReadonlyMap<string, V>): V[] =>
  ids.flatMap(id => (map.has(id) ? [map.get(id)!] : []))

const readObjects = async (tx: LockContext, ids: readonly string[]) => {
  const rows = await readObjectRows(`WHERE id ${inIds}`, [idList(ids)], tx)
  return new Map(rows.map(row => [row.id, objectFromRow(row)]))
}

/** Whether everything that the change touches is still stored as it was before. */
const isStoredAsBefore = async (tx: LockContext, change: SnapshotChange): Promise<boolean> => {
  const { before, after, blocksBefore, objectIds, blockIds, redirectIds } = change
  const objects = await readObjects(tx, objectIds)
  if (!objectIds.every(id => sameObject(objects.get(id), before.objects.get(id)))) return false

  const deleted = new Set(missingIn(objectIds, after.objects))
  const rows = await readBlockRows(
    `b.object_id ${inIds} OR b.id ${inIds}`,
    [idList([...snapshotObjectIds(before), ...deleted]), idList(blockIds)],
    tx,
  )
  // Built into outlines first, as the snapshot was: that puts blocks whose parent is missing at the
  // top.
  const blocks = snapshotBlockRows({ trees: treesFromRows(rows) })
  if (!blockIds.every(id => sameBlockRow(blocks.get(id), blocksBefore.get(id)))) return false
  // Text that others have written in an object since would be deleted with it.
  const isWrittenSince = (row: BlockRow) =>
    deleted.has(row.object_id) &&
    !blocksBefore.has(row.id) &&
    isWritten(blockFromRow(row), normalizePart(row.part))
  if (rows.some(isWrittenSince)) return false

  if (redirectIds.length > 0) {
    const redirects = await readRedirects(tx)
    if (!redirectIds.every(id => redirects.get(id) === before.redirects?.get(id))) return false
  }
  return !change.favorites || sameValue(await readFavorites(tx), change.favoritesBefore)
}

const writeChange = async (tx: LockContext, change: SnapshotChange): Promise<void> => {
  const { before, after, blocksBefore, blocksAfter, objectIds, blockIds, redirectIds, favorites } =
    change
  const deleteRows = (table: string, ids: readonly string[]) =>
    tx.execute(`DELETE FROM ${table} WHERE id ${inIds}`, [idList(ids)])

  await deleteRows("object_redirects", missingIn(redirectIds, after.redirects))
  await deleteRows("objects", missingIn(objectIds, after.objects))
  const objects = groupBy(valuesIn(objectIds, after.objects), ({ id }) => before.objects.has(id))
  await updateObjectRows(tx, (objects.get(true) ?? []).map(objectToRow))
  // The server gives them their times in this order.
  const made = (objects.get(false) ?? []).toSorted((a, b) => a.createdAt - b.createdAt)
  await insertObjects(tx, made.map(objectToRow))
  await deleteRows("blocks", missingIn(blockIds, blocksAfter))
  const written = valuesIn(blockIds, blocksAfter)
  await upsertBlocks(tx, written, { updated: true })
  await rememberTexts(tx, written, valuesIn(blockIds, blocksBefore))
  for (const id of redirectIds) {
    const target = after.redirects?.get(id)
    if (target === undefined) continue
    const row = { id, space_id: currentSpaceId(), target_id: target, created_at: nowIso() }
    const onConflict = "ON CONFLICT (id) DO UPDATE SET target_id = excluded.target_id"
    await insertRow(tx, "object_redirects", row, onConflict)
  }
  if (favorites) {
    const value = JSON.stringify(favorites)
    const setting = { key: "favorites", scope: "space", value, ownerId: currentSpaceId() } as const
    await writeSettingRows(tx, setting)
  }
}

/**
 * Writes the difference between two snapshots, all of it or nothing. If anybody has changed a part
 * of it meanwhile, it fails with the given code.
 */
const writeSnapshotChanges = async (
  before: StoreSnapshot,
  after: StoreSnapshot,
  code: MessageKey,
  check?: (tx: LockContext) => Promise<void>,
): Promise<void> => {
  const change = snapshotChange({ before, after })
  await syncDatabase.writeTransaction(async tx => {
    const maxIdBefore = await uploadQueueMaxId(tx)
    if (!(await isStoredAsBefore(tx, change))) throw new AppError(code)
    await check?.(tx)
    await writeChange(tx, change)
    // Makes the server, too, accept all of it or nothing.
    await markAtomicTransaction(tx, maxIdBefore)
  })
}

export const mergeSnapshot = async ({
  ids,
}: {
  ids: readonly string[]
}): Promise<{ snapshot: StoreSnapshot }> => {
  await requireBodies(ids)
  return takeTurn(async () => ({ snapshot: await readStoreSnapshot(ids) }))
}

interface WrittenSnapshots {
  /** What was stored before, which may hold changes of others that this page hasn't shown yet. */
  readonly stored: StoreSnapshot
  readonly snapshot: StoreSnapshot
  /** What was written, for undo and redo. */
  readonly change: Snapshots
}

export const mergeObjects = async ({
  before,
  sourceId,
  targetId,
  choices,
  branchTitle,
}: {
  before: StoreSnapshot
  sourceId: string
  targetId: string
  choices: MergeChoices
  branchTitle: string
}): Promise<WrittenSnapshots> => {
  const ids = [sourceId, targetId]
  await requireBodies(ids)
  return takeTurn(async () => {
    const stored = await readStoreSnapshot(ids)
    const after = executeMerge(before, sourceId, targetId, choices, {
      now: Date.now(),
      branchTitle,
      headingIds: {
        notes: crypto.randomUUID(),
        agency: crypto.randomUUID(),
        reference: crypto.randomUUID(),
      },
      skeletons: partSkeletons(),
    })
    await writeSnapshotChanges(before, after, "merge.changed")
    return { stored, snapshot: await readStoreSnapshot(ids), change: { before, after } }
  })
}

/** Undoes or repeats a merge. */
export const mergeHistory = async (step: Snapshots): Promise<WrittenSnapshots> => {
  const ids = snapshotObjectIds(step.before, step.after)
  await requireBodies(ids)
  return takeTurn(async () => {
    const stored = await readStoreSnapshot(ids)
    const change = fitChange(step, stored, Date.now())
    await writeSnapshotChanges(change.before, change.after, "merge.changed")
    return { stored, snapshot: await readStoreSnapshot(ids), change }
  })
}

export const convertSnapshot = async ({
  ids,
}: {
  ids: readonly string[]
}): Promise<{ snapshot: StoreSnapshot }> => {
  await requireBodies(ids)
  return takeTurn(async () => ({ snapshot: await readObjectsSnapshot(ids) }))
}

/**
 * The objects that the step deletes although others still refer to them. References from lines and
 * objects of the step itself don't count.
 */
const linkedElsewhere = async ({ before, after }: Snapshots): Promise<ReadonlySet<string>> => {
  const gone = [...before.objects.keys()].filter(id => !after.objects.has(id))
  const own = idList(snapshotBlockRows(before).keys())
  // `refs` comes from the server and includes notes whose text isn't on this device.
  const rows = await syncDatabase.getAll<{ id: string }>(
    `SELECT value AS id FROM json_each(?) WHERE EXISTS (
      SELECT 1 FROM refs WHERE target_id = value AND NOT block_id ${inIds}
    ) OR EXISTS (
      SELECT 1 FROM blocks WHERE instr(content || ifnull(props, ''), value) AND NOT blocks.id ${inIds}
    ) OR EXISTS (
      SELECT 1 FROM objects WHERE instr(properties, value) AND NOT objects.id ${inIds}
    )`,
    [idList(gone), own, own, idList(before.objects.keys())],
  )
  return new Set(rows.map(({ id }) => id))
}

/**
 * Writes a conversion, its undo or its redo. Undoing compares the blocks of the new note, which may
 * have left the device after their upload, so the bodies are fetched first.
 */
export const convertApply = async (step: Snapshots): Promise<WrittenSnapshots> => {
  const ids = snapshotObjectIds(step.before, step.after)
  await requireBodies(snapshotObjectIds(step.before))
  return takeTurn(async () => {
    const stored = { ...(await readObjectsSnapshot(ids)), favorites: await readFavorites() }
    const change = fitChange(step, stored, Date.now(), await linkedElsewhere(step))
    const { before, after } = change
    await writeSnapshotChanges(before, after, "convert.changed", convertGuard(before, after))
    return { stored, snapshot: await readObjectsSnapshot(ids), change }
  })
}
