/** Links between objects that live in properties rather than in outline text. */
import { classIds } from "./builtinClasses.ts"
import { classProperties, installedClasses } from "./classRegistry.ts"
import { cacheLast, groupIn, groupObjects, type Objects } from "./objectGroups.ts"
import { isLive, type ObjectProperties, type ObjectRecord } from "./objectRecord.ts"
import { isObjectProperty, type ObjectProperty, type PropertyDefinition } from "./propertyKinds.ts"
import { linkedIdsOf, removeValue, tagsOf } from "./propertyValues.ts"

const objectPropertiesOf = ({ objectClassId }: ObjectRecord): readonly ObjectProperty[] =>
  objectPropertiesByClass(installedClasses())(objectClassId)

/** Looked up once per class, for walks over many objects. */
const objectPropertiesByClass = cacheLast((_classes: unknown) => {
  const byClass = new Map<string, readonly ObjectProperty[]>()
  return (classId: string): readonly ObjectProperty[] => {
    let properties = byClass.get(classId)
    if (!properties) {
      properties = classProperties(classId).filter(isObjectProperty)
      byClass.set(classId, properties)
    }
    return properties
  }
})

const linkedFrom = (object: ObjectRecord): readonly string[] =>
  isLive(object)
    ? objectPropertiesOf(object).flatMap(property => linkedIdsOf(object.properties, property))
    : []

/** The objects whose properties point at an object, by the id of that object. */
const linkingObjects = groupObjects(linkedFrom, installedClasses)

/** The live objects that are tagged with a tag, by its id. */
export const taggedObjects = groupObjects(object =>
  isLive(object) && object.objectClassId !== classIds.tag ? tagsOf(object) : [],
)

export interface PropertyBacklink {
  readonly source: ObjectRecord
  readonly property: PropertyDefinition
}

/** The live objects that point at a live object, each with the property that does. */
export const propertyBacklinks = (objects: Objects, id: string): PropertyBacklink[] => {
  const target = objects.get(id)
  if (!target || !isLive(target)) return []
  return [...groupIn(linkingObjects(objects), id).values()]
    .filter(source => source.id !== id)
    .flatMap(source =>
      objectPropertiesOf(source)
        .filter(property => linkedIdsOf(source.properties, property).includes(id))
        .map(property => ({ source, property })),
    )
}

/** The ids of the live objects outside `ids` that are tagged with one of them or point at one. */
export const objectsLinkingTo = (objects: Objects, ids: Iterable<string>): string[] => {
  const targets = new Set(ids)
  const linking = new Set<string>()
  for (const target of targets) {
    for (const groups of [taggedObjects(objects), linkingObjects(objects)]) {
      for (const id of groupIn(groups, target).keys()) if (!targets.has(id)) linking.add(id)
    }
  }
  return [...linking]
}

interface PropertyEdge {
  readonly source: string
  readonly target: string
}

/** All links from property values between live objects. */
export const propertyEdges = (objects: ReadonlyMap<string, ObjectRecord>): PropertyEdge[] => {
  const edges: PropertyEdge[] = []
  for (const object of objects.values()) {
    if (!isLive(object)) continue
    for (const property of objectPropertiesOf(object)) {
      for (const id of linkedIdsOf(object.properties, property)) {
        const target = id === object.id ? undefined : objects.get(id)
        if (target && isLive(target)) edges.push({ source: object.id, target: id })
      }
    }
  }
  return edges
}

/** Replaces an id in the object's properties. Null if they don't contain it. */
export const replaceObjectReference = (
  object: ObjectRecord,
  oldId: string,
  newId: string,
): ObjectProperties | null => {
  const changes: Record<string, readonly string[]> = {}
  for (const property of classProperties(object.objectClassId).filter(isObjectProperty)) {
    const ids = linkedIdsOf(object.properties, property)
    if (!ids.includes(oldId)) continue
    const replaced = new Set(ids.map(id => (id === oldId ? newId : id)))
    replaced.delete(object.id)
    changes[property.id] = [...replaced]
  }
  return Object.keys(changes).length > 0 ? { ...object.properties, ...changes } : null
}

interface LinkedObjectState {
  /** `missing`: not here, but remembered by title. `gone`: trashed or unknown, and not shown. */
  readonly kind: "object" | "missing" | "gone"
  readonly id: string
  readonly title: string
}

type MissingLinks = Readonly<Record<string, string>>

export const linkedObjectStates = (
  ids: readonly string[],
  objects: Objects,
  missingLinks: MissingLinks = {},
): LinkedObjectState[] =>
  ids.map(id => {
    const object = objects.get(id)
    if (object) return { kind: isLive(object) ? "object" : "gone", id, title: object.title }
    return Object.hasOwn(missingLinks, id)
      ? { kind: "missing", id, title: missingLinks[id]! }
      : { kind: "gone", id, title: "" }
  })

/** The change of properties that removes one link. Undefined means that a property goes. */
export const unlinkObject = (
  properties: ObjectProperties,
  property: Pick<PropertyDefinition, "id">,
  id: string,
): Record<string, unknown> => {
  const ids = removeValue(linkedIdsOf(properties, property), id)
  const patch: Record<string, unknown> = { [property.id]: ids.length > 0 ? ids : undefined }
  const missing = properties.missingLinks
  if (missing && Object.hasOwn(missing, id)) {
    const { [id]: _forgotten, ...rest } = missing
    patch.missingLinks = Object.keys(rest).length > 0 ? rest : undefined
  }
  return patch
}
