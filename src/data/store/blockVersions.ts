import { sameColumn } from "#exchange/mergeRow.ts"
import type { BlockRow } from "#exchange/rowMappers.ts"

/** The columns of a block without its times. */
export const blockDataColumns = [
  "object_id",
  "part",
  "parent_id",
  "sort_key",
  "kind",
  "collapsed",
  "content",
  "props",
] as const satisfies readonly (keyof BlockRow)[]

/** Whether two rows are equal apart from their times. */
export const sameBlockRow = (a: BlockRow | undefined, b: BlockRow | undefined): boolean =>
  a && b ? blockDataColumns.every(column => sameColumn(column, a[column], b[column])) : a === b
