/** Pictures for a copy that others open without the notes: a letter has no files beside it. */

import { isAssetId } from "#model/links/mediaFiles.ts"

/** In pixels. */
const longestSide = 1200
/** More than a letter should weigh, of one picture and of all. */
const mostCharacters = 400_000
const mostTogether = 4_000_000
/** Drawing a large photo takes so long that the copy would stand still. */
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

/** For one copy. The clipboard doesn't wait for files, so only pictures that are shown come along. */
export const pictureData = (): ((assetId: string) => string | null) => {
  let left = mostTogether
  return assetId => {
    const picture = isAssetId(assetId)
      ? document.querySelector<HTMLImageElement>(`img[data-asset="${assetId}"]`)
      : null
    const data = picture && left > 0 ? draw(picture) : null
    left -= data?.length ?? 0
    return data
  }
}
