import type { BlockProps } from "#model/blocks/block.ts"
import { copyPng, drawPng } from "#shared/lib/downloads.ts"
import { readAsset } from "./assetFiles.ts"

const sizeOf = (value: unknown) => (typeof value === "number" ? value : 0)

const drawAddress = async (address: string, { width, height }: BlockProps): Promise<Blob> => {
  const image = new Image()
  // Pictures of other sites can only be copied when the site allows it to everyone.
  image.crossOrigin = "anonymous"
  image.src = address
  await image.decode()
  // An SVG may have no size of its own.
  const shownWidth = image.naturalWidth || sizeOf(width)
  const shownHeight = image.naturalHeight || sizeOf(height)
  if (!shownWidth || !shownHeight) throw new Error("no size")
  return drawPng(image, shownWidth, shownHeight)
}

const drawAsPng = async (picture: Blob, props: BlockProps): Promise<Blob> => {
  const address = URL.createObjectURL(picture)
  try {
    return await drawAddress(address, props)
  } finally {
    URL.revokeObjectURL(address)
  }
}

const pngOf = async (props: BlockProps): Promise<Blob> => {
  const { assetId, mime, src } = props
  if (typeof assetId === "string" && assetId) {
    const content = await readAsset(assetId)
    const type = content.type || (typeof mime === "string" && mime) || "image/png"
    const picture = new Blob([content], { type })
    return type === "image/png" ? picture : drawAsPng(picture, props)
  }
  if (typeof src !== "string" || !src) throw new Error("no image")
  return drawAddress(src, props)
}

/** `props` are those of an image block. */
export const copyImageAsPng = (props: BlockProps): Promise<void> => copyPng(pngOf(props))
