import type { BlockProps } from "#model/blocks/block.ts"
import { readAsset } from "./assetFiles.ts"

const sizeOf = (value: unknown) => (typeof value === "number" ? value : 0)

const drawAddress = async (address: string, { width, height }: BlockProps): Promise<Blob> => {
  const image = new Image()
  // Of other sites the page may only read pictures that are free for all.
  image.crossOrigin = "anonymous"
  image.src = address
  await image.decode()
  const canvas = document.createElement("canvas")
  // Drawings may have no size of their own.
  canvas.width = image.naturalWidth || sizeOf(width)
  canvas.height = image.naturalHeight || sizeOf(height)
  if (!canvas.width || !canvas.height) throw new Error("no size")
  canvas.getContext("2d")?.drawImage(image, 0, 0, canvas.width, canvas.height)
  return new Promise((resolve, reject) =>
    canvas.toBlob(png => (png ? resolve(png) : reject(new Error("no png"))), "image/png"),
  )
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

/** Takes the settings of an image block. The clipboard takes no other kind of picture than PNG. */
export const copyImageAsPng = (props: BlockProps): Promise<void> =>
  // Safari allows the write only right after the click, so it must not wait for the picture.
  navigator.clipboard.write([new ClipboardItem({ "image/png": pngOf(props) })])
