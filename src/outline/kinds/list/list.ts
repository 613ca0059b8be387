import type { RowKind } from "../rowKind.ts"

export const bullet: RowKind = { bullet: "dot", hasHandle: true }

/** The row counts, and writes the number in place of the dot. */
export const numbered: RowKind = { hasHandle: true }
