/** Suggests notes for the list at the caret. */

import { registerPreload } from "#core/navigation/dialogs/lazyComponents.tsx"
import { classIds } from "#model/objects/builtinClasses.ts"
import { customClassIds } from "#model/objects/classRegistry.ts"
import { type Objects, objectsThat } from "#model/objects/objectGroups.ts"
import { isLive, type ObjectRecord } from "#model/objects/objectRecord.ts"
import { outlineStore } from "#model/store/outlineStore.ts"
import { closeness, isWholeMatch, nameMatcher, rankOfMatch } from "#model/titles/nameMatching.ts"
import { isTag, nameKeysOf, objectsCalled } from "#model/titles/objectNames.ts"
import { titleKey } from "#model/titles/titleKeys.ts"
import { rankByParentPath } from "#model/titles/titlePaths.ts"
import { firstOf } from "#shared/lib/firstOf.ts"
import { classifyNewTitle, createMenuClasses } from "./newTitleClasses.ts"
import { type SuggestItem, type SuggestItemOf, suggestMenuState } from "./suggestState.ts"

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

/**
 * The notes that match a typed text, the most likely first, and then rows for new notes. If no name contains
 * the text, a new note comes first: Enter must not link to one that only has some of the words.
 */
export const suggestObjects = (query: string, withCreate = true): SuggestItem[] => {
  const { objects, objectId: shownId } = outlineStore.getState()
  const key = titleKey(query)
  const matchOf = nameMatcher(query)
  const parentRank = rankByParentPath(query)
  let isTaken = false
  let isWhole = false
  const matches: { item: SuggestItemOf<"object">; order: Order }[] = []
  for (const object of liveNotes(objects).values()) {
    const match = matchOf(object)
    if (!match) continue
    isTaken ||= (match.closeness === closeness.equal && !match.isPlain) || isNamed(object, key)
    const { id: objectId, title, objectClassId, lastUpdated } = object
    if (objectClassId === classIds.template) continue
    isWhole ||= isWholeMatch(match)
    matches.push({
      item: {
        kind: "object",
        objectId,
        title,
        objectClassId,
        ...(match.alias !== undefined && { alias: match.alias }),
      },
      order: [
        key ? rankOfMatch(object, match) : 0,
        parentRank(title),
        objectId === shownId ? 1 : 0,
        -lastUpdated,
      ],
    })
  }
  const rows = firstOf(matches, limit, (a, b) => compareOrders(a.order, b.order)).map(
    ({ item }) => item,
  )
  const isNew = withCreate && key !== "" && !isTaken
  const newRows = isNew ? newObjectRows(query) : []
  return isWhole ? [...rows, ...newRows] : [...newRows, ...rows]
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
