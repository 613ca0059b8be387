/** Texts mention a note by its title and its aliases, each whole. */
import { classIds } from "../objects/builtinClasses.ts"
import type { Objects } from "../objects/objectGroups.ts"
import { isLive, type ObjectRecord } from "../objects/objectRecord.ts"
import { isTask } from "../tasks/taskModel.ts"
import { aliasesOf, isTag, nameKeysOf } from "./objectNames.ts"
import { titleKey } from "./titleKeys.ts"

export const mentionNames = (object: ObjectRecord): readonly string[] => [
  object.title,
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
