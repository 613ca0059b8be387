/** Merges the lines of an imported text into a note. */

import { randomUUID } from "node:crypto"
import { sameStored } from "#exchange/mergeRow.ts"
import { kindHolds } from "#model/blocks/blockKinds.ts"
import { keyBetween } from "#model/blocks/orderKeys.ts"
import type { Steps } from "../fairness/groupCommit.ts"
import type { Row } from "../store/buckets.ts"
import { childrenOf, emptyRow, type RowDraft, topLevelOf } from "../upload/rowDraft.ts"
import { isRowThere, type Upload } from "../upload/uploadSession.ts"
import {
  allOf,
  type BroughtLine,
  type ImportedFile,
  type ImportedLine,
  isLaterVersion,
  part,
  recogniseLines,
} from "./importedLines.ts"

interface LinePlace {
  readonly objectId: string
  readonly part: string
  readonly parentId: string | null
}

/** Returns a function that gives order keys to new lines: behind the line `above`, or at the end. */
export const createLinePlaces = (rows: RowDraft) => {
  /** The keys below each parent, read only once, since thousands of lines can follow. */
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
    const lower = isSibling ? String(above.sort_key) : above === null ? null : (keys.at(-1) ?? null)
    const after = lower === null ? -1 : keys.findLastIndex(key => key <= lower)
    const key = keyBetween(lower, keys[after + 1] ?? null) ?? lower ?? "a0"
    keys.splice(after + 1, 0, key)
    return key
  }
}

const columnsOf = ({ kind, content, props }: ImportedLine) => ({
  kind: kind ?? "text",
  content: JSON.stringify(content),
  props: props ? JSON.stringify(props) : null,
})

/**
 * Writes the text of a file into its note: everything at first, and later only what has changed in the file
 * since its last import. What somebody has written, changed or deleted here stays so. If both have changed a
 * line, both lines stand.
 */
export function* mergeLines(upload: Upload, file: ImportedFile) {
  const { rows } = upload
  const { objectId, lines } = file
  const spaceId = rows.read("objects", objectId)?.space_id ?? null
  const { present, others, siblingsOf, known, changed, ...tests } = yield* recogniseLines(
    upload,
    file,
  )
  const { isNewFile, isFromFile, isUntouched, isUnmoved, lastPlaceOf, textOf } = tests

  const placeOf = createLinePlaces(rows)
  let isChanged = false
  const write = (row: Row) => {
    rows.write("blocks", row)
    isChanged = true
  }
  const insert = (line: ImportedLine, parentId: string | null, above: Row | null | undefined) => {
    const isFree = (id: string | undefined): id is string =>
      id !== undefined && rows.mayWrite("blocks", id) && !isRowThere(rows.read("blocks", id))
    const id = [line.id, line.textId].find(isFree) ?? randomUUID()
    const row: Row = {
      ...emptyRow("blocks", id),
      space_id: spaceId,
      object_id: objectId,
      parent_id: parentId,
      sort_key: placeOf({ objectId, part, parentId }, above),
      part,
      ...columnsOf(line),
    }
    write(row)
    return row
  }
  const update = (line: ImportedLine, row: Row) => {
    const { content, ...others } = columnsOf(line)
    const hasText = line.kind !== "diagram" && !kindHolds(line.kind, "cells")
    // What somebody has ticked here stays so, also if its text was corrected in the file.
    const columns = hasText && !isUntouched(row) ? { content } : { content, ...others }
    const isSame = Object.entries(columns).every(([name, value]) => sameStored(row[name], value))
    if (!isSame) write({ ...row, ...columns })
  }

  const move = (id: string, parentId: string | null, above: Row | null | undefined): Row => {
    const sortKey = placeOf({ objectId, part, parentId }, above)
    const row = { ...rows.read("blocks", id)!, parent_id: parentId, sort_key: sortKey }
    write(row)
    return row
  }

  /** The lines of the file, for the next import. */
  const brought = new Map<string, BroughtLine>()
  function* merge(level: readonly ImportedLine[], parentId: string | null): Steps<void> {
    const siblings = siblingsOf.get(parentId) ?? []
    const places = new Map(siblings.map(({ id }, at) => [id, at]))
    const placeIn = (row: Row | undefined) => places.get(row?.id ?? "")
    const first = level.map(line => placeIn(known.get(line))).find(at => at !== undefined)
    // New lines above existing ones stay above them. If all lines are new, they come last.
    let above = first === undefined ? siblings.findLast(isFromFile) : (siblings[first - 1] ?? null)
    const isParentThere = parentId === null || isRowThere(rows.read("blocks", parentId))
    let lastPlace = -1
    let lastInFile = -1
    for (const line of level) {
      yield
      const here = known.get(line)
      if (isRowThere(here) && (changed.has(line) || isUntouched(here))) update(line, here)
      const at = placeIn(here)
      // If the file's order is still the same, somebody has moved one of the other lines here.
      const inFile = here && lastPlaceOf(here)
      const isOtherOrder = inFile !== undefined && inFile < lastInFile
      lastInFile = Math.max(lastInFile, inFile ?? -1)
      // The line has moved in the file, and nobody has moved it here.
      const isMoved =
        isParentThere &&
        isRowThere(here) &&
        here.object_id === objectId &&
        (at === undefined || (at < lastPlace && isOtherOrder)) &&
        isUnmoved(here)
      if (at !== undefined && !isMoved) lastPlace = Math.max(lastPlace, at)
      const row = isMoved ? move(here.id, parentId, above) : (here ?? insert(line, parentId, above))
      const [isEdited, wasMoved] = here ? [!isUntouched(here), !isUnmoved(here)] : [false, false]
      brought.set(line.textId, { rowId: row.id, isEdited, isMoved: wasMoved })
      if (at !== undefined || isMoved || !here) above = row
      yield* merge(line.children, row.id)
    }
  }
  yield* merge(lines, null)

  // Finally, the lines are deleted that are no longer in the file, and that nobody has edited here.

  const taken = new Set(Array.from(known.values(), ({ id }) => id))
  const isLeft = ({ id }: Row): boolean => !taken.has(id) && !others.has(id)
  const gone = present.filter(
    row => isLeft(row) && isFromFile(row) && isUntouched(row) && isUnmoved(row),
  )
  const text = Array.from(allOf(lines), line => line.text).join("\n")
  const earlier = gone.length > 0 ? present.filter(isFromFile).map(textOf).join("\n") : ""
  // Another folder of the same name can have a file of the same name.
  const isSameFile =
    lines.length === 0 ||
    !earlier.trim() ||
    isLaterVersion(text, earlier) ||
    isLaterVersion(earlier, text)
  if (isSameFile) {
    for (const row of gone) write({ ...row, deleted_at: upload.now })
  }
  const isFirst = present.length === 0
  return { isChanged, isFirst, isNewFile, brought }
}
