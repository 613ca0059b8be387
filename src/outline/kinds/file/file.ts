/*
 * Gives file rows their content and a height worked out from the block's props alone.
 */
import { displayWidthOf, isPdfFile, isVideoFile, pdfHeightOf } from "#model/links/mediaFiles.ts"
import { lazyPart } from "../lazyPart.tsx"
import type { RowKind } from "../rowKind.ts"

export const file: RowKind = {
  inside: lazyPart(async () => (await import("./FileBlock.tsx")).FileBlockBody),
  height: ({ props }, column) => {
    // Counts as 16:9, so a width of 640 gives 360.
    if (isVideoFile(props)) return ((displayWidthOf(props) ?? column) * 9) / 16
    return 48 + (isPdfFile(props) && props?.pdfOpen === true ? pdfHeightOf(props) + 10 : 0)
  },
}
