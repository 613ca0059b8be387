import type { ObjectRecord } from "#model/objects/objectRecord.ts"
import { canMerge } from "#model/snapshots/mergePlan.ts"
import { titleKey } from "#model/titles/titleKeys.ts"

/** "Idea (2)" is numbered only because there was an "Idea". */
const trailingNumber = /\s*[(（]\d+[)）]\s*$/

/** The note that this one was found to be a copy of. */
export const mergeCandidateOf = (
  object: ObjectRecord,
  objects: ReadonlyMap<string, ObjectRecord>,
): ObjectRecord | undefined => {
  const { mergeCandidate } = object.properties
  const other = typeof mergeCandidate === "string" ? objects.get(mergeCandidate) : undefined
  if (!other || !canMerge(object, other)) return undefined
  const key = titleKey(object.title.replace(trailingNumber, ""))
  return key !== "" && key === titleKey(other.title) ? other : undefined
}
