/** Reads props of block specs for the writers of Markdown and HTML. Stored props can hold anything. */
import type { BlockSpec } from "#model/blocks/block.ts"
import { kindHolds } from "#model/blocks/blockKinds.ts"
import type { InlineContent } from "#model/content/inlineContent.ts"
import { textOf } from "#shared/lib/textOf.ts"

export const textProp = (spec: BlockSpec, name: string): string => textOf(spec.props?.[name])

/** The cells of a table. A cell that holds no content is read as an empty one. */
export const specCells = (spec: BlockSpec): InlineContent[][] => {
  const cells = spec.props?.cells
  if (!Array.isArray(cells)) return []
  return cells.filter(Array.isArray).map(row => row.map(cell => (Array.isArray(cell) ? cell : [])))
}

/** Whether a table is written by itself, and not as a list item: an item can have children below it. */
export const isStandaloneTable = (spec: BlockSpec): boolean =>
  kindHolds(spec.kind, "cells") && !spec.children?.length

/**
 * Writes each run of neighbouring blocks that belong together, such as a list, as one piece, and all other
 * blocks one by one.
 */
export function* writePieces<Piece>(
  specs: readonly BlockSpec[],
  isTogether: (spec: BlockSpec) => boolean,
  writeTogether: (specs: readonly BlockSpec[]) => Piece,
  writeOne: (spec: BlockSpec) => Iterable<Piece>,
): Generator<Piece> {
  let stretch: BlockSpec[] = []
  for (const spec of specs) {
    if (isTogether(spec)) {
      stretch.push(spec)
      continue
    }
    if (stretch.length) yield writeTogether(stretch)
    stretch = []
    yield* writeOne(spec)
  }
  if (stretch.length) yield writeTogether(stretch)
}
