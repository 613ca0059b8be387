/** Puts the pictures of a package among the account's files, and finds them by how notes name them. */
import { createHash } from "node:crypto"
import { posix } from "node:path"
import { Readable } from "node:stream"
import { sniffImageMime } from "#data/assets/imageType.ts"
import { maxImageBytes } from "#model/links/mediaFiles.ts"
import { assetsOf } from "../assets/assetStore.ts"
import type { Store } from "../store/openStore.ts"
import { pathFrom } from "./importNames.ts"
import type { ImportedImage } from "./noteBlocks.ts"
import type { PackageFile } from "./openPackage.ts"

/** Null for a file that is no picture, whatever it is called. */
export const storeImage = async (
  store: Store,
  userId: string,
  file: PackageFile,
): Promise<ImportedImage | null> => {
  const content = await file.read()
  const mime = sniffImageMime(content)
  if (mime === null) return null
  const assetId = createHash("sha256").update(content).digest("hex")
  const assets = assetsOf(store)
  if (!(await assets.has(userId, assetId))) {
    assets.expect(userId, assetId, { size: content.length, mime })
    await assets.receive(userId, assetId, Readable.from([content]))
    if (!(await assets.complete(userId, assetId))) throw new Error("a picture was not stored")
  }
  return { assetId, mime, bytes: content.length }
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
