/**
 * Pictures as data inside a copied text, for programs that don't have the files of the notes, such
 * as mail.
 */

import { readAsset } from "#data/assets/assetFiles.ts"
import { imageMimeOf } from "#exchange/imageType.ts"
import { isAssetId } from "#model/links/mediaFiles.ts"

/** In pixels. */
const longestSide = 1200
/**
 * Limits for one picture and for all pictures of a copy, so that a letter doesn't become too large.
 */
const mostCharacters = 400_000
const mostTogether = 4_000_000
/** Larger photos on the page are skipped in a copy, as drawing them would block it for too long. */
const mostPixels = 4_000_000
/** So many pictures are read for a copy that may never come. */
const mostPrepared = 40

const draw = (picture: HTMLImageElement): string | null => {
  const { naturalWidth: width, naturalHeight: height } = picture
  if (!picture.complete || !width || !height) return null
  const scale = Math.min(1, longestSide / Math.max(width, height))
  const canvas = document.createElement("canvas")
  canvas.width = Math.round(width * scale)
  canvas.height = Math.round(height * scale)
  canvas.getContext("2d")?.drawImage(picture, 0, 0, canvas.width, canvas.height)
  const exact = canvas.toDataURL("image/png")
  const data = exact.length > mostCharacters ? canvas.toDataURL("image/jpeg", 0.85) : exact
  return data.length > mostCharacters ? null : data
}

const onPage = (assetId: string): string | null => {
  const picture = document.querySelector<HTMLImageElement>(`img[data-asset="${assetId}"]`)
  const isSmall = picture && picture.naturalWidth * picture.naturalHeight <= mostPixels
  return isSmall ? draw(picture) : null
}

/** The pictures of the selected blocks, which may never have been on the page. */
let prepared = new Map<string, string | null>()

const readPicture = async (assetId: string): Promise<string | null> => {
  const file = await readAsset(assetId)
  const address = URL.createObjectURL(new Blob([file], { type: (await imageMimeOf(file)) ?? "" }))
  try {
    const picture = new Image()
    picture.src = address
    await picture.decode()
    return draw(picture)
  } finally {
    URL.revokeObjectURL(address)
  }
}

/**
 * Reads the pictures that may be copied next. The clipboard doesn't wait for files, so they must be there
 * before.
 */
export const preparePictures = async (assetIds: readonly string[]): Promise<void> => {
  const known = prepared
  const next = new Map<string, string | null>()
  prepared = next
  let remaining = mostTogether
  for (const id of [...new Set(assetIds)].filter(isAssetId).slice(0, mostPrepared)) {
    const data = known.get(id) ?? (await readPicture(id).catch(() => null))
    // Other blocks were selected in the meantime.
    if (prepared !== next) return
    next.set(id, data)
    remaining -= data?.length ?? 0
    if (remaining <= 0) return
  }
}

/** Returns a function that gives the pictures of one copy. */
export const pictureData = (): ((assetId: string) => string | null) => {
  let remaining = mostTogether
  return assetId => {
    const isWanted = isAssetId(assetId) && remaining > 0
    const data = isWanted ? (prepared.get(assetId) ?? onPage(assetId)) : null
    remaining -= data?.length ?? 0
    return data
  }
}
