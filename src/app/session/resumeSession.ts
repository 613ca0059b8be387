import { resumeSession, setSessionExpiredHook } from "#data/account/session.ts"
import { reconnectSync } from "#data/connection/openSyncDatabase.ts"
import { onBrowserNetwork } from "#data/sync/browserOnline.ts"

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
