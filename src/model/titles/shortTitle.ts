/**
 * Where there is little room, the last part of "Travel/Japan" stands for the title if a note is called "Travel",
 * and the whole title otherwise: "C 412/26" is no 26 of anything. Of tags the last part always does.
 */
import type { Objects } from "../objects/objectGroups.ts"
import { isTag, objectsCalled } from "./objectNames.ts"
import { joinTitlePath, splitTitleSegments } from "./titlePaths.ts"

export const shortTitle = (objects: Objects, title: string, isOfTag = false): string => {
  const { segments } = splitTitleSegments(title)
  if (segments.length < 2) return title
  const above = joinTitlePath(segments.slice(0, -1))
  const isPath = isOfTag || objectsCalled(objects, above).some(object => !isTag(object))
  return isPath ? segments.at(-1)! : title
}
