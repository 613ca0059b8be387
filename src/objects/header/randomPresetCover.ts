/*
 * Picks one preset cover at random and stores it through `writeWhileLive`, whose answer it passes
 * on.
 */
import { coverPresets } from "#model/links/iconsAndCovers.ts"
import { writeWhileLive } from "./writeWhileLive.ts"

/** False: not written. */
export const randomPresetCover = (objectId: string): Promise<boolean> => {
  const preset = coverPresets[Math.floor(Math.random() * coverPresets.length)]!.name
  return writeWhileLive(objectId, { cover: { preset, y: 50 } })
}
