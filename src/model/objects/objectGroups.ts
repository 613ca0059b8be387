/**
 * Answers to questions about all objects: which ones are tasks, link to a note or were written on a
 * day. They are kept up to date from the objects that changed, since a note changes every few
 * moments while the user writes.
 */
import { diffMaps, type MapEditor, PersistentMap } from "#shared/lib/persistentMap.ts"
import { isLive, type ObjectRecord } from "./objectRecord.ts"

export type Objects = PersistentMap<ObjectRecord>

/** A group is the same map until one of its objects changes. Without objects there is none. */
type ObjectGroups = PersistentMap<Objects>

/**
 * Sorts objects into groups by the keys that `keysOf` gives each of them. `keysOf` may read only the
 * object and the value of `setting`; when that value changes, all objects are sorted anew.
 */
export const groupObjects = (
  keysOf: (object: ObjectRecord) => readonly string[],
  setting: () => unknown = () => null,
): ((objects: Objects) => ObjectGroups) => {
  let seen: Objects = PersistentMap.empty()
  let seenSetting = setting()
  let groups: ObjectGroups = PersistentMap.empty()
  return objects => {
    if (setting() !== seenSetting) {
      seen = PersistentMap.empty()
      groups = PersistentMap.empty()
      seenSetting = setting()
    }
    if (objects === seen) return groups
    const changed = new Map<string, MapEditor<ObjectRecord>>()
    const edit = (key: string): MapEditor<ObjectRecord> => {
      let editor = changed.get(key)
      if (!editor) changed.set(key, (editor = (groups.get(key) ?? PersistentMap.empty()).edit()))
      return editor
    }
    diffMaps(seen, objects, (id, old, now) => {
      const keys = now ? keysOf(now) : []
      for (const key of old ? keysOf(old) : []) if (!keys.includes(key)) edit(key).delete(id)
      for (const key of keys) edit(key).set(id, now!)
    })
    const next = groups.edit()
    for (const [key, editor] of changed) {
      const group = editor.finish()
      if (group.size) next.set(key, group)
      else next.delete(key)
    }
    seen = objects
    return (groups = next.finish())
  }
}

const noObjects: Objects = PersistentMap.empty()

export const groupIn = (groups: ObjectGroups, key: string): Objects => groups.get(key) ?? noObjects

/** All objects that fit. Like the keys of groups, `fits` may depend on nothing but the object. */
export const objectsThat = (
  fits: (object: ObjectRecord) => boolean,
): ((objects: Objects) => Objects) => {
  const groups = groupObjects(object => (fits(object) ? ["fit"] : []))
  return objects => groupIn(groups(objects), "fit")
}

/** All objects outside of the trash, by class. */
export const liveByClass = groupObjects(object => (isLive(object) ? [object.objectClassId] : []))

export const liveOfClass = (objects: Objects, classId: string): Objects =>
  groupIn(liveByClass(objects), classId)

/** Remembers the last answer, for as long as it is asked with the very same value. */
export const cacheLast = <Question, Answer>(
  answer: (question: Question) => Answer,
): ((question: Question) => Answer) => {
  let last: { readonly question: Question; readonly answer: Answer } | null = null
  return question => {
    if (last?.question !== question) last = { question, answer: answer(question) }
    return last.answer
  }
}

/**
 * Derives a result from all objects, and derives it anew only when an object changes that `concerns`
 * it. `old` is undefined for a new object, `now` for a removed one.
 */
export const derivedFromObjects = <Result>(
  make: (objects: Objects) => Result,
  concerns: (old: ObjectRecord | undefined, now: ObjectRecord | undefined, made: Result) => boolean,
): ((objects: Objects) => Result) => {
  let seen: Objects | null = null
  let made: Result
  return objects => {
    if (seen === objects) return made
    let isSame = seen !== null
    if (seen) diffMaps(seen, objects, (_, old, now) => (isSame &&= !concerns(old, now, made)))
    if (!isSame) made = make(objects)
    seen = objects
    return made
  }
}
