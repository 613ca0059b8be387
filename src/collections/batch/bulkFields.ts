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
  isLabelProperty,
  isObjectProperty,
  isSystemProperty,
  type PropertyDefinition,
  type PropertyKind,
  type PropertyOption,
} from "#model/objects/propertyKinds.ts"
import { typedValueOf } from "#objects/properties/propertyKindViews.tsx"

/**
 * A property with its defaults filled in. After commonBulkFields, options and targets may hold
 * fewer entries than the property itself, so choices must come from here and not from `property`.
 */
export interface BulkField {
  readonly key: string
  readonly property: PropertyDefinition
  readonly kind: PropertyKind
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

/**
 * Null means that the property can't be changed in bulk: it is locked, has task rules, or is a
 * system property whose kind has no typed value. Properties outside the system ones skip that last
 * check.
 */
export const bulkFieldOf = (property: PropertyDefinition): BulkField | null => {
  const { id: key, kind, multiple = false, options = [] } = property
  if (property.locked || taskProperties.has(key)) return null
  if (isSystemProperty(property) && !typedValueOf(kind)) return null
  return { key, property, kind, multiple, options, targets: propertyTargets(property) }
}

/**
 * Keeps the order of the first list. With no other lists every entry stays, so a single class
 * keeps all its choices.
 */
const inAll = <Entry>(
  entries: readonly Entry[],
  others: readonly (readonly Entry[])[],
  keyOf: (entry: Entry) => string,
): readonly Entry[] =>
  entries.filter(entry => others.every(list => list.some(other => keyOf(other) === keyOf(entry))))

/** What all of the classes have, with the choices that all of them offer. */
export const commonBulkFields = (classIds: Iterable<string>): BulkField[] => {
  // Repeated classes are compared once, and properties that bulkFieldOf turns down vanish here.
  const [first, ...rest] = [...new Set(classIds)].map(id =>
    classProperties(id).flatMap(property => bulkFieldOf(property) ?? []),
  )
  // Without any class there is no first list, and the result is empty.
  return (first ?? []).flatMap(field => {
    // The same key isn't enough: one operation can't fit both a single and a multiple value, or
    // two kinds.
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
    // Options a, b in one class and b, c in another leave b. If they share none, there would be
    // nothing to choose, so the field is dropped.
    const isUseless =
      (isLabelProperty(field.property) && !options.length) ||
      (isObjectProperty(field.property) && !targets.length)
    return isUseless ? [] : [{ ...field, options, targets }]
  })
}
