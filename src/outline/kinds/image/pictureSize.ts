import type { BlockProps } from "#model/blocks/block.ts"
import { displayWidthOf } from "#model/links/mediaFiles.ts"
import type { Size } from "../../media/zoomView.ts"

/** The sizes of pictures from the web, which are only known once they have been shown. */
const seenSizes = new Map<unknown, Size>()

export const rememberPictureSize = (src: unknown, size: Size): void => void seenSizes.set(src, size)

/** Stored files have their size in the block; pictures from the web are measured when they load. */
export const pictureSize = (props: BlockProps | undefined): Size | null => {
  const { width: w, height: h, src } = props ?? {}
  const isStored = typeof w === "number" && typeof h === "number" && w > 0 && h > 0
  return isStored ? { w, h } : (seenSizes.get(src) ?? null)
}

const unknownHeight = 240

/** The height in pixels in a column of the given width. */
export const pictureHeight = (props: BlockProps | undefined, column: number): number => {
  const size = pictureSize(props)
  if (!size) return unknownHeight
  return Math.round((Math.min(displayWidthOf(props) ?? size.w, column) * size.h) / size.w)
}
