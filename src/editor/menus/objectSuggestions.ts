/** Suggests notes for the list at the caret, and ranks names for that list and for the list of tags. */

import { registerPreload } from "#core/navigation/dialogs/lazyComponents.tsx"
import { classIds } from "#model/objects/builtinClasses.ts"
import { customClassIds } from "#model/objects/classRegistry.ts"
import { type Objects, objectsThat } from "#model/objects/objectGroups.ts"
import { isLive, type ObjectRecord } from "#model/objects/objectRecord.ts"
import { outlineStore } from "#model/store/outlineStore.ts"
import {
  aliasesOf,
  isTag,
  nameKeysOf,
  objectsCalled,
  plainNameKeysOf,
} from "#model/titles/objectNames.ts"
import { straightQuotes, titleKey, withoutAccents } from "#model/titles/titleKeys.ts"
import { rankByParentPath } from "#model/titles/titlePaths.ts"
import { firstOf } from "#shared/lib/firstOf.ts"
import { classifyNewTitle, createMenuClasses } from "./newTitleClasses.ts"
import { type SuggestItem, type SuggestItemOf, suggestMenuState } from "./suggestState.ts"

// Matching names. This runs for all names at every key

export interface NameMatch {
  /** The key of the matching name. Its quotation marks are as straight as those of the text. */
  readonly key: string
  /** The matching name, unless it is the title. */
  readonly alias?: string
  /** Set if the name only matches without accents. The key has none then. */
  readonly isPlain?: true
}

/** The name of an object that contains the text. `text` is a `titleKey` with straight quotation marks. */
export const matchName = (object: ObjectRecord, text: string): NameMatch | null => {
  const keys = nameKeysOf(object)
  const found = findName(object, keys, text)
  if (found) return found
  const plainKeys = plainNameKeysOf(object)
  const plainText = withoutAccents(text)
  if (plainKeys === keys && plainText === text) return null
  const plain = findName(object, plainKeys, plainText)
  return plain && { ...plain, isPlain: true }
}

const findName = (
  object: ObjectRecord,
  { title, aliases }: ReturnType<typeof nameKeysOf>,
  text: string,
): NameMatch | null => {
  const hasQuotes = text.includes("'") || text.includes('"')
  const straight = (name: string) => (hasQuotes ? straightQuotes(name) : name)
  const key = straight(title)
  if (key.includes(text)) return { key }
  const at = aliases.findIndex(name => straight(name).includes(text))
  return at < 0 ? null : { key: straight(aliases[at]!), alias: aliasesOf(object)[at]! }
}

export const isNamed = (object: ObjectRecord, key: string): boolean => {
  const { title, aliases } = nameKeysOf(object)
  return title === key || aliases.includes(key)
}

/** Values to sort by, the most important first. Smaller ones come first. */
export type Order = readonly number[]

export const compareOrders = (a: Order, b: Order): number => {
  for (const [index, value] of a.entries()) {
    const difference = value - b[index]!
    if (difference) return difference
  }
  return 0
}

// The rows

const limit = 8

const liveNotes = objectsThat(object => isLive(object) && !isTag(object))

/** Whether a note has this name. It can also be an alias of several notes. */
export const isNameTaken = (objects: Objects, name: string): boolean =>
  objectsCalled(objects, name).some(object => !isTag(object))

export const newObjectRows = (query: string): SuggestItem[] => {
  const { title, direct, more } = classifyNewTitle(query)
  return [
    ...direct.map(objectClassId => ({ kind: "newObject", title, objectClassId }) as const),
    ...(more ? [{ kind: "moreTypes", title } as const] : []),
  ]
}

/** The notes that match a typed text, the most likely first, and then rows for new notes. */
export const suggestObjects = (query: string, withCreate = true): SuggestItem[] => {
  const { objects, objectId: shownId } = outlineStore.getState()
  const key = titleKey(query)
  const text = straightQuotes(key)
  const plainText = withoutAccents(text)
  const parentRank = rankByParentPath(query)
  let isTaken = false
  const matches: { item: SuggestItemOf<"object">; order: Order }[] = []
  for (const object of liveNotes(objects).values()) {
    const match = matchName(object, text)
    if (!match) continue
    isTaken ||= (!match.isPlain && match.key === text) || isNamed(object, key)
    const { id: objectId, title, objectClassId, lastUpdated } = object
    if (objectClassId === classIds.template) continue
    const looked = match.isPlain ? plainText : text
    const nameRank =
      (match.isPlain ? 3 : 0) + (match.key === looked ? 0 : match.key.startsWith(looked) ? 1 : 2)
    matches.push({
      item: {
        kind: "object",
        objectId,
        title,
        objectClassId,
        ...(match.alias !== undefined && { alias: match.alias }),
      },
      order: [nameRank, parentRank(title), objectId === shownId ? 1 : 0, -lastUpdated],
    })
  }
  const rows = firstOf(matches, limit, (a, b) => compareOrders(a.order, b.order))
  const isNew = withCreate && key !== "" && !isTaken
  return [...rows.map(({ item }) => item), ...(isNew ? newObjectRows(query) : [])]
}

// Reads the names of all notes in advance. For ten thousand notes the first time takes too long for a key.
registerPreload(async () => void suggestObjects("-"))

/** The types that a new object can have. */
export const classRows = (title: string): SuggestItem[] =>
  createMenuClasses(title, customClassIds()).map(objectClassId => ({
    kind: "newObject",
    title,
    objectClassId,
    pick: true,
  }))

export const showMoreTypes = (title: string): void =>
  suggestMenuState.setState({ moreFor: title, items: classRows(title), index: 0 })

export const hideMoreTypes = (): void => {
  const items = suggestObjects(suggestMenuState.getState().query)
  const index = items.findIndex(({ kind }) => kind === "moreTypes")
  suggestMenuState.setState({ moreFor: null, items, index: Math.max(0, index) })
}
