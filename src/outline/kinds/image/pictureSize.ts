import { storedJson } from "#data/prefs/localValues.ts"
import type { BlockProps } from "#model/blocks/block.ts"
import { displayWidthOf } from "#model/links/mediaFiles.ts"
import { isRecord } from "#shared/lib/isRecord.ts"
import { textOf } from "#shared/lib/textOf.ts"
import type { Size } from "../../media/zoomView.ts"

/**
 * The sizes of pictures whose block doesn't say them: those from the web, and files of earlier imports.
 * They are known once the picture has been shown.
 */
const seenSizes = new Map<string, Size>()

/** Of files, also for the next visit. What the web's pictures are called stays out of the browser. */
const storedSizes = storedJson("plenk-os:picture-sizes", value => (isRecord(value) ? value : {}))
const mostStored = 500

let isRead = false

const readStored = (): void => {
  if (isRead) return
  isRead = true
  for (const [name, size] of Object.entries(storedSizes.read())) {
    const [w = 0, h = 0] = Array.isArray(size) ? size.map(Number) : []
    if (w > 0 && h > 0) seenSizes.set(name, { w, h })
  }
}

const fileName = (props: BlockProps | undefined): string => textOf(props?.assetId).slice(0, 16)

const nameOf = (props: BlockProps | undefined): string => fileName(props) || textOf(props?.src)

export const rememberPictureSize = (props: BlockProps | undefined, { w, h }: Size): void => {
  readStored()
  seenSizes.set(nameOf(props), { w, h })
  const file = fileName(props)
  if (!file) return
  const latest = Object.entries(storedSizes.read()).slice(1 - mostStored)
  storedSizes.write({ ...Object.fromEntries(latest), [file]: [w, h] })
}

/** Null until the picture has been shown once, if its block doesn't say the size. */
export const pictureSize = (props: BlockProps | undefined): Size | null => {
  const { width: w, height: h } = props ?? {}
  if (typeof w === "number" && typeof h === "number" && w > 0 && h > 0) return { w, h }
  readStored()
  return seenSizes.get(nameOf(props)) ?? null
}

const unknownHeight = 240

/** The height in pixels in a column of the given width. */
export const pictureHeight = (props: BlockProps | undefined, column: number): number => {
  const size = pictureSize(props)
  if (!size) return unknownHeight
  return Math.round((Math.min(displayWidthOf(props) ?? size.w, column) * size.h) / size.w)
}
