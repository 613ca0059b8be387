/*
 * Gives the height of an embedded page's frame: the stored one, clamped, or 480 without one.
 */
import type { BlockProps } from "#model/blocks/block.ts"
import { clampFrameHeight } from "#model/links/mediaFiles.ts"

export const frameHeightOf = (props: BlockProps | undefined): number => {
  const height = props?.frameHeight
  // `typeof` also calls NaN and Infinity numbers, so these are sent to 480 separately.
  return typeof height === "number" && Number.isFinite(height) ? clampFrameHeight(height) : 480
}
