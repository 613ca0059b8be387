/** The properties that can be changed for many objects at once. */
import {
  taskCompletedProperty,
  taskDateProperty,
  taskDeadlineProperty,
  taskRepeatProperty,
  taskStatusProperty,
} from "#model/objects/builtinProperties.ts"
import { classProperties, propertyTargets } from "#model/objects/classRegistry.ts"
import {
  isSystemProperty,
  type PropertyDefinition,
  type PropertyOption,
} from "#model/objects/propertyKinds.ts"

export type BulkKind = "text" | "url" | "number" | "date" | "checkbox" | "label" | "object"

export interface BulkField {
  readonly key: string
  readonly property: PropertyDefinition
  readonly kind: BulkKind
  readonly multiple: boolean
  readonly options: readonly PropertyOption[]
  /** The classes of the objects that it can point at. */
  readonly targets: readonly string[]
}

/** Each of them has rules of its own, which a plain write would pass over. */
const taskProperties = new Set(
  [
    taskStatusProperty,
    taskDateProperty,
    taskDeadlineProperty,
    taskRepeatProperty,
    taskCompletedProperty,
  ].map(({ id }) => id),
)

const plainKinds: readonly string[] = ["text", "url", "number", "date", "checkbox"]

export const bulkFieldOf = (property: PropertyDefinition): BulkField | null => {
  const { id: key, kind, multiple = false, options = [] } = property
  if (property.locked || taskProperties.has(key)) return null
  const plain = { key, property, multiple: false, options: [], targets: [] }
  if (kind === "description") return { ...plain, kind: "text" }
  if (isSystemProperty(property)) return null
  if (kind === "label") return { ...plain, kind, multiple, options }
  if (kind === "object") return { ...plain, kind, multiple, targets: propertyTargets(property) }
  return plainKinds.includes(kind) ? { ...plain, kind: kind as BulkKind } : null
}

const inAll = <Entry>(
  entries: readonly Entry[],
  others: readonly (readonly Entry[])[],
  keyOf: (entry: Entry) => string,
): readonly Entry[] =>
  entries.filter(entry => others.every(list => list.some(other => keyOf(other) === keyOf(entry))))

/** What all of the classes have, with the choices that all of them offer. */
export const commonBulkFields = (classIds: Iterable<string>): BulkField[] => {
  const [first, ...rest] = [...new Set(classIds)].map(id =>
    classProperties(id).flatMap(property => bulkFieldOf(property) ?? []),
  )
  return (first ?? []).flatMap(field => {
    const same = rest.map(fields =>
      fields.find(
        ({ key, kind, multiple }) =>
          key === field.key && kind === field.kind && multiple === field.multiple,
      ),
    )
    if (same.includes(undefined)) return []
    const others = same as BulkField[]
    const options = inAll(
      field.options,
      others.map(other => other.options),
      ({ id }) => id,
    )
    const targets = inAll(
      field.targets,
      others.map(other => other.targets),
      id => id,
    )
    const isUseless =
      (field.kind === "label" && !options.length) || (field.kind === "object" && !targets.length)
    return isUseless ? [] : [{ ...field, options, targets }]
  })
}
