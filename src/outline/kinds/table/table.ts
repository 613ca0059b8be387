/*
 * Gives the layout, the lazily loaded body and the reckoned height of a table row.
 */
import { tableCellsOf } from "#model/kinds/table.ts"
import { lazyPart } from "../lazyPart.tsx"
import { plainLayout, type RowKind } from "../rowKind.ts"

const lineHeight = 35

export const table: RowKind = {
  layout: { ...plainLayout, marker: "h-10.75" },
  body: lazyPart(async () => (await import("./TableBlock.tsx")).TableBlock),
  // Three entries give 3 * 35 + 9 = 114; undefined cells count as one line, 44.
  height: block => (tableCellsOf(block)?.length ?? 1) * lineHeight + 9,
}
