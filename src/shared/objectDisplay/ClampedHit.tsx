import { type ReactNode, useLayoutEffect, useState } from "react"
import { useUnfolded } from "#core/navigation/tabs/unfolded.ts"
import { blockFromRow, type HitBlockRow } from "#exchange/rowMappers.ts"
import { type Block, normalizePart, type ObjectPart } from "#model/blocks/block.ts"
import { Button } from "#shared/controls/Button.tsx"
import { groupBy } from "#shared/lib/groupBy.ts"

interface ClampedHitProps {
  /** The pane of the outline within. */
  readonly pane: string
  readonly labels: { readonly expand: string; readonly collapse: string }
  readonly children: ReactNode
}

const limits = { tall: 204, clamped: 180 }

/** Cuts a tall outline short until the user expands it or begins to write in it. */
export const ClampedHit = ({ pane, labels, children }: ClampedHitProps) => {
  const [content, setContent] = useState<HTMLElement | null>(null)
  const [isTall, setTall] = useState(false)
  const [isExpanded, setExpanded] = useUnfolded(`hit:${pane}`, false)
  useLayoutEffect(() => {
    if (!content) return
    const observer = new ResizeObserver(() => setTall(content.scrollHeight > limits.tall))
    observer.observe(content)
    return () => observer.disconnect()
  }, [content])
  const isClamped = isTall && !isExpanded
  return (
    <>
      {/* biome-ignore lint/a11y/noStaticElementInteractions: It only expands when something in it gets the focus. */}
      <div
        data-clamped-hit={isClamped ? "" : undefined}
        onFocus={() => isExpanded || setExpanded(true)}
        className={
          isClamped
            ? "overflow-hidden [mask-image:linear-gradient(to_bottom,black_65%,transparent)]"
            : undefined
        }
        style={isClamped ? { maxHeight: limits.clamped } : undefined}
      >
        <div ref={setContent}>{children}</div>
      </div>
      {isTall && (
        <Button
          look="quiet"
          size="sm"
          data-hit-toggle=""
          className="text-muted-foreground"
          onClick={() => setExpanded(!isExpanded)}
        >
          {isExpanded ? labels.collapse : labels.expand}
        </Button>
      )}
    </>
  )
}

// Blocks that matched something, each with the blocks above it

export interface BlockHit {
  readonly block: Block
  readonly objectId: string
  readonly part: ObjectPart
  /** The blocks above the hit, from the top down. */
  readonly path: readonly Block[]
}

const pathOf = (rows: readonly HitBlockRow[]): Block[] =>
  rows
    .filter(({ depth }) => depth > 0)
    .sort((a, b) => b.depth - a.depth)
    .map(blockFromRow)

/** The hits, newest first. A hit below another one is shown inside that one. */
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

/** For answers of the server, which have the hits in order and the blocks above them in a separate list. */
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
