import { type BlockRow, keepEqualJsonText } from "#exchange/rowMappers.ts"
import { readStoredContent } from "#model/content/storedContent.ts"

/** What a block row says: compared column by column, and joined from two versions of the row. */

/** A block belongs to all of its place or to none of it. */
const columnGroups = [
  ["object_id", "part", "parent_id", "sort_key"],
  ["kind"],
  ["collapsed"],
  ["content"],
  ["props"],
] as const satisfies readonly (readonly (keyof BlockRow)[])[]

export type BlockColumn = (typeof columnGroups)[number][number]

export const blockDataColumns: readonly BlockColumn[] = columnGroups.flat()

/** A malformed text is the same as what was made of it when it was read. */
const repaired = (json: string): string => JSON.stringify(readStoredContent(json))

export const sameColumn = (a: BlockRow, b: BlockRow, column: BlockColumn): boolean => {
  if (a[column] === b[column]) return true
  if (column === "props") return keepEqualJsonText(a.props, b.props) === a.props
  if (column !== "content") return false
  const text = repaired(a.content)
  return keepEqualJsonText(text, repaired(b.content)) === text
}

/** Whether two rows say the same, whenever they were written. */
export const sameBlockRow = (a: BlockRow | undefined, b: BlockRow | undefined): boolean =>
  a && b ? blockDataColumns.every(column => sameColumn(a, b, column)) : a === b

type SameRows = (a: BlockRow, b: BlockRow) => boolean

/**
 * The row with the values of another version wherever `isTaken` says so. That is asked for the place,
 * the text and so on, each time with a comparison of only that.
 */
export const takeColumns = (
  row: BlockRow,
  other: BlockRow,
  isTaken: (same: SameRows) => boolean,
): BlockRow => {
  const taken = columnGroups
    .filter(group => isTaken((a, b) => group.every(column => sameColumn(a, b, column))))
    .flatMap(group => group.map(column => [column, other[column]]))
  return { ...row, ...Object.fromEntries(taken) }
}
