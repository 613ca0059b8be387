/**
 * Imports the notes on this device into the account that is signed in, when the server has lost the
 * account to which they belonged.
 */

import { releaseAccountSwitch } from "#data/account/accountSwitch.ts"
import { readLocalAsset } from "#data/assets/assetFiles.ts"
import { clearAssetUploads, startAssetUploads } from "#data/assets/assetUploads.ts"
import { filesMissingThere, queueLackingFiles } from "#data/assets/lostFiles.ts"
import { sendFiles } from "#data/assets/sendFiles.ts"
import { pendingAssetCount } from "#data/assets/uploadList.ts"
import { storedText } from "#data/prefs/localValues.ts"
import { importFailureMessage } from "#exchange/importSources.ts"
import { type DeviceLibrary, packDeviceLibrary } from "#exports/deviceLibrary.ts"
import { cancelImport, confirmImport, importsRequest } from "#imports/importRequests.ts"
import { startImportUpload } from "#imports/importUpload.ts"
import { AppError } from "#model/errors/appError.ts"
import { translate } from "#model/i18n/translate.ts"
import { pause } from "#shared/lib/pause.ts"
import { showToast } from "#shared/lib/toasts.ts"

/** The id of an import that this device has begun and whose end it may not have seen. */
const begunImport = storedText("plenk-os:notes-taken-in")

/**
 * Cancels an earlier import, as an account can only have one at a time, and newer notes would be
 * missing in it.
 */
const endEarlierImport = async (): Promise<void> => {
  const id = begunImport.read()
  if (!id) return
  await cancelImport(id).catch(() => {})
  const status = () =>
    importsRequest(`/${id}`).then(
      job => job.status,
      () => null,
    )
  while ((await status()) === "importing") await pause(500)
  begunImport.remove()
}

const importNotes = async (): Promise<DeviceLibrary> => {
  const library = await packDeviceLibrary(filesMissingThere)
  const named = new File([library.file], translate("sessionGuard.thisDevice"))
  await startImportUpload("plenk-os", named, begunImport.write)
  const id = begunImport.read()
  for (;;) {
    const { status, error } = await importsRequest(`/${id}`)
    if (status === "done") return library
    if (status === "ready") await confirmImport(String(id))
    else if (status !== "checking" && status !== "importing") {
      throw new AppError(importFailureMessage(String(error)).key)
    }
    await pause(500)
  }
}

/**
 * Says how many notes came without their text or files, so that an empty note doesn't look like a
 * loss.
 */
const tellWhatLacks = ({ withoutText, withoutFiles }: DeviceLibrary): void => {
  if (withoutText + withoutFiles === 0) return
  const lacking = [
    withoutText > 0 && translate("sessionGuard.takenWithoutText", { count: withoutText }),
    withoutFiles > 0 && translate("sessionGuard.takenWithoutFiles", { count: withoutFiles }),
    translate("sessionGuard.takenFromOthers"),
  ]
  showToast(lacking.filter(Boolean).join(" "), { duration: Infinity, closeButton: true })
}

/** `onProgress` gets numbers from 0 to 1 while files are sent, and then null. */
export const takeNotesIn = async (onProgress: (sent: number | null) => void): Promise<void> => {
  onProgress(0)
  startAssetUploads(readLocalAsset)
  await queueLackingFiles()
  await sendFiles(onProgress)
  if (pendingAssetCount() > 0) throw new AppError("imports.errorOffline")
  onProgress(null)
  await endEarlierImport()
  const library = await importNotes()
  begunImport.remove()
  await releaseAccountSwitch(clearAssetUploads, { taken: true })
  tellWhatLacks(library)
}
