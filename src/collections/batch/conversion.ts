/** Turns many notes into another kind of note. Their properties stay as they are. */

import { updateObjectsBatch } from "#data/objects/updateObject.ts"
import { translate } from "#model/i18n/translate.ts"
import { classLabel } from "#model/objects/classLabels.ts"
import { isNoteClass, noteClasses, otherNoteClasses } from "#model/objects/classRegistry.ts"
import { isLive, type ObjectRecord } from "#model/objects/objectRecord.ts"
import type { BulkChange } from "./bulkChanges.ts"
import { applyBulkChanges, liveObject } from "./writeBulk.ts"

/**
 * The changes and the two counts add up to the live objects, unless the target is no note class;
 * then all of them are empty or zero.
 */
export interface ConversionPlan {
  readonly targetClassId: string
  readonly changes: readonly BulkChange<string>[]
  /** They are of the kind already. */
  readonly unchanged: number
  /** They are no notes. */
  readonly skipped: number
}

/**
 * Classes that aren't notes are ignored. A single note class leaves itself out, while several get
 * every note class, since each target still changes some of the notes.
 */
export const convertTargetsFor = (classIds: Iterable<string>): readonly string[] => {
  const [first, ...rest] = [...new Set(classIds)].filter(isNoteClass)
  if (!first) return []
  return rest.length ? noteClasses() : otherNoteClasses(first)
}

export const conversionChangesFor = (
  objects: readonly ObjectRecord[],
  targetClassId: string,
): ConversionPlan => {
  // A target that isn't a note class empties the list at the start, so no object can be turned
  // into, say, a task.
  const live = isNoteClass(targetClassId) ? objects.filter(isLive) : []
  const notes = live.filter(({ objectClassId }) => isNoteClass(objectClassId))
  const changes = notes.flatMap(({ id, objectClassId }) =>
    objectClassId === targetClassId ? [] : [{ id, before: objectClassId, after: targetClassId }],
  )
  // Of 5 live objects with 4 notes, 3 of them to change, 1 is unchanged and 1 is skipped. Deleted
  // objects appear in neither count.
  return {
    targetClassId,
    changes,
    unchanged: notes.length - changes.length,
    skipped: live.length - notes.length,
  }
}

export const applyConversion = ({
  targetClassId,
  changes,
  skipped,
}: ConversionPlan): Promise<number> =>
  applyBulkChanges({
    changes,
    // The side picks the class before or after the change, so the same code writes both
    // directions. The ids come from the map itself, which is why each lookup finds a class.
    write: (list, side) => {
      const classes = new Map(list.map(change => [change.id, change[side]]))
      return updateObjectsBatch(classes.keys(), (object, now) => ({
        ...object,
        objectClassId: classes.get(object.id)!,
        lastUpdated: now,
      }))
    },
    // The class to go back to may have been deleted since.
    isAt: (change, side) =>
      liveObject(change.id)?.objectClassId === change[side] &&
      isNoteClass(change[side === "after" ? "before" : "after"]),
    // The tail about skipped objects is added only if there are some.
    message: count =>
      translate("bulkEdit.convertDone", { count, type: classLabel(targetClassId) }) +
      (skipped ? translate("bulkEdit.convertSkippedTail", { count: skipped }) : ""),
  })
