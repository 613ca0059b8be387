/**
 * Pictures as data inside a copied text, for programs that don't have the files of the notes, such
 * as mail.
 */

import { isAssetId } from "#model/links/mediaFiles.ts"

/** In pixels. */
const longestSide = 1200
/**
 * Limits for one picture and for all pictures of a copy, so that a letter doesn't become too large.
 */
const mostCharacters = 400_000
const mostTogether = 4_000_000
/** Larger photos are skipped, as drawing them would block the page for too long. */
const mostPixels = 4_000_000

const draw = (picture: HTMLImageElement): string | null => {
  const { naturalWidth: width, naturalHeight: height } = picture
  if (!picture.complete || !width || !height || width * height > mostPixels) return null
  const scale = Math.min(1, longestSide / Math.max(width, height))
  const canvas = document.createElement("canvas")
  canvas.width = Math.round(width * scale)
  canvas.height = Math.round(height * scale)
  canvas.getContext("2d")?.drawImage(picture, 0, 0, canvas.width, canvas.height)
  const exact = canvas.toDataURL("image/png")
  const data = exact.length > mostCharacters ? canvas.toDataURL("image/jpeg", 0.85) : exact
  return data.length > mostCharacters ? null : data
}

/**
 * Returns a function that gives the pictures of one copy. The clipboard doesn't wait for files, so
 * only pictures that are on the page are included.
 */
export const pictureData = (): ((assetId: string) => string | null) => {
  let remaining = mostTogether
  return assetId => {
    const picture = isAssetId(assetId)
      ? document.querySelector<HTMLImageElement>(`img[data-asset="${assetId}"]`)
      : null
    const data = picture && remaining > 0 ? draw(picture) : null
    remaining -= data?.length ?? 0
    return data
  }
}
