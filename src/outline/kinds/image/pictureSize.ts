import type { BlockProps } from "#model/blocks/block.ts"
import { displayWidthOf } from "#model/links/mediaFiles.ts"
import type { Size } from "../../media/zoomView.ts"

/** Of pictures of the web, as they were seen since the page was opened. */
const seenSizes = new Map<unknown, Size>()

export const rememberPictureSize = (src: unknown, size: Size): void => void seenSizes.set(src, size)

/** As it was measured when the picture was added; pictures of the web are measured as they load. */
export const pictureSize = (props: BlockProps | undefined): Size | null => {
  const { width: w, height: h, src } = props ?? {}
  const isStored = typeof w === "number" && typeof h === "number" && w > 0 && h > 0
  return isStored ? { w, h } : (seenSizes.get(src) ?? null)
}

const unknownHeight = 240

/** In pixels, in a column of this width. */
export const pictureHeight = (props: BlockProps | undefined, column: number): number => {
  const size = pictureSize(props)
  if (!size) return unknownHeight
  return Math.round((Math.min(displayWidthOf(props) ?? size.w, column) * size.h) / size.w)
}
