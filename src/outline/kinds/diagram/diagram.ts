import { pictureHeight } from "../image/pictureSize.ts"
import { lazyPart } from "../lazyPart.tsx"
import type { RowKind } from "../rowKind.ts"

/** Of the box in place of a drawing that has no preview yet. */
const boxHeight = 96

export const diagram: RowKind = {
  inside: lazyPart(async () => (await import("./DiagramBlock.tsx")).DiagramBlock),
  height: ({ props }, column) => (props?.previewId ? pictureHeight(props, column) : boxHeight),
}
