/**
 * Pictures and other files in notes. An asset never changes, and its id is the SHA-256 of its
 * bytes. Every device keeps the assets that it has shown.
 */
import { dayMs } from "#model/dates/dayMath.ts"
import { AppError } from "#model/errors/appError.ts"
import { isAssetId } from "#model/links/mediaFiles.ts"
import { apiFetch, plainFetch, ServerBusyError } from "../api/apiClient.ts"
import { queueAssetUpload } from "./assetUploads.ts"
import { openDirectory } from "./fileDirectories.ts"
import { pendingAssets, readUploadList, refusedAssets } from "./uploadList.ts"

/** Stress tests with generated notes keep their files in a directory of their own. */
const assetDirectory = () => {
  const stress = new URLSearchParams(globalThis.location?.search).get("stress")
  const suffix = stress && /^\w+$/.test(stress) ? `-stress-${stress}` : ""
  return openDirectory(`plenk-os-assets${suffix}`)
}

export const sha256Hex = async (content: Blob): Promise<string> => {
  const digest = await crypto.subtle.digest("SHA-256", await content.arrayBuffer())
  return [...new Uint8Array(digest)].map(byte => byte.toString(16).padStart(2, "0")).join("")
}

/** Keeps the file on this device, and sends it to the others unless `upload` is false. */
export const storeAsset = async (
  content: Blob,
  expectedId = "",
  { upload = true }: { readonly upload?: boolean } = {},
): Promise<string> => {
  const id = await sha256Hex(content)
  if (expectedId && id !== expectedId) throw new AppError("errors.assetChecksum")
  const directory = await assetDirectory()
  const known = await directory.read(id).catch(() => null)
  const isWhole = known?.size === content.size && (await sha256Hex(known)) === id
  if (!isWhole) await directory.write(id, content)
  if (upload) await queueAssetUpload(id, content.type)
  return id
}

/** Fails when the file isn't on this device. */
export const readLocalAsset = async (id: string): Promise<File> => {
  if (!isAssetId(id)) throw new AppError("errors.invalidAsset")
  return (await assetDirectory()).read(id)
}

export const localAssetIds = async (): Promise<string[]> =>
  (await (await assetDirectory()).list()).filter(isAssetId)

/** Reads the asset from this device, or else downloads it. */
export const readAsset = async (id: string): Promise<Blob> => {
  const known = await readLocalAsset(id).catch(error => {
    if (error instanceof AppError) throw error
    return null
  })
  // No asset is empty: an empty file remains when the browser crashes while writing.
  if (known?.size) return known
  const content = await downloadCloudAsset(id)
  try {
    await storeAsset(content, id, { upload: false })
  } catch (error) {
    if (error instanceof AppError) throw error
    // The asset can be shown even if the device has no room to store it.
    return content
  }
  return readLocalAsset(id)
}

const downloads = new Map<string, Promise<Blob>>()

/** Callers that ask during a download share it. */
const downloadCloudAsset = (id: string): Promise<Blob> => {
  const running = downloads.get(id)
  if (running) return running
  const download = requestCloudAsset(id).finally(() => downloads.delete(id))
  downloads.set(id, download)
  return download
}

const requestCloudAsset = async (id: string): Promise<Blob> => {
  const answer = await apiFetch(`/api/assets/${id}`, { credentials: "same-origin" })
  if (answer.status === 429) throw new ServerBusyError()
  if (!answer.ok) throw new AppError("errors.assetNotInCloud")
  const { url, mime } = (await answer.json()) as { url: string; mime: string }
  const content = await plainFetch(url)
  if (!content.ok) throw new AppError("errors.assetNotInCloud")
  return new Blob([await content.arrayBuffer()], { type: mime })
}

const exportDirectory = () => openDirectory("plenk-os-exports")

/**
 * Deletes the files of a user who leaves the device. Those that the server doesn't have yet stay,
 * as another tab may have added them just now. Never fails, since nothing depends on it.
 */
export const removeLocalFiles = async (): Promise<void> => {
  await readUploadList()
  for (const open of [assetDirectory, exportDirectory]) {
    try {
      const directory = await open()
      for (const name of await directory.list()) {
        const unsent = [...pendingAssets(), ...refusedAssets()]
        if (!unsent.some(({ id }) => id === name)) await directory.remove(name).catch(() => {})
      }
    } catch {}
  }
}

/** Deletes finished exports after a day. Never fails, since nothing depends on it. */
export const cleanExports = async (): Promise<void> => {
  try {
    const directory = await exportDirectory()
    for (const name of await directory.list()) {
      const { lastModified } = await directory.read(name)
      if (Date.now() - lastModified > dayMs) await directory.remove(name)
    }
  } catch {}
}
