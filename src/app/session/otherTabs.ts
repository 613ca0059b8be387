/** What happens to the session in other tabs, and what this one makes of it. */
import { accountSwitchStore, isDeviceOurs, onOtherTabsOwner } from "#data/account/accountSwitch.ts"
import { resumeSession, setSessionExpiredHook } from "#data/account/session.ts"
import { reconnectSync } from "#data/open/openSyncDatabase.ts"
import { onBrowserNetwork } from "#data/sync/browserOnline.ts"
import { reloadForNext, reloadPage } from "./saveBeforeLeaving.ts"

/** By then the other tab has cleared the database. */
const clearedMs = 1000

/**
 * All tabs share one database. When one of them signs out or lets somebody else in, the notes that
 * the others show are no longer in it, and nothing more can be written to them.
 */
export const followOwner = (): void =>
  onOtherTabsOwner(() => {
    setTimeout(() => {
      if (!isDeviceOurs()) reloadForNext()
      else if (accountSwitchStore.getState().held) reloadPage()
    }, clearedMs)
  })

const tryToResume = async (): Promise<void> => {
  if (document.visibilityState === "visible" && (await resumeSession())) await reconnectSync()
}

let following = false

/** The user may sign in again in another tab; this one notices when it is looked at. */
export const resumeExpiredSessions = (): void =>
  setSessionExpiredHook(() => {
    if (following) return
    following = true
    const look = () => void tryToResume().catch(error => console.error("[session]", error))
    document.addEventListener("visibilitychange", look)
    onBrowserNetwork("online", look)
  })
