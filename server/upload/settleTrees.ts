import { placeColumns } from "#exchange/mergeRow.ts"
import type { Steps } from "../fairness/groupCommit.ts"
import { importClient, isRowEditedElsewhere, textWriterOf } from "../history/historyPoints.ts"
import { redirectTarget } from "../links/redirects.ts"
import type { Row } from "../store/buckets.ts"
import { placeAfterMerge } from "./mergedNotes.ts"
import { childrenOf, keyAfter, samePart, topLevelOf } from "./rowDraft.ts"
import {
  isObjectThere,
  isRowThere,
  isSet,
  pickColumns,
  refuseLate,
  type Upload,
} from "./uploadSession.ts"

/**
 * Makes the trees sound after all changes of an upload. Each device had sound trees, but together their
 * changes can put blocks under deleted ones or under each other. Such blocks move to the nearest place, so
 * no text is lost.
 */

/** Devices show the other note in place of a merged one, which nobody could find again when it is back. */
const endMerge = ({ rows, now }: Upload, objectId: string): void => {
  const redirect = rows.read("object_redirects", objectId)
  if (isRowThere(redirect))
    rows.write("object_redirects", { ...redirect, deleted_at: now }, "server")
}

/** Deletes the blocks of deleted objects, or moves them if the object was merged. */
function* settleDeletedObjects(upload: Upload): Steps<void> {
  const { rows, store, clientId, now } = upload
  const keep = (object: Row) => {
    rows.write("objects", { ...object, purged_at: null })
    endMerge(upload, object.id)
  }
  for (const { before, after } of rows.changes("objects")) {
    if (isObjectThere(after) && !isObjectThere(before)) endMerge(upload, after.id)
    if (!isSet(after.purged_at) || !isObjectThere(before)) continue
    const merged = redirectTarget(rows, after.id)
    const target = merged !== null && isObjectThere(rows.read("objects", merged)) ? merged : null
    const op = upload.deletedBy.get(after.id)
    let isEdited = false
    const wasEdited = (id: string) =>
      isRowEditedElsewhere(store, clientId, id, op?.baseVersion ?? 0)
    // Lines that an import has put into the trash have later versions than their note.
    const isKnownTrash = isSet(before.deleted_at) && before.version === op?.baseVersion
    const isImported = (id: string) => isKnownTrash && textWriterOf(store, id) === importClient
    const blocks: Row[] = []
    for (const id of rows.blockIdsBy("object_id", after.id)) {
      yield
      const block = rows.read("blocks", id)
      if (!isRowThere(block) || block.object_id !== after.id) continue
      blocks.push(block)
      isEdited ||= op !== undefined && !target && wasEdited(id) && !isImported(id)
    }
    if (op && !target && (isEdited || wasEdited(after.id))) {
      // Somebody has edited the note, and this device deleted it without having seen that.
      refuseLate(upload, op.index, "edited_elsewhere")
      keep(after)
      continue
    }
    if (!op && !target) {
      // The note was merged into another one, which nobody has any more.
      keep({ ...after, deleted_at: after.deleted_at ?? now })
      continue
    }
    blocks.sort((a, b) => (String(a.sort_key) < String(b.sort_key) ? -1 : 1))
    for (const block of blocks) {
      yield
      if (target === null) rows.write("blocks", { ...block, deleted_at: now })
      else {
        // The device that merged the notes didn't know this block yet.
        const place = placeAfterMerge(upload, pickColumns(block, placeColumns))
        rows.write("blocks", { ...block, ...place }, "server")
      }
    }
  }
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
  /** For each deleted block, the last order key that was given out in its place, and the block behind it. */
  const slots = new Map<string, { readonly last: string; readonly next: readonly Row[] }>()

  const isBelow = (id: string, ancestorId: string): boolean => {
    for (let at: string | null = id; at !== null; at = parentOf(upload, at)) {
      if (at === ancestorId) return true
    }
    return false
  }

  return (block: Row): Row => {
    const seen = new Set<string>()
    let slot: Row | undefined
    let above: Row | undefined
    for (let id = block.parent_id; typeof id === "string" && !seen.has(id); ) {
      seen.add(id)
      const next = rows.read("blocks", id)
      if (isRowThere(next)) above = next
      if (!next || above) break
      slot = next
      id = next.parent_id ?? null
    }
    const isHome = above && above.space_id === block.space_id && !isBelow(above.id, block.id)
    const parent = isHome ? above : undefined
    const home = parent ?? block
    const place = {
      ...pickColumns(home, ["object_id", "part"]),
      parent_id: parent?.id ?? null,
    }
    if (!slot) return { ...block, ...place }
    let { last, next } = slots.get(slot.id) ?? { last: String(slot.sort_key), next: null }
    if (!next) {
      const siblings = parent
        ? childrenOf(rows, parent.id)
        : topLevelOf(rows, String(home.object_id), home.part)
      const after = siblings.find(({ id, sort_key }) => id !== block.id && String(sort_key) > last)
      next = after ? [after] : []
    }
    last = keyAfter(last, next)
    slots.set(slot.id, { last, next })
    return { ...block, ...place, sort_key: last }
  }
}

const isElsewhere = (block: Row, parent: Row): boolean =>
  block.object_id !== parent.object_id || !samePart(block.part, parent.part)

export function* settleTrees(upload: Upload): Steps<void> {
  const { rows } = upload
  yield* settleDeletedObjects(upload)

  const isPlaced = (before: Row | undefined, after: Row) =>
    !isRowThere(before) || before.parent_id !== after.parent_id || isElsewhere(before, after)
  const placed = rows
    .changes("blocks")
    .filter(({ before, after }) => isRowThere(after) && isPlaced(before, after))
    .map(({ after }) => after.id)
  yield* breakCycles(upload, placed)

  // Blocks under deleted or moved ones come after those that the upload has placed.
  const waiting = new Set(placed)
  for (const { before, after } of rows.changes("blocks")) {
    yield
    if (isRowThere(before) && (!isRowThere(after) || isElsewhere(before, after))) {
      for (const child of childrenOf(rows, after.id)) waiting.add(child.id)
    }
  }
  const adopt = createAdoption(upload)
  /** Settles a block and returns those that have to follow it. */
  const settle = (id: string): readonly Row[] => {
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
      : adopt(block)
    rows.write("blocks", settled, "server")
    return isElsewhere(block, settled) ? childrenOf(rows, id) : []
  }
  for (const id of waiting) {
    const following = [id]
    for (let next = following.pop(); next !== undefined; next = following.pop()) {
      yield
      for (const child of settle(next).toReversed()) following.push(child.id)
    }
  }
}
