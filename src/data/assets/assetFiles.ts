/**
 * Pictures and other files of the notes. An asset never changes and is named by the SHA-256 of its
 * bytes; every device keeps those that it has seen.
 */
import { dayMs } from "#model/dates/dayMath.ts"
import { AppError } from "#model/errors/appError.ts"
import { isAssetId } from "#model/links/mediaFiles.ts"
import { apiFetch, plainFetch, ServerBusyError } from "../api/apiClient.ts"
import { queueAssetUpload } from "./assetUploads.ts"
import { openDirectory } from "./fileDirectories.ts"
import { pendingAssets, refusedAssets } from "./uploadState.ts"

/** Trials with masses of generated notes keep their files apart. */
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
  if (upload) queueAssetUpload(id, content.type)
  return id
}

/** Fails when the file isn't on this device. */
export const readLocalAsset = async (id: string): Promise<File> => {
  if (!isAssetId(id)) throw new AppError("errors.invalidAsset")
  return (await assetDirectory()).read(id)
}

/** All that are on this device. */
export const localAssetIds = async (): Promise<string[]> =>
  (await (await assetDirectory()).list()).filter(isAssetId)

/** From this device, else from the server. */
export const readAsset = async (id: string): Promise<Blob> => {
  const known = await readLocalAsset(id).catch(error => {
    if (error instanceof AppError) throw error
    return null
  })
  // No asset is empty: such a file is what a crash while writing has left.
  if (known?.size) return known
  const content = await downloadCloudAsset(id)
  try {
    await storeAsset(content, id, { upload: false })
  } catch (error) {
    if (error instanceof AppError) throw error
    // The device has no room for it, but it can be shown.
    return content
  }
  return readLocalAsset(id)
}

const downloads = new Map<string, Promise<Blob>>()

/** Whoever asks while a download runs shares it. */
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
 * The files of somebody who leaves the device, except those that the server doesn't have yet: another
 * tab may have added one just now. Nothing depends on it, so it never fails.
 */
export const removeLocalFiles = async (): Promise<void> => {
  for (const open of [assetDirectory, exportDirectory]) {
    try {
      const directory = await open()
      for (const name of await directory.list()) {
        const unsent = [...pendingAssets.read(), ...refusedAssets.read()]
        if (!unsent.some(({ id }) => id === name)) await directory.remove(name).catch(() => {})
      }
    } catch {}
  }
}

/** Removes finished exports after a day. Nothing depends on it, so it never fails. */
export const cleanExports = async (): Promise<void> => {
  try {
    const directory = await exportDirectory()
    for (const name of await directory.list()) {
      const { lastModified } = await directory.read(name)
      if (Date.now() - lastModified > dayMs) await directory.remove(name)
    }
  } catch {}
}
