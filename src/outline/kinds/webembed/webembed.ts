/*
 * Defines the row of an embedded page, with its component imported on demand.
 */
import { frameHeightOf } from "#model/kinds/embedDisplay.ts"
import { lazyPart } from "../lazyPart.tsx"
import type { RowKind } from "../rowKind.ts"

export const webembed: RowKind = {
  inside: lazyPart(async () => (await import("./WebEmbedBlock.tsx")).WebEmbedBlock),
  // A frame of 480 makes a row of 534.
  height: ({ props }) => 54 + frameHeightOf(props?.frameHeight),
}
