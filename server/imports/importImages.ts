/** Puts the pictures of a package among the account's files, and finds them by how notes name them. */
import { createHash } from "node:crypto"
import { posix } from "node:path"
import { sniffImageMime } from "#exchange/imageType.ts"
import { maxImageBytes } from "#model/links/mediaFiles.ts"
import type { Ask } from "./importDesk.ts"
import { pathFrom } from "./importNames.ts"
import type { ImportedImage } from "./noteBlocks.ts"
import type { PackageFile } from "./openPackage.ts"

/** Answers its id. */
export const storeAsset = async (ask: Ask, bytes: Buffer, mime: string): Promise<string> => {
  const id = createHash("sha256").update(bytes).digest("hex")
  if (!(await ask("hasAsset", id))) await ask("storeAsset", { id, mime, bytes })
  return id
}

/** Null for a file that is no picture, whatever it is called. */
export const storeImage = async (ask: Ask, file: PackageFile): Promise<ImportedImage | null> => {
  const content = await file.read()
  const mime = sniffImageMime(content)
  if (mime === null) return null
  return { assetId: await storeAsset(ask, content, mime), mime, bytes: content.length }
}

export const isImageTooLarge = ({ size }: PackageFile): boolean => size > maxImageBytes

/** By the path from the note, by that from the top, or by the bare name of the file. */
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
