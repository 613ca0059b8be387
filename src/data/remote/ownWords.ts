/**
 * When another device was first to write in a line, the words that this device wrote there move to
 * a line of their own (see `ownLines.ts`). Here the page shows them there, and the caret moves
 * along.
 */
import { sameColumn } from "#exchange/mergeRow.ts"
import { type BlockRow, blockToRow } from "#exchange/rowMappers.ts"
import { isUnitKind } from "#model/blocks/blockKinds.ts"
import { savedVersions, unsavedEdits } from "../saving/saveScheduler.ts"
import { queuedSql } from "../store/dataStore.ts"

export interface OwnLine {
  readonly line_id: string
  readonly own_id: string
}

/** The lines to which words of this device have moved, with the lines from which they came. */
export const readOwnLines = (objectId: string): Promise<OwnLine[]> =>
  queuedSql.rows<OwnLine>(
    `SELECT line_id, own_id FROM local_own_words JOIN blocks ON id = own_id WHERE object_id = ?`,
    () => [objectId],
  )

const isSameText = (a: BlockRow, b: BlockRow): boolean =>
  sameColumn("content", a.content, b.content) && sameColumn("props", a.props, b.props)

/**
 * Lines whose words have moved in the database but not yet on this page: the new id by the old one.
 */
export const movedWords = (
  objectId: string,
  ownLines: readonly OwnLine[],
  local: readonly BlockRow[],
  remote: readonly BlockRow[],
): ReadonlyMap<string, string> => {
  const { blocks: unsaved } = unsavedEdits(objectId)
  const isFollowed = (id: string) => unsaved.has(id) || local.some(row => row.id === id)
  const moved = new Map<string, string>()
  for (const { line_id, own_id } of ownLines) {
    const shown = isFollowed(own_id) ? undefined : local.find(({ id }) => id === line_id)
    if (!shown || (shown.content === "[]" && !isUnitKind(shown.kind))) continue
    const stored = remote.find(({ id }) => id === line_id)
    const versions = savedVersions(objectId, line_id).map(block => blockToRow(block, objectId))
    // If the line shows the text of the others, or an edit of it, the words have been moved
    // already.
    const isOwn = [shown, ...versions].every(row => !stored || !isSameText(row, stored))
    if (isOwn) moved.set(line_id, own_id)
  }
  return moved
}

/** The rows of the page after the words have moved, at the places that the database gives them. */
export const moveWords = (
  local: readonly BlockRow[],
  remote: readonly BlockRow[],
  moved: ReadonlyMap<string, string>,
): readonly BlockRow[] => {
  if (!moved.size) return local
  const stored = new Map(remote.map(row => [row.id, row]))
  return local.map(row => {
    const own = moved.get(row.id)
    if (own !== undefined) {
      const { object_id, part, parent_id, sort_key } = stored.get(own)!
      return { ...row, id: own, object_id, part, parent_id, sort_key }
    }
    // Lines that were added under the words and aren't saved yet move with them.
    const parent =
      stored.has(row.id) || row.parent_id === null ? undefined : moved.get(row.parent_id)
    return parent === undefined ? row : { ...row, parent_id: parent }
  })
}
