/*
 * Works out a line's sort key from a list of its siblings' keys, cached per parent, or per object
 * and part at the top level. Each new key joins its list, so the next call counts it even if its
 * row isn't written yet.
 */
import { keyBetween } from "#model/blocks/orderKeys.ts"
import type { Row } from "../store/buckets.ts"
import { childrenOf, type RowDraft, topLevelOf } from "../upload/rowDraft.ts"

export interface LinePlace {
  readonly objectId: string
  readonly part: string
  readonly parentId: string | null
}

/** Gives lines that join others their order keys: behind a given one, or else below all. */
export const createLinePlaces = (rows: RowDraft) => {
  /** Read once, since a thousand lines may come. */
  const keysOf = new Map<string, string[]>()
  return ({ objectId, part, parentId }: LinePlace, above: Row | null | undefined): string => {
    const place = parentId ?? `${objectId} ${part}`
    let keys = keysOf.get(place)
    if (!keys) {
      const siblings =
        parentId === null ? topLevelOf(rows, objectId, part) : childrenOf(rows, parentId)
      keysOf.set(place, (keys = siblings.map(row => String(row.sort_key))))
    }
    const isSibling = above?.object_id === objectId && above.parent_id === parentId
    // A sibling above gives its own key, null means before the first line, and undefined or a line
    // from elsewhere means the end.
    const lower = isSibling ? String(above.sort_key) : above === null ? null : (keys.at(-1) ?? null)
    const after = lower === null ? -1 : keys.findLastIndex(key => key <= lower)
    const key = keyBetween(lower, keys[after + 1] ?? null) ?? lower ?? "a0"
    keys.splice(after + 1, 0, key)
    return key
  }
}
