/** Stores the pictures and drawings of a package, and finds a picture by the path in a note. */
import { posix } from "node:path"
import { imageSize } from "image-size"
import type { ImportedImage } from "#exchange/foreignNotes/noteBlocks.ts"
import type { Drawing } from "#exchange/foreignNotes/noteText.ts"
import { sniffImageMime } from "#exchange/imageType.ts"
import { maxDrawingBytes } from "#exchange/importSources.ts"
import type { BlockSpec } from "#model/blocks/block.ts"
import {
  liveElements,
  remapSceneFileIds,
  type SceneElement,
  sceneMime,
  sceneText,
} from "#model/kinds/diagramScene.ts"
import { maxImageBytes } from "#model/links/mediaFiles.ts"
import { isRecord } from "#shared/lib/isRecord.ts"
import type { AssetWriter } from "./assetWriter.ts"
import { pathFrom } from "./importNames.ts"
import { type PackageFile, parsePackedJson } from "./openPackage.ts"

/** The size in which browsers show a picture, so that its place is free before it loads. */
const sizeOf = (content: Buffer): Pick<ImportedImage, "width" | "height"> => {
  try {
    const { width, height, orientation = 1 } = imageSize(content)
    if (!(width > 0 && height > 0)) return {}
    // Phones store photos as their sensor lies. From 5 on, browsers turn them by a quarter.
    return orientation < 5 ? { width, height } : { width: height, height: width }
  } catch {
    // A damaged picture, or one without a size.
    return {}
  }
}

/** Stores a picture. Null if the file isn't one, whatever its name says. */
export const storeImage = async (
  assets: AssetWriter,
  file: PackageFile,
): Promise<ImportedImage | null> => {
  const content = await file.read()
  const mime = sniffImageMime(content)
  if (mime === null) return null
  const assetId = await assets.add(content, mime)
  return { assetId, mime, bytes: content.length, ...sizeOf(content) }
}

export const isImageTooLarge = ({ size }: PackageFile): boolean => size > maxImageBytes

/** Finds a picture by its path from the note, by its path in the package, or by its file name alone. */
export const imageFinder = <T>(images: ReadonlyMap<string, T>) => {
  const byName = new Map<string, T>()
  for (const [path, image] of images) {
    const name = posix.basename(path).toLowerCase()
    if (!byName.has(name)) byName.set(name, image)
  }
  return (target: string, from: string): T | null =>
    images.get(pathFrom(from, target)) ??
    images.get(pathFrom("", target.replace(/^\/+/, ""))) ??
    byName.get(posix.basename(pathFrom("", target)).toLowerCase()) ??
    null
}

/** Stores a drawing and returns its block. Null if the file has no drawing. */
export const storeDrawing = async (
  assets: AssetWriter,
  { scene, pictures }: Drawing,
  findImage: (target: string) => ImportedImage | null,
): Promise<BlockSpec | null> => {
  const drawing = scene.length > maxDrawingBytes * 4 ? null : parsePackedJson(scene)
  if (!isRecord(drawing) || !Array.isArray(drawing.elements)) return null
  const ids = new Map<string, string>()
  const files: Record<string, { readonly mimeType: string }> = {}
  const add = (fileId: string, assetId: string, mimeType: string) => {
    ids.set(fileId, assetId)
    files[assetId] = { mimeType }
  }
  for (const [fileId, file] of Object.entries(isRecord(drawing.files) ? drawing.files : {})) {
    const url = isRecord(file) && typeof file.dataURL === "string" ? file.dataURL : ""
    const comma = url.indexOf(";base64,")
    if (!url.startsWith("data:image/") || comma < 0) continue
    const content = Buffer.from(url.slice(comma + 8), "base64")
    const mime = sniffImageMime(content) ?? "image/svg+xml"
    if (content.length > 0) add(fileId, await assets.add(content, mime), mime)
  }
  for (const [fileId, target] of pictures) {
    const image = findImage(target)
    if (image) add(fileId, image.assetId, image.mime)
  }
  const elements = remapSceneFileIds(
    liveElements(drawing.elements.filter(isRecord) as readonly SceneElement[]),
    ids,
  )
  const background = isRecord(drawing.appState) ? drawing.appState.viewBackgroundColor : null
  const appState = typeof background === "string" ? { viewBackgroundColor: background } : {}
  const stored = { type: "excalidraw", version: 2, source: "plenk-os", elements, appState, files }
  const assetId = await assets.add(Buffer.from(JSON.stringify(stored)), sceneMime)
  const text = sceneText(elements)
  const fileIds = Object.keys(files)
  return {
    kind: "diagram",
    content: [],
    props: { assetId, ...(fileIds.length > 0 && { fileIds }), ...(text && { text }) },
  }
}
