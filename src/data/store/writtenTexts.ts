/**
 * Remembers the last texts that this device has written into its lines. A text that a page hasn't shown yet
 * is either one of these, from another tab, or somebody else's.
 */
import type { LockContext } from "@powersync/common"
import { sameColumn } from "#exchange/mergeRow.ts"
import type { BlockRow } from "#exchange/rowMappers.ts"
import { followLinks } from "./mergedLinks.ts"
import { idList, inIds } from "./rowReads.ts"

type Line = Pick<BlockRow, "id" | "content">

/** `before` has the lines as other tabs may still show them. New ones are only here. */
export const rememberTexts = async (
  tx: LockContext,
  written: readonly Line[],
  before: readonly Line[],
): Promise<void> => {
  const texts = new Map(before.map(({ id, content }) => [id, content]))
  const rows = written.filter(({ id, content }) => (texts.get(id) ?? content) !== content)
  if (!rows.length) return
  await tx.execute(
    `INSERT OR REPLACE INTO local_texts (id, content)
    SELECT value ->> 0, value ->> 1 FROM json_each(?)`,
    [JSON.stringify(rows.map(({ id, content }) => [id, content]))],
  )
}

/** The lines among these whose text this device has written. */
export const findWrittenHere = async (
  tx: LockContext,
  rows: readonly BlockRow[],
): Promise<ReadonlySet<string>> => {
  if (!rows.length) return new Set()
  const written = await tx.getAll<Line>(`SELECT id, content FROM local_texts WHERE id ${inIds}`, [
    idList(rows.map(({ id }) => id)),
  ])
  if (!written.length) return new Set()
  const follow = await followLinks(tx, rows)
  const texts = new Map(written.map(follow).map(({ id, content }) => [id, content]))
  const isHere = ({ id, content }: BlockRow) =>
    texts.has(id) && sameColumn("content", texts.get(id), content)
  return new Set(rows.filter(isHere).map(({ id }) => id))
}
