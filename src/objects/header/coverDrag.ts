/** Moving the picture behind a cover band up and down. Places are in percent of the way. */
import { clamp } from "#shared/lib/clamp.ts"

const coverHeight = 200

interface ImageSize {
  readonly width: number
  readonly height: number
}

/** How far the picture, which covers the whole band, can be moved; 1 where it cannot at all. */
export const coverRange = (bandWidth: number, image: ImageSize | null): number => {
  if (!image?.width || !image.height) return coverHeight
  const scale = Math.max(bandWidth / image.width, coverHeight / image.height)
  return Math.max(1, image.height * scale - coverHeight)
}

/** The picture follows the pointer: pulled down, it shows what is further up. */
export const draggedCoverY = (startY: number, distance: number, range: number): number =>
  clamp(startY - (distance / range) * 100, 0, 100)
