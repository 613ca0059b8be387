import { sameColumn } from "#exchange/mergeRow.ts"
import type { BlockRow } from "#exchange/rowMappers.ts"

/** What a block row says, apart from its times. */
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

/** Whether two rows say the same, whenever they were written. */
export const sameBlockRow = (a: BlockRow | undefined, b: BlockRow | undefined): boolean =>
  a && b ? blockDataColumns.every(column => sameColumn(column, a[column], b[column])) : a === b
