/** Suggests notes for the list at the caret. */

import { registerPreload } from "#core/navigation/dialogs/lazyComponents.tsx"
import { classIds } from "#model/objects/builtinClasses.ts"
import { customClassIds } from "#model/objects/classRegistry.ts"
import { type Objects, objectsThat } from "#model/objects/objectGroups.ts"
import { isLive } from "#model/objects/objectRecord.ts"
import { outlineStore } from "#model/store/outlineStore.ts"
import { newestFirst, type RankedObject, rankObjectsByTitle } from "#model/titles/nameMatching.ts"
import { isTag, objectsCalled } from "#model/titles/objectNames.ts"
import { titleKey } from "#model/titles/titleKeys.ts"
import { classifyNewTitle, createMenuClasses } from "./newTitleClasses.ts"
import { type SuggestItem, suggestMenuState } from "./suggestState.ts"

const limit = 8

const offered = objectsThat(
  object => isLive(object) && !isTag(object) && object.objectClassId !== classIds.template,
)

/** Whether a note has this name. It can also be an alias of several notes. */
export const isNameTaken = (objects: Objects, name: string): boolean =>
  objectsCalled(objects, name).some(object => !isTag(object))

export const objectRow = ({ object, alias }: RankedObject): SuggestItem => {
  const { id: objectId, title, objectClassId } = object
  return { kind: "object", objectId, title, objectClassId, ...(alias !== undefined && { alias }) }
}

export const newObjectRows = (query: string): SuggestItem[] => {
  const { title, direct, more } = classifyNewTitle(query)
  return [
    ...direct.map(objectClassId => ({ kind: "newObject", title, objectClassId }) as const),
    ...(more ? [{ kind: "moreTypes", title } as const] : []),
  ]
}

/** The notes that match a typed text, and then rows for new ones. The note that one is in comes last among equals. */
export const suggestObjects = (query: string, withCreate = true): SuggestItem[] => {
  const { objects, objectId: shownId } = outlineStore.getState()
  const found = rankObjectsByTitle(
    offered(objects).values(),
    query,
    limit,
    (a, b) => Number(a.id === shownId) - Number(b.id === shownId) || newestFirst(a, b),
  )
  const isNew = withCreate && titleKey(query) !== "" && !isNameTaken(objects, query)
  return [...found.map(objectRow), ...(isNew ? newObjectRows(query) : [])]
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
