/** Stores the pictures and drawings of a package, and finds a picture by the path in a note. */
import { createHash } from "node:crypto"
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

export type ImageFile = Pick<PackageFile, "path" | "size" | "read">

/** A picture that stands in its address itself, as in "data:image/png;base64,…". */
export const writtenImage = (address: string): ImageFile | null => {
  if (!address.startsWith("data:image/")) return null
  const content = Buffer.from(address.slice(address.indexOf(",") + 1), "base64")
  if (sniffImageMime(content) === null) return null
  const digest = createHash("sha256").update(content).digest("hex")
  return { path: `data:${digest}`, size: content.length, read: async () => content }
}

/** Stores a picture. Null if the file isn't one, whatever its name says. */
export const storeImage = async (
  assets: AssetWriter,
  file: ImageFile,
): Promise<ImportedImage | null> => {
  const content = await file.read()
  const mime = sniffImageMime(content)
  if (mime === null) return null
  const assetId = await assets.add(content, mime)
  return { assetId, mime, bytes: content.length, ...sizeOf(content) }
}

export const isImageTooLarge = ({ size }: ImageFile): boolean => size > maxImageBytes

/** How many folders at the end of a path are compared. */
const mostFolders = 5

/** The ends of a path, the longest first: "a/b/c.png", "b/c.png" and "c.png". */
const endsOf = (path: string): string[] => {
  const steps = path.split("/").slice(-mostFolders - 1)
  return steps.map((_, at) => steps.slice(at).join("/"))
}

/** Finds a picture. With `isName`, its name is enough, and otherwise its folders have to fit, too. */
export type FindImage<T> = (target: string, from: string, isName?: boolean) => T | null

/** With `byName`, a name alone means a picture in any folder. Otherwise that would be another one. */
export const imageFinder = <T>(images: ReadonlyMap<string, T>, byName: boolean): FindImage<T> => {
  const byEnd = new Map<string, T>()
  for (const [path, image] of images) {
    for (const end of endsOf(path.toLowerCase())) if (!byEnd.has(end)) byEnd.set(end, image)
  }
  return (target, from, isName = false) => {
    const path = pathFrom("", target.replace(/^\/+/, ""))
    const [longest = "", ...shorter] = endsOf(path.replace(/^(?:\.\.\/)+/, ""))
    const isBare = shorter.length === 0
    return (
      images.get(pathFrom(from, target)) ??
      images.get(path) ??
      (isBare && !byName && !isName ? undefined : byEnd.get(longest.toLowerCase())) ??
      // The package can begin at a folder further below.
      shorter
        .slice(0, -1)
        .map(end => images.get(end))
        .find(image => image !== undefined) ??
      null
    )
  }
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
