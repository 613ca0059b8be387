/** Writes a change of many objects, tells how many it reached, and can undo it as one step. */
import { showUndoToast } from "#data/history/transactionEntries.ts"
import { updateObjectsBatch } from "#data/objects/updateObject.ts"
import { cleanProperties } from "#model/links/iconsAndCovers.ts"
import { isLive, type ObjectRecord } from "#model/objects/objectRecord.ts"
import type { PropertyKind } from "#model/objects/propertyKinds.ts"
import { outlineStore } from "#model/store/outlineStore.ts"
import { type BulkChange, sameBulkValue } from "./bulkChanges.ts"

type Side = "before" | "after"

interface BulkWrite<Value> {
  readonly changes: readonly BulkChange<Value>[]
  /** Answers the ids that were written. */
  readonly write: (changes: readonly BulkChange<Value>[], side: Side) => Promise<readonly string[]>
  /** False for objects that somebody has changed or trashed since: undo leaves those alone. */
  readonly isAt: (change: BulkChange<Value>, side: Side) => boolean
  readonly message: (count: number) => string
}

/** Answers how many were written. */
export const applyBulkChanges = async <Value>({
  changes,
  write,
  isAt,
  message,
}: BulkWrite<Value>): Promise<number> => {
  const written = new Set(await write(changes, "after"))
  const applied = changes.filter(({ id }) => written.has(id))
  if (!applied.length) return 0
  const move = (from: Side, to: Side) =>
    write(
      applied.filter(change => isAt(change, from)),
      to,
    )
  showUndoToast({
    objectId: applied[0]!.id,
    message: message(applied.length),
    undo: () => move("after", "before"),
    redo: async () => (await move("before", "after")).length > 0,
  })
  return applied.length
}

export const liveObject = (id: string): ObjectRecord | undefined => {
  const object = outlineStore.getState().objects.get(id)
  return object && isLive(object) ? object : undefined
}

interface PropertyWrite {
  readonly key: string
  /** Values of no kind are compared as they are. */
  readonly kind?: PropertyKind
  readonly changes: readonly BulkChange[]
  /** Counts as work on the objects. */
  readonly touch: boolean
  readonly message: (count: number) => string
}

export const writeBulkProperty = ({
  key,
  kind,
  changes,
  touch,
  message,
}: PropertyWrite): Promise<number> =>
  applyBulkChanges({
    changes,
    message,
    write: (list, side) => {
      const values = new Map(list.map(change => [change.id, change[side]]))
      return updateObjectsBatch(values.keys(), (object, now) => ({
        ...object,
        properties: cleanProperties({ ...object.properties, [key]: values.get(object.id) }),
        lastUpdated: touch ? now : object.lastUpdated,
      }))
    },
    isAt: (change, side) => {
      const object = liveObject(change.id)
      if (!object) return false
      const value = object.properties[key]
      return kind
        ? sameBulkValue(kind, value, change[side])
        : (value ?? null) === (change[side] ?? null)
    },
  })
