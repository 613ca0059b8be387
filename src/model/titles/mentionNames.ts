/** The names by which texts mention a note without linking to it. */
import { classIds } from "../objects/builtinClasses.ts"
import type { Objects } from "../objects/objectGroups.ts"
import { isLive, type ObjectRecord } from "../objects/objectRecord.ts"
import { isTask } from "../tasks/taskModel.ts"
import { aliasesOf, isTag, nameKeysOf, objectsCalled } from "./objectNames.ts"
import { titleKey } from "./titleKeys.ts"
import { splitTitleParent } from "./titlePaths.ts"

/** The last part of "Places/Rome" is a name, unless it is that of another note, or a mere letter or number. */
const leafName = (objects: Objects, { title }: ObjectRecord): readonly string[] => {
  const { parent, leaf } = splitTitleParent(title)
  return parent && /\p{L}{2}/u.test(leaf) && !objectsCalled(objects, leaf).length ? [leaf] : []
}

export const mentionNames = (objects: Objects, object: ObjectRecord): readonly string[] => [
  object.title,
  ...leafName(objects, object),
  ...aliasesOf(object),
]

const mostLonger = 500

/**
 * The names of all notes that contain one of these names. Where a text has such a name, it means that note.
 * Tasks and templates have sentences for titles.
 */
export const longerNames = (objects: Objects, names: readonly string[]): readonly string[] => {
  const keys = names.map(titleKey).filter(Boolean)
  const isLonger = (key: string) =>
    keys.some(short => key.length > short.length && key.includes(short))
  const longer = new Set<string>()
  for (const object of objects.values()) {
    if (!isLive(object) || isTag(object) || isTask(object)) continue
    if (object.objectClassId === classIds.template) continue
    const { title, aliases } = nameKeysOf(object)
    if (isLonger(title)) longer.add(object.title)
    aliases.forEach((key, at) => {
      if (isLonger(key)) longer.add(aliasesOf(object)[at]!)
    })
  }
  return [...longer].sort((a, b) => a.length - b.length).slice(0, mostLonger)
}
