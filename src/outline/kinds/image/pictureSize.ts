import type { BlockProps } from "#model/blocks/block.ts"
import { displayWidthOf } from "#model/links/mediaFiles.ts"
import type { Size } from "../../media/zoomView.ts"

/** As it was measured when the picture was added; pictures of the web have none. */
export const pictureSize = (props: BlockProps | undefined): Size | null => {
  const { width: w, height: h } = props ?? {}
  return typeof w === "number" && typeof h === "number" && w > 0 && h > 0 ? { w, h } : null
}

const unknownHeight = 240

/** In pixels, in a column of this width. */
export const pictureHeight = (props: BlockProps | undefined, column: number): number => {
  const size = pictureSize(props)
  if (!size) return unknownHeight
  return Math.round((Math.min(displayWidthOf(props) ?? size.w, column) * size.h) / size.w)
}
