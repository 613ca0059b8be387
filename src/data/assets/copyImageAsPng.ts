import type { BlockProps } from "#model/blocks/block.ts"
import { plainFetch } from "../api/apiClient.ts"
import { readAsset } from "./assetFiles.ts"

const readPicture = async ({ assetId, mime, src }: BlockProps): Promise<Blob> => {
  if (typeof assetId === "string" && assetId) {
    const content = await readAsset(assetId)
    if (content.type) return content
    return new Blob([content], { type: typeof mime === "string" && mime ? mime : "image/png" })
  }
  if (typeof src !== "string" || !src) throw new Error("no image")
  const answer = await plainFetch(src, { mode: "cors", credentials: "omit" })
  if (!answer.ok) throw new Error(`image ${answer.status}`)
  return answer.blob()
}

const sizeOf = (value: unknown) => (typeof value === "number" ? value : 0)

export const drawAsPng = async (picture: Blob, { width, height }: BlockProps): Promise<Blob> => {
  const address = URL.createObjectURL(picture)
  try {
    const image = new Image()
    image.src = address
    await image.decode()
    const canvas = document.createElement("canvas")
    // Drawings may have no size of their own.
    canvas.width = image.naturalWidth || sizeOf(width)
    canvas.height = image.naturalHeight || sizeOf(height)
    if (!canvas.width || !canvas.height) throw new Error("no size")
    canvas.getContext("2d")?.drawImage(image, 0, 0, canvas.width, canvas.height)
    return await new Promise((resolve, reject) =>
      canvas.toBlob(png => (png ? resolve(png) : reject(new Error("no png"))), "image/png"),
    )
  } finally {
    URL.revokeObjectURL(address)
  }
}

/** Takes the settings of an image block. The clipboard takes no other kind of picture than PNG. */
export const copyImageAsPng = (props: BlockProps): Promise<void> => {
  const png = readPicture(props).then(picture =>
    picture.type === "image/png" ? picture : drawAsPng(picture, props),
  )
  // Safari allows the write only right after the click, so it must not wait for the picture.
  return navigator.clipboard.write([new ClipboardItem({ "image/png": png })])
}
