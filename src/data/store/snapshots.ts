/*
 * Turns stored rows into snapshots, finds what differs between two of them, and guards the steps
 * that are built on them. A merge or conversion first waits in requireBodies, then reads a
 * snapshot, and its write compares the flat rows of both states by id. convertGuard runs inside
 * that write's transaction, where nothing can change between the check and the write.
 */
import type { LockContext } from "@powersync/common"
import { type BlockRow, blockToRow, type ObjectRow, objectFromRow } from "#exchange/rowMappers.ts"
import { treesFromRows } from "#exchange/treesFromRows.ts"
import { type BlockTree, emptyTree, parseTreeKey } from "#model/blocks/block.ts"
import { AppError } from "#model/errors/appError.ts"
import { isLive, type ObjectRecord, type StoreSnapshot } from "#model/objects/objectRecord.ts"
import { sameBlockData } from "#model/snapshots/mergePlan.ts"
import { titleClashes } from "#model/titles/titleConflicts.ts"
import { PersistentMap } from "#shared/lib/persistentMap.ts"
import { waitForBodies } from "../bodies/bodySubscriptions.ts"
import { syncDatabase, waitOnline } from "../sync/syncDatabase.ts"
import {
  idList,
  inIds,
  type RowReader,
  readAllObjectRows,
  readBlockRows,
  readObjectRows,
  readRedirects,
} from "./rowReads.ts"
import { readSetting } from "./settingRows.ts"

// Reading

const objectsFromRows = (rows: readonly ObjectRow[]): PersistentMap<ObjectRecord> =>
  PersistentMap.from(rows.map(row => [row.id, objectFromRow(row)]))

/**
 * Without a stored setting the list is empty. Within a transaction its `tx` must be passed, so
 * that the read belongs to it.
 */
export const readFavorites = async (db: RowReader = syncDatabase): Promise<string[]> =>
  JSON.parse((await readSetting(db, "favorites", "space")) ?? "[]")

/** All outlines of the objects. An object without any block gets one empty outline. */
const readTreesOf = async (
  ids: readonly string[],
  objects: ReadonlyMap<string, unknown>,
): Promise<Map<string, BlockTree>> => {
  const trees = treesFromRows(await readBlockRows(`b.object_id ${inIds}`, [idList(ids)]))
  // snapshotObjectIds takes its ids from the outlines, so without the empty one an object that has
  // no blocks would drop out of later steps. Ids without an object get none.
  for (const id of ids) if (objects.has(id) && !trees.has(id)) trees.set(id, emptyTree)
  return trees
}

/** Every object, and the outlines of the given ones. */
export const readStoreSnapshot = async (ids: readonly string[]): Promise<StoreSnapshot> => {
  const objects = objectsFromRows(await readAllObjectRows())
  return {
    objects,
    trees: await readTreesOf(ids, objects),
    redirects: await readRedirects(),
    favorites: await readFavorites(),
  }
}

/** Only the given objects. */
export const readObjectsSnapshot = async (ids: readonly string[]): Promise<StoreSnapshot> => {
  const objects = objectsFromRows(await readObjectRows(`WHERE id ${inIds}`, [idList(ids)]))
  // Redirects and favourites stay undefined here, which snapshotChange takes as no change to them.
  return { objects, trees: await readTreesOf(ids, objects) }
}

// Comparing

export const snapshotObjectIds = (
  ...snapshots: readonly Pick<StoreSnapshot, "trees">[]
): string[] => [
  ...new Set(
    snapshots.flatMap(({ trees }) => [...trees.keys()].map(key => parseTreeKey(key).objectId)),
  ),
]

export const snapshotBlockRows = ({
  trees,
}: Pick<StoreSnapshot, "trees">): Map<string, BlockRow> => {
  const rows = new Map<string, BlockRow>()
  for (const [key, tree] of trees) {
    const { objectId, part } = parseTreeKey(key)
    // The object and the part come from the tree's key. If an id occurred in two outlines, the
    // later one would win.
    for (const block of tree.blocks.values()) rows.set(block.id, blockToRow(block, objectId, part))
  }
  return rows
}

/** Compares all but the creation time, which the server sets anew for a new object. */
export const sameObject = (a: ObjectRecord | undefined, b: ObjectRecord | undefined): boolean =>
  a === b || (!!a && !!b && sameBlockData({ ...a, createdAt: 0 }, { ...b, createdAt: 0 }))

/**
 * A key on one side only reaches `equal` with undefined for the other. With Object.is, {x: 1, y:
 * 2} and {y: 2, z: 3} give x and z.
 */
export const changedKeys = <V>(
  a: ReadonlyMap<string, V>,
  b: ReadonlyMap<string, V>,
  equal: (a: V | undefined, b: V | undefined) => boolean,
): string[] =>
  [...new Set([...a.keys(), ...b.keys()])].filter(key => !equal(a.get(key), b.get(key)))

// Guards

/** Merging and converting need the whole text of all objects on this device. */
export const requireBodies = async (ids: Iterable<string>): Promise<void> => {
  await waitOnline()
  if (!(await waitForBodies(ids))) throw new AppError("errors.needOnline")
}

/**
 * Checks that only the write itself can make: whether a title was taken meanwhile, or a note became
 * a favourite.
 */
export const convertGuard =
  (before: StoreSnapshot, after: StoreSnapshot) =>
  async (tx: LockContext): Promise<void> => {
    const stored = objectsFromRows(await readAllObjectRows(tx))
    for (const object of after.objects.values()) {
      const known = before.objects.get(object.id)
      // Only objects that become live by this step are checked: new ones, and those that return
      // from the trash. One that was live already is passed over, even if its title changed.
      if (!isLive(object) || (known && isLive(known))) continue
      if (titleClashes(object.title, object, stored.values()).length > 0) {
        throw new AppError("convert.conflict")
      }
    }
    const favorites = await readFavorites(tx)
    // The step was fitted to favourites that were read before the transaction. One added in
    // between is caught here, and the throw rolls the transaction back.
    if (favorites.some(id => before.objects.has(id) && !after.objects.has(id))) {
      throw new AppError("convert.changed")
    }
  }
