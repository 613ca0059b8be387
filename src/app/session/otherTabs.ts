/** Reacts to what other tabs do with the session. */
import { accountSwitchStore, isDeviceOurs, onOtherTabsOwner } from "#data/account/accountSwitch.ts"
import { resumeSession, setSessionExpiredHook } from "#data/account/session.ts"
import { reconnectSync } from "#data/open/openSyncDatabase.ts"
import { onBrowserNetwork } from "#data/sync/browserOnline.ts"
import { reloadForNext, reloadPage } from "./saveBeforeLeaving.ts"

/** After this time the other tab has emptied the database. */
const clearedMs = 1000

/**
 * All tabs share one database. If one of them signs out or lets another user in, the other tabs
 * show notes that are no longer there, so they reload.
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

/** Longer than the pause that `resumeSession` keeps between its requests. */
const lookEveryMs = 31_000

let following = false

/**
 * When the user has signed in again in another tab, or the server knows its accounts again, this tab
 * notices it as soon as it is visible.
 */
export const resumeExpiredSessions = (): void =>
  setSessionExpiredHook(() => {
    if (following) return
    following = true
    const look = () => void tryToResume().catch(error => console.error("[session]", error))
    document.addEventListener("visibilitychange", look)
    setInterval(look, lookEveryMs)
    onBrowserNetwork("online", look)
  })
