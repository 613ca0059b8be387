/** What a change of one property means for each of many objects. */
import { isLive, type ObjectRecord } from "#model/objects/objectRecord.ts"
import { kindInfo, type PropertyKind } from "#model/objects/propertyKinds.ts"
import { idsIn } from "#model/objects/propertyValues.ts"
import { textOf } from "#shared/lib/textOf.ts"
import type { BulkField } from "./bulkFields.ts"

export type BulkOp =
  | { readonly op: "clear" }
  | { readonly op: "set"; readonly value: unknown }
  | { readonly op: "add" | "remove"; readonly ids: readonly string[] }

export interface BulkChange<Value = unknown> {
  readonly id: string
  readonly before: Value
  readonly after: Value
}

/** Undefined stands for no value. */
const normalizeBulkValue = (kind: PropertyKind, value: unknown): unknown => {
  switch (kindInfo(kind).value) {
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
    // Not changed for many objects at once.
    case "list":
    case "iteration":
    case "objectField":
      return undefined
  }
}

export const sameBulkValue = (kind: PropertyKind, a: unknown, b: unknown): boolean => {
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
  // Only the object itself was chosen, which it can't point at.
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

/** Only those that really change. */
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
