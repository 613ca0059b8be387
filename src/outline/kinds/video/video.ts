/*
 * Defines the video row, with its component imported on demand.
 */
import { displayWidthOf } from "#model/links/mediaFiles.ts"
import { lazyPart } from "../lazyPart.tsx"
import type { RowKind } from "../rowKind.ts"

export const video: RowKind = {
  inside: lazyPart(async () => (await import("./VideoBlock.tsx")).VideoBlock),
  // A width of 640 gives 360; a saved width beyond the column counts as the column.
  height: ({ props }, column) => (Math.min(displayWidthOf(props) ?? column, column) * 9) / 16,
}
