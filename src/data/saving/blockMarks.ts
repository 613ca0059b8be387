import type { Block } from "#model/blocks/block.ts"

/**
 * Block ids by tree key. An id stands for the block as it then is, or for its deletion. With it goes
 * the block as the database has it, null when it has none.
 */
export type BlockMarks = Map<string, Map<string, Block | null>>

export const marksOf = <Mark>(
  all: Map<string, Map<string, Mark>>,
  key: string,
): Map<string, Mark> => {
  const marks = all.get(key) ?? new Map<string, Mark>()
  all.set(key, marks)
  return marks
}
