/*
 * Turns an object into a short styling token. Classes in the table have a fixed one, custom
 * classes get theirs from their colour, and absent or trashed objects share one of their own.
 */
import { type BuiltinClassId, classIds } from "./builtinClasses.ts"
import { classDefinition, isCustomClass } from "./classRegistry.ts"
import { isLive, type ObjectRecord } from "./objectRecord.ts"

const tokens: Partial<Record<BuiltinClassId, string>> = {
  [classIds.concept]: "concept",
  [classIds.idea]: "idea",
  [classIds.dailyNote]: "daily",
  [classIds.page]: "page",
  [classIds.tag]: "tag",
  [classIds.template]: "template",
  [classIds.book]: "c-book",
  [classIds.movie]: "c-movie",
  [classIds.person]: "c-person",
  [classIds.article]: "c-zevrin",
  [classIds.okr]: "c-okr",
  [classIds.period]: "time",
  [classIds.task]: "c-task",
}

/** The value of `data-class` on a link, by which the stylesheet colours it. */
export const objectClassToken = (
  object: Pick<ObjectRecord, "objectClassId" | "deletedAt"> | null | undefined,
): string => {
  if (!object || !isLive(object)) return "missing"
  const classId = object.objectClassId
  const token = tokens[classId as BuiltinClassId]
  if (token) return token
  // A custom class coloured "red" gives "c-red", one without a definition or colour "c-blue"; any
  // other class missing from the table counts as a page.
  return isCustomClass(classId) ? `c-${classDefinition(classId)?.color ?? "blue"}` : "page"
}
