/** Blocks that matched something, each with the blocks above it. */
import { blockFromRow, type HitBlockRow } from "#exchange/rowMappers.ts"
import { type Block, normalizePart, type ObjectPart } from "#model/blocks/block.ts"
import { groupBy } from "#shared/lib/groupBy.ts"

export interface BlockHit {
  readonly block: Block
  readonly objectId: string
  readonly part: ObjectPart
  /** From the outermost down. */
  readonly path: readonly Block[]
}

const pathOf = (rows: readonly HitBlockRow[]): Block[] =>
  rows
    .filter(({ depth }) => depth > 0)
    .sort((a, b) => b.depth - a.depth)
    .map(blockFromRow)

/** Newest first. What lies under another hit shows inside that one. */
export const groupHits = (rows: readonly HitBlockRow[]): BlockHit[] => {
  const hits = [...groupBy(rows, ({ hit }) => hit).values()].flatMap((bucket): BlockHit[] => {
    const row = bucket.find(({ depth }) => depth === 0)
    if (!row) return []
    return [
      {
        block: blockFromRow(row),
        objectId: row.object_id,
        part: normalizePart(row.part),
        path: pathOf(bucket),
      },
    ]
  })
  const ids = new Set(hits.map(({ block }) => block.id))
  return hits
    .filter(({ path }) => !path.some(({ id }) => ids.has(id)))
    .sort((a, b) => b.block.lastUpdated - a.block.lastUpdated)
}

export interface HitRow<Row> {
  readonly row: Row
  readonly path: readonly Block[]
}

/** For answers of the server, which give the hits in order and the blocks above them beside. */
export const groupHitRowsByObject = <
  Row extends { readonly id: string; readonly object_id: string },
>(
  rows: readonly Row[],
  ancestors: readonly HitBlockRow[],
): Map<string, HitRow<Row>[]> => {
  const above = groupBy(ancestors, ({ hit }) => hit)
  const ids = new Set(rows.map(({ id }) => id))
  const found = rows.flatMap((row): HitRow<Row>[] => {
    const path = pathOf(above.get(row.id) ?? [])
    return path.some(({ id }) => ids.has(id)) ? [] : [{ row, path }]
  })
  return groupBy(found, ({ row }) => row.object_id)
}
