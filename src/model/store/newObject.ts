/*
 * Checks a title against the objects in the store and builds a record from it. The record is only
 * returned, not stored, so a second call doesn't see it until the caller has added it.
 */
import { AppError } from "../errors/appError.ts"
import { classIds } from "../objects/builtinClasses.ts"
import { defaultPropertyValues } from "../objects/classRegistry.ts"
import type { ObjectProperties, ObjectRecord } from "../objects/objectRecord.ts"
import { isTag, nameKeysOf, objectsCalled } from "../titles/objectNames.ts"
import { normalizeTitle, titleKey } from "../titles/titleKeys.ts"
import { outlineStore } from "./outlineStore.ts"

/** Makes every new object. Its title must lead to it, and not to a note that has it as an alias. */
export const newObjectRecord = (
  title: string,
  classId: string,
  properties: ObjectProperties = {},
  id: string = crypto.randomUUID(),
): ObjectRecord => {
  if (normalizeTitle(title) === "") throw new AppError("errors.emptyTitle")
  const key = titleKey(title)
  const isAlias = (object: ObjectRecord) =>
    !isTag(object) && nameKeysOf(object).aliases.includes(key)
  const others = objectsCalled(outlineStore.getState().objects, title)
  // New tags skip this check, and existing tags never block a title. Another object that merely
  // shares the title passes too; only an alias match throws.
  if (classId !== classIds.tag && others.some(isAlias)) {
    throw new AppError("errors.ambiguousAlias")
  }
  // Read once, so that both times of a new record are equal.
  const now = Date.now()
  return {
    id,
    title: title.trim(),
    objectClassId: classId,
    properties: { ...defaultPropertyValues(classId), ...properties },
    createdAt: now,
    lastUpdated: now,
  }
}
