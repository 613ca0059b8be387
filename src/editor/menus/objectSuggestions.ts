import { registerPreload } from "#core/navigation/dialogs/lazyComponents.tsx"
import { classIds } from "#model/objects/builtinClasses.ts"
import { customClassIds } from "#model/objects/classRegistry.ts"
import { type Objects, objectsThat } from "#model/objects/objectGroups.ts"
import { isLive } from "#model/objects/objectRecord.ts"
import { outlineStore } from "#model/store/outlineStore.ts"
import { isTag, objectsCalled } from "#model/titles/objectNames.ts"
import { titleKey } from "#model/titles/titleKeys.ts"
import { titleParentChange } from "#model/titles/titlePaths.ts"
import { compareOrders, firstOf, isNamed, matchName, type Order } from "./nameMatches.ts"
import { classifyNewTitle, createMenuClasses } from "./newTitleClasses.ts"
import { type SuggestItem, type SuggestItemOf, suggestMenuState } from "./suggestState.ts"

const limit = 8

const liveNotes = objectsThat(object => isLive(object) && !isTag(object))

/** Also by several notes that have it for an alias, which no note can then be called. */
export const isNameTaken = (objects: Objects, name: string): boolean =>
  objectsCalled(objects, name).some(object => !isTag(object))

export const newObjectRows = (query: string): SuggestItem[] => {
  const { title, direct, more } = classifyNewTitle(query)
  return [
    ...direct.map(objectClassId => ({ kind: "newObject", title, objectClassId }) as const),
    ...(more ? [{ kind: "moreTypes", title } as const] : []),
  ]
}

/** The notes that a typed text may mean, the likeliest first, then what could be made of it. */
export const suggestObjects = (query: string, withCreate = true): SuggestItem[] => {
  const { objects, objectId: shownId } = outlineStore.getState()
  const key = titleKey(query)
  const parentRank = titleParentChange(query)
  let isTaken = false
  const matches: { item: SuggestItemOf<"object">; order: Order }[] = []
  for (const object of liveNotes(objects).values()) {
    const match = matchName(object, key)
    if (!match) continue
    isTaken ||= isNamed(object, key)
    const { id: objectId, title, objectClassId, lastUpdated } = object
    if (objectClassId === classIds.template) continue
    const nameRank = match.key === key ? 0 : match.key.startsWith(key) ? 1 : 2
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
  const rows = firstOf(matches, (a, b) => compareOrders(a.order, b.order), limit)
  const isNew = withCreate && key !== "" && !isTaken
  return [...rows.map(({ item }) => item), ...(isNew ? newObjectRows(query) : [])]
}

// The names of ten thousand notes take longer to read for the first time than a key may.
registerPreload(async () => void suggestObjects("-"))

/** The choice of classes for a new object. */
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
