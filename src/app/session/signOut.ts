import { markKeptCopy, signOutRequest } from "#data/account/account.ts"
import { hasMetProxyLimit } from "#data/api/proxyLimit.ts"
import { isImporting } from "#data/assets/importFiles.ts"
import { queueLackingFiles } from "#data/assets/lostFiles.ts"
import { pendingAssetCount, refusedAssetCount } from "#data/assets/uploadList.ts"
import { resetSyncDatabase } from "#data/open/openSyncDatabase.ts"
import { saveNow } from "#data/saving/saveNow.ts"
import { countLostRows, lastOpToTell } from "#data/sync/restoredServer.ts"
import { syncDatabase } from "#data/sync/syncDatabase.ts"
import { syncStatusStore } from "#data/sync/syncStatusStore.ts"
import type { MessageKey } from "#model/i18n/messages.ts"
import { translate } from "#model/i18n/translate.ts"
import { outlineStore } from "#model/store/outlineStore.ts"
import { isRecord } from "#shared/lib/isRecord.ts"
import { pause } from "#shared/lib/pause.ts"
import { type DesktopBridge, desktopBridge } from "#shared/lib/platform.ts"
import { dismissToast, showErrorToast, showToast } from "#shared/lib/toasts.ts"
import { reloadForNext } from "./saveBeforeLeaving.ts"

export interface SignOutResult {
  readonly signedOut: boolean
  /**
   * The number of changes that would be lost. If the user was signed out all the same, they stay on
   * the device.
   */
  readonly pending: number
  /** Set when the session has ended, but the notes stay on the device. */
  readonly sessionEnded?: true
}

const tell = (key: MessageKey): unknown => showErrorToast(translate(key))

/** The number of changes and files that only this device has. */
export const pendingCount = async (): Promise<number> => {
  const { saved, pendingUploads } = await saveNow()
  return pendingUploads + pendingAssetCount() + (saved ? 0 : 1)
}

const uploadWaitMs = 3000
const sendingToast = "sign-out-sending"

/**
 * Waits a moment for changes that were just made and are being sent, so that the user needn't sign
 * out twice.
 */
const unsentAfterMoment = async (): Promise<number> => {
  const end = Date.now() + uploadWaitMs
  let pending = await pendingCount()
  if (!pending) return 0
  showToast(translate("access.sendingEdits"), { id: sendingToast, kind: "loading" })
  while (pending > 0 && syncStatusStore.getState().connected && Date.now() < end) {
    await pause(100)
    pending = await pendingCount()
  }
  dismissToast(sendingToast)
  return pending
}

/**
 * Signing out deletes the files of this device, so the server is asked for those that it lacks. If it can't be
 * reached, nobody can sign out anyway.
 */
export const askForLackingFiles = (): Promise<void> => queueLackingFiles().catch(() => {})

const keepCopyAfterSignOut = (pending: number): SignOutResult => {
  markKeptCopy()
  tell("access.keptCopy")
  return { signedOut: false, pending, sessionEnded: true }
}

/**
 * Ends the session. Returns a function that counts the rows which the server has lost and only this
 * device has.
 */
export const requestSignOut = async (): Promise<() => Promise<number>> => {
  const restoredFrom = await signOutRequest(await lastOpToTell(syncDatabase).catch(() => ""))
  return () => countLostRows(syncDatabase, restoredFrom)
}

const endSession = async (countLost: () => Promise<number>): Promise<SignOutResult> => {
  try {
    // During the request something may have been written, or may have failed to be uploaded.
    const pending = (await pendingCount()) + refusedAssetCount() + (await countLost())
    if (pending > 0) return keepCopyAfterSignOut(pending)
    await resetSyncDatabase()
    return { signedOut: true, pending }
  } catch (error) {
    console.error("[sign-out] the notes stay on the device", error)
    return keepCopyAfterSignOut(0)
  }
}

const signOutHere = async (reload: boolean): Promise<SignOutResult> => {
  const { getState, setState } = outlineStore
  if (getState().mergeBusy || isImporting()) return { signedOut: false, pending: 1 }
  // Edits are blocked, as during a merge.
  setState({ mergeBusy: true })
  let countLost: (() => Promise<number>) | null = null
  try {
    await askForLackingFiles()
    const pending = await unsentAfterMoment()
    // If a proxy refuses the uploads, waiting doesn't help. The changes then stay on the device.
    if (pending > 0 && !hasMetProxyLimit()) {
      tell("access.pendingUploads")
      return { signedOut: false, pending }
    }
    countLost = await requestSignOut()
  } catch (error) {
    tell("access.logoutFailed")
    throw error
  } finally {
    if (!countLost) setState({ mergeBusy: false })
  }
  const result = await endSession(countLost)
  if (reload) reloadForNext()
  return result
}

// The desktop application signs out all of its windows

let runningSignOut: Promise<SignOutResult> | null = null

const runShellSignOut = async (signOut: NonNullable<DesktopBridge["signOut"]>) => {
  try {
    const result = await signOut()
    const { signedOut, sessionEnded, pending } = isRecord(result) ? result : {}
    if (signedOut || sessionEnded) return result as SignOutResult
    if (typeof pending !== "number" || pending <= 0) throw new Error("the shell did not sign out")
    tell("access.pendingUploads")
    return result as SignOutResult
  } catch (error) {
    tell("access.logoutFailed")
    throw error
  }
}

/**
 * Signs out, unless some changes aren't sent yet; then it tells the user. Fails if the server can't
 * be reached.
 */
export const signOutAndReload = ({ reload = true } = {}): Promise<SignOutResult> => {
  const shell = desktopBridge()
  if (!shell?.signOut) return signOutHere(reload)
  // Forgotten after a failure as well, so that the next call can try again.
  runningSignOut ??= runShellSignOut(() => shell.signOut!()).finally(() => {
    runningSignOut = null
  })
  return runningSignOut
}
