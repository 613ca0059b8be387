import { placeColumns } from "#exchange/mergeRow.ts"
import type { Steps } from "../fairness/groupCommit.ts"
import type { Row } from "../store/buckets.ts"
import { settleDeletedNotes } from "./deletedNotes.ts"
import { byKey, keyWithin, type RowDraft, readBlocks, samePart } from "./rowDraft.ts"
import { isRowThere, pickColumns, refuseLate, type Upload } from "./uploadSession.ts"

/**
 * Makes the trees sound after all changes of an upload. Each device had sound trees, but together their
 * changes can put blocks under deleted ones or under each other. Such blocks move to the nearest place, so
 * no text is lost.
 */

function* childrenOf(rows: RowDraft, parentId: string): Steps<readonly Row[]> {
  return (yield* readBlocks(rows, "parent_id", parentId)).sort(byKey)
}

const parentOf = (upload: Upload, id: string): string | null => {
  const block = upload.rows.read("blocks", id)
  if (!isRowThere(block) || typeof block.parent_id !== "string") return null
  return isRowThere(upload.rows.read("blocks", block.parent_id)) ? block.parent_id : null
}

/** Moves a block back to its place before the upload, or to the top level if that has been tried. */
const putBack = (upload: Upload, id: string, wasPutBack: boolean): void => {
  const { rows } = upload
  const block = rows.read("blocks", id)!
  const stored = rows.readStored("blocks", id)
  const place =
    isRowThere(stored) && !wasPutBack ? pickColumns(stored, placeColumns) : { parent_id: null }
  rows.write("blocks", { ...block, ...place }, "server")
}

/** Undoes the later of two moves by which two devices have put blocks under each other. */
function* breakCycles(upload: Upload, moved: readonly string[]): Steps<void> {
  const sound = new Set<string>()
  const putBackOnce = new Set<string>()
  const waiting = [...moved]
  for (let id = waiting.pop(); id !== undefined; id = waiting.pop()) {
    yield
    const path = new Set<string>()
    let at: string | null = id
    while (at !== null && !sound.has(at) && !path.has(at)) {
      yield
      path.add(at)
      at = parentOf(upload, at)
    }
    if (at === null || sound.has(at)) {
      for (const step of path) sound.add(step)
      continue
    }
    const steps = [...path]
    const ring = steps.slice(steps.indexOf(at))
    const moveOf = (step: string) => upload.placedBy.get(step) ?? -1
    const last = ring.reduce((a, b) => (moveOf(b) > moveOf(a) ? b : a))
    if (moveOf(last) >= 0) refuseLate(upload, moveOf(last), "cycle")
    putBack(upload, last, putBackOnce.has(last))
    putBackOnce.add(last)
    waiting.push(id)
  }
}

/** Returns a function that gives blocks whose parent was deleted a new place, where the parent was. */
const createAdoption = (upload: Upload) => {
  const { rows } = upload
  /** For each deleted block, the last order key that was given out in its place, and the one behind. */
  const slots = new Map<string, { readonly last: string; readonly next: string | null }>()

  /** The lowest order key behind another one, among the blocks under a parent or on top of an object. */
  function* nextKey(block: Row, parent: Row | undefined, key: string): Steps<string | null> {
    const siblings = parent
      ? rows.eachBlock("parent_id", parent.id)
      : rows.eachBlock("object_id", String(block.object_id))
    let next: string | null = null
    for (const row of siblings) {
      yield
      const other = String(row.sort_key)
      if (row.id === block.id || other <= key || (next !== null && other >= next)) continue
      if (parent || (row.parent_id === null && samePart(row.part, block.part))) next = other
    }
    return next
  }

  function* isBelow(id: string, ancestorId: string): Steps<boolean> {
    for (let at: string | null = id; at !== null; at = parentOf(upload, at)) {
      yield
      if (at === ancestorId) return true
    }
    return false
  }

  return function* (block: Row): Steps<Row> {
    const seen = new Set<string>()
    let slot: Row | undefined
    let above: Row | undefined
    for (let id = block.parent_id; typeof id === "string" && !seen.has(id); ) {
      yield
      seen.add(id)
      const next = rows.read("blocks", id)
      if (isRowThere(next)) above = next
      if (!next || above) break
      slot = next
      id = next.parent_id ?? null
    }
    const isHome =
      above && above.space_id === block.space_id && !(yield* isBelow(above.id, block.id))
    const parent = isHome ? above : undefined
    const home = parent ?? block
    const place = {
      ...pickColumns(home, ["object_id", "part"]),
      parent_id: parent?.id ?? null,
    }
    if (!slot) return { ...block, ...place }
    const known = slots.get(slot.id)
    const key = known?.last ?? String(slot.sort_key)
    const next = known ? known.next : yield* nextKey(block, parent, key)
    const last = keyWithin(key, next)
    slots.set(slot.id, { last, next })
    return { ...block, ...place, sort_key: last }
  }
}

const isElsewhere = (block: Row, parent: Row): boolean =>
  block.object_id !== parent.object_id || !samePart(block.part, parent.part)

export function* settleTrees(upload: Upload): Steps<void> {
  const { rows } = upload
  yield* settleDeletedNotes(upload)

  const placed: string[] = []
  for (const { before, after } of rows.changes("blocks")) {
    yield
    if (!isRowThere(after)) continue
    const hasParent = isRowThere(before) && before.parent_id === after.parent_id
    if (!hasParent || isElsewhere(before, after)) placed.push(after.id)
  }
  yield* breakCycles(upload, placed)

  // Blocks under deleted or moved ones come after those that the upload has placed.
  const waiting = new Set(placed)
  for (const { before, after } of rows.changes("blocks")) {
    yield
    if (isRowThere(before) && (!isRowThere(after) || isElsewhere(before, after))) {
      for (const child of yield* childrenOf(rows, after.id)) waiting.add(child.id)
    }
  }
  const adopt = createAdoption(upload)
  /** Settles a block and returns those that have to follow it. */
  function* settle(id: string): Steps<readonly Row[]> {
    const block = rows.read("blocks", id)
    if (!isRowThere(block) || block.parent_id === null) return []
    const parent = rows.read("blocks", String(block.parent_id))
    const isKept = isRowThere(parent) && parent.space_id === block.space_id
    if (isKept && !isElsewhere(block, parent)) return []
    if (!isKept && upload.atomic) {
      const index = upload.placedBy.get(id)
      if (index !== undefined) refuseLate(upload, index, "invalid_parent")
    }
    // A block follows its parent into another object.
    const settled = isKept
      ? { ...block, ...pickColumns(parent, ["object_id", "part"]) }
      : yield* adopt(block)
    rows.write("blocks", settled, "server")
    return isElsewhere(block, settled) ? yield* childrenOf(rows, id) : []
  }
  for (const id of waiting) {
    const following = [id]
    for (let next = following.pop(); next !== undefined; next = following.pop()) {
      yield
      for (const child of (yield* settle(next)).toReversed()) following.push(child.id)
    }
  }
}
