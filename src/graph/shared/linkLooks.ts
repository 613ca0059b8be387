/** How the links of a graph look, flat or deep. */
import { hexToRgb, type Rgb } from "#shared/lib/cssColorPixel.ts"
import type { GraphPalette } from "./graphPalette.ts"

export interface LineLook {
  readonly color: Rgb
  readonly opacity: number
  /** In pixels. */
  readonly width: number
}

export interface LinkLooks {
  readonly plain: LineLook
  /** Of the note that is looked at. */
  readonly near: LineLook
  /** Of the selected note, while it is looked at. */
  readonly focus: LineLook
}

export const linkLooks = ({ edge, edgeNear, focus }: GraphPalette): LinkLooks => ({
  plain: { color: hexToRgb(edge), opacity: 1, width: 1 },
  near: { color: hexToRgb(edgeNear), opacity: 1, width: 1 },
  // As fine as the screen can draw.
  focus: { color: hexToRgb(focus), opacity: 0.9, width: 1 / devicePixelRatio },
})

const crowdedScale = 0.12

/** Links grow fainter where thousands of them would become one grey plate. */
export const linkOpacity = (scale: number): number => Math.min(1, scale / crowdedScale)
