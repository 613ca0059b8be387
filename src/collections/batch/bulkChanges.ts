/** Works out what a change of one property does to each of many objects. */

import { updateObjectsBatch } from "#data/objects/updateObject.ts"
import { offerUndo } from "#data/undo/undoToasts.ts"
import { cleanProperties } from "#model/links/iconsAndCovers.ts"
import {
  taskCompletedProperty,
  taskDateProperty,
  taskDeadlineProperty,
  taskRepeatProperty,
  taskStatusProperty,
} from "#model/objects/builtinProperties.ts"
import { classProperties, propertyTargets } from "#model/objects/classRegistry.ts"
import { isLive, type ObjectRecord } from "#model/objects/objectRecord.ts"
import {
  isLabelProperty,
  isObjectProperty,
  isSystemProperty,
  kindInfo,
  type PropertyDefinition,
  type PropertyKind,
  type PropertyOption,
} from "#model/objects/propertyKinds.ts"
import { idsIn } from "#model/objects/propertyValues.ts"
import { typedValueOf } from "#objects/properties/propertyKindViews.tsx"
import { textOf } from "#shared/lib/textOf.ts"

// The properties that can be changed for many objects at once

export interface BulkField {
  readonly key: string
  readonly property: PropertyDefinition
  readonly kind: PropertyKind
  readonly multiple: boolean
  readonly options: readonly PropertyOption[]
  /** The classes of the objects that the property can link to. */
  readonly targets: readonly string[]
}

/** Properties with rules of their own, which writing them directly would break. */
const taskProperties = new Set(
  [
    taskStatusProperty,
    taskDateProperty,
    taskDeadlineProperty,
    taskRepeatProperty,
    taskCompletedProperty,
  ].map(({ id }) => id),
)

export const bulkFieldOf = (property: PropertyDefinition): BulkField | null => {
  const { id: key, kind, multiple = false, options = [] } = property
  if (property.locked || taskProperties.has(key)) return null
  if (isSystemProperty(property) && !typedValueOf(kind)) return null
  return { key, property, kind, multiple, options, targets: propertyTargets(property) }
}

const inAll = <Entry>(
  entries: readonly Entry[],
  others: readonly (readonly Entry[])[],
  keyOf: (entry: Entry) => string,
): readonly Entry[] =>
  entries.filter(entry => others.every(list => list.some(other => keyOf(other) === keyOf(entry))))

/** The properties that all classes have in common, with the options that all of them offer. */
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
      (isLabelProperty(field.property) && !options.length) ||
      (isObjectProperty(field.property) && !targets.length)
    return isUseless ? [] : [{ ...field, options, targets }]
  })
}

export type BulkOp =
  | { readonly op: "clear" }
  | { readonly op: "set"; readonly value: unknown }
  | { readonly op: "add" | "remove"; readonly ids: readonly string[] }

export interface BulkChange<Value = unknown> {
  readonly id: string
  readonly before: Value
  readonly after: Value
}

/** The value as it is stored, or undefined for none. */
const normalizeBulkValue = (kind: PropertyKind, value: unknown): unknown => {
  const { value: shape } = kindInfo(kind)
  switch (shape) {
    case "options":
    case "objects": {
      const ids = idsIn(value)
      return ids.length ? ids : undefined
    }
    case "boolean":
      return value === true
    case "number":
      return Number.isFinite(value) ? value : undefined
    case "text":
    case "date":
      return textOf(value).trim() || undefined
    // Lists can't be changed for many objects at once.
    case "list":
    case "iteration":
    case "objectField":
      return undefined
    default:
      return shape satisfies never
  }
}

const sameBulkValue = (kind: PropertyKind, a: unknown, b: unknown): boolean => {
  const [first, second] = [normalizeBulkValue(kind, a), normalizeBulkValue(kind, b)]
  if (!Array.isArray(first) || !Array.isArray(second)) return first === second
  return first.length === second.length && first.every(id => second.includes(id))
}

const changedIds = (
  op: Exclude<BulkOp, { op: "clear" }>,
  current: readonly string[],
  keep: (ids: readonly string[]) => readonly string[],
): readonly string[] => {
  if (op.op !== "set") {
    return op.op === "add"
      ? [...new Set([...current, ...keep(op.ids)])]
      : current.filter(id => !op.ids.includes(id))
  }
  const wanted = idsIn(op.value)
  const kept = keep(wanted)
  // Only the object itself was chosen, and it can't link to itself.
  return wanted.length && !kept.length ? current : kept
}

export const applyBulkOp = (
  { kind, multiple }: Pick<BulkField, "kind" | "multiple">,
  op: BulkOp,
  current: unknown,
  objectId: string,
): unknown => {
  if (op.op === "clear") return undefined
  const { value } = kindInfo(kind)
  if (value !== "options" && value !== "objects") {
    return op.op === "set" ? normalizeBulkValue(kind, op.value) : current
  }
  const ids = changedIds(op, idsIn(current), list =>
    value === "objects" ? list.filter(id => id !== objectId) : list,
  )
  const next = multiple ? ids : ids.slice(-1)
  return next.length ? next : undefined
}

/** The changes for these objects, without those that would change nothing. */
export const bulkChangesFor = (
  objects: readonly ObjectRecord[],
  field: BulkField,
  op: BulkOp,
): BulkChange[] =>
  objects.filter(isLive).flatMap(({ id, properties }) => {
    const before = properties[field.key]
    const after = applyBulkOp(field, op, before, id)
    return sameBulkValue(field.kind, before, after) ? [] : [{ id, before, after }]
  })

// Writes a change of many objects, and tells the user how many it reached

interface BulkWrite<Value> {
  readonly changes: readonly BulkChange<Value>[]
  readonly set: (object: ObjectRecord, value: Value, now: number) => ObjectRecord
  readonly message: (count: number) => string
}

/** Resolves to the number of objects that were written. */
export const applyBulkChanges = async <Value>({
  changes,
  set,
  message,
}: BulkWrite<Value>): Promise<number> => {
  const values = new Map(changes.map(({ id, after }) => [id, after]))
  const { ids, step } = await updateObjectsBatch(values.keys(), (object, now) =>
    set(object, values.get(object.id) as Value, now),
  )
  if (step) offerUndo(message(ids.length), step)
  return ids.length
}

/** `touch` says whether the change counts as work on the objects, and so changes their time. */
export const setProperty =
  (key: string, touch: boolean): BulkWrite<unknown>["set"] =>
  (object, value, now) => ({
    ...object,
    properties: cleanProperties({ ...object.properties, [key]: value }),
    lastUpdated: touch ? now : object.lastUpdated,
  })
