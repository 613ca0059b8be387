import { normalizePart } from "#model/blocks/block.ts"
import { keyBetween } from "#model/blocks/orderKeys.ts"
import type { Row, SqlValue } from "../store/buckets.ts"
import type { RowDraft } from "./rowDraft.ts"

/** Where a block stands. Half of one place and half of another is no place, so these go together. */
export const placeColumns = ["object_id", "part", "parent_id", "sort_key"] as const

export const samePart = (a: SqlValue | undefined, b: SqlValue | undefined): boolean =>
  normalizePart(a) === normalizePart(b)

const byKey = (a: Row, b: Row): number => {
  const [left, right] = [String(a.sort_key), String(b.sort_key)]
  return left < right ? -1 : left > right ? 1 : 0
}

/** The top-level blocks of one part of an object, in order. */
export const topLevelOf = (
  rows: RowDraft,
  objectId: string,
  part: SqlValue | undefined,
): readonly Row[] =>
  rows
    .blocksBy("object_id", objectId)
    .filter(row => row.parent_id === null && samePart(row.part, part))
    .sort(byKey)

export const childrenOf = (rows: RowDraft, parentId: string): readonly Row[] =>
  rows.blocksBy("parent_id", parentId).sort(byKey)

/** An order key right after another one among siblings. */
export const keyAfter = (lower: string | null, siblings: readonly Row[]): string => {
  const upper = siblings.find(row => lower === null || String(row.sort_key) > lower)
  // Without room between them two blocks share a key; a device gives them new ones when it moves one.
  return keyBetween(lower, upper ? String(upper.sort_key) : null) ?? lower ?? "a0"
}

/** The keys that were given out last, so that a thousand blocks don't each look for the end. */
const endKeys = new WeakMap<RowDraft, Map<string, string>>()

/** A key below everything at the top of a part, and below those given out before. */
export const keyAtEnd = (rows: RowDraft, objectId: string, part: SqlValue | undefined): string => {
  let keys = endKeys.get(rows)
  if (!keys) endKeys.set(rows, (keys = new Map()))
  const place = `${normalizePart(part)} ${objectId}`
  const last = keys.get(place) ?? topLevelOf(rows, objectId, part).at(-1)?.sort_key
  const key = keyAfter(last === undefined ? null : String(last), [])
  keys.set(place, key)
  return key
}
