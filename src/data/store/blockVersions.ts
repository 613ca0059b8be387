import { sameColumn } from "#exchange/mergeRow.ts"
import type { BlockRow } from "#exchange/rowMappers.ts"
import { valueColumns } from "#exchange/syncedTables.ts"

/** The columns of a block without its times. */
export const blockDataColumns = [...valueColumns("blocks"), "collapsed"] as const

/** Whether two rows are equal apart from their times. */
export const sameBlockRow = (a: BlockRow | undefined, b: BlockRow | undefined): boolean =>
  a && b ? blockDataColumns.every(column => sameColumn(column, a[column], b[column])) : a === b
