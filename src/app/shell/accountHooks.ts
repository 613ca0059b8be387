/**
 * Functions with which the desktop application signs out all of its windows, or changes the
 * account.
 */
import { markKeptCopy } from "#data/account/account.ts"
import { canDatabaseServeAccount } from "#data/account/accountSwitch.ts"
import { isImporting } from "#data/assets/importFiles.ts"
import { refusedAssetCount } from "#data/assets/uploadList.ts"
import { databaseProbe, resetSyncDatabase } from "#data/open/openSyncDatabase.ts"
import { outlineStore } from "#model/store/outlineStore.ts"
import { isEditorPageLive, saveForClose } from "../session/saveBeforeLeaving.ts"
import {
  askForLackingFiles,
  pendingCount,
  requestSignOut,
  type SignOutResult,
} from "../session/signOut.ts"

/** Whether this page has blocked all edits for a sign-out. */
let isPrepared = false

const countStored = async (): Promise<number> => {
  await databaseProbe.init()
  return databaseProbe.queued()
}

let countLost = async () => 0

/** If the changes can't be counted, there may be some. */
const countAtSignOut = async (): Promise<number> => {
  try {
    return await (isEditorPageLive() ? pendingCount() : countStored())
  } catch (error) {
    console.error("[sign-out] count", error)
    return 1
  }
}

const cancelSignOut = (): void => {
  if (!isPrepared) return
  isPrepared = false
  outlineStore.setState({ mergeBusy: false })
}

const keepCopy = (pending: number): SignOutResult => {
  markKeptCopy()
  return { signedOut: false, pending, sessionEnded: true }
}

export const accountHooks = {
  /** Whether this account could open the notes of the device without anyone losing something. */
  canUseAccount: (userId: unknown): Promise<boolean> =>
    canDatabaseServeAccount(databaseProbe, userId),

  saveForClose,

  prepareSignOut: async (): Promise<{ readonly ready: boolean; readonly pending: number }> => {
    if (isEditorPageLive()) {
      const isBusy = outlineStore.getState().mergeBusy || isImporting()
      if (isBusy) return { ready: false, pending: 1 }
      // Blocks edits, as during a merge.
      outlineStore.setState({ mergeBusy: true })
      isPrepared = true
      await askForLackingFiles()
    }
    const pending = await countAtSignOut()
    if (pending > 0) cancelSignOut()
    return { ready: pending === 0, pending }
  },

  cancelSignOut: async (): Promise<void> => cancelSignOut(),

  endSession: async (): Promise<true> => {
    countLost = await requestSignOut()
    // Edits stay blocked, since they would belong to no account.
    isPrepared = false
    return true
  },

  recheckSignOut: countAtSignOut,

  finishSignOut: async (told: unknown): Promise<SignOutResult> => {
    // Counted here as well, since these are the changes that would be deleted.
    const pending = typeof told === "number" && told > 0 ? told : await countAtSignOut()
    if (pending > 0) return keepCopy(pending)
    try {
      const lost = (await countLost()) + refusedAssetCount()
      if (lost > 0) return keepCopy(lost)
      await resetSyncDatabase()
      return { signedOut: true, pending: 0 }
    } catch (error) {
      console.error("[sign-out] the notes stay on the device", error)
      return keepCopy(0)
    }
  },
}

export type AccountHooks = typeof accountHooks
