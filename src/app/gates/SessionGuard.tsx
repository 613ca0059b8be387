/*
 * Turns two account states into something the user sees. An expired session becomes a toast, which
 * lives outside this component's own output and is therefore shown and dismissed by effects. A
 * held account switch is rendered directly, through a component loaded separately.
 */
import { useEffect } from "react"
import { lazyComponent } from "#core/navigation/dialogs/lazyComponents.tsx"
import { accountSwitchStore } from "#data/account/accountSwitch.ts"
import { sessionExpiryStore } from "#data/account/session.ts"
import { assetUploadStore } from "#data/assets/uploadState.ts"
import { syncStatusStore } from "#data/sync/syncStatusStore.ts"
import { translate } from "#model/i18n/translate.ts"
import { useLanguage } from "#model/i18n/useLanguage.ts"
import { useStateStore } from "#model/store/useOutlineStore.ts"
import { dismissToast, showToast } from "#shared/lib/toasts.ts"
import { reloginAfterSave } from "../session/saveBeforeLeaving.ts"

const toastId = "session-expired"

/** Shown until the user has signed in again. Until then edits don't reach other devices. */
const useSessionExpiredToast = (): void => {
  // The toast holds finished text, so a change of language must run the effect again.
  const language = useLanguage()
  const isExpired = useStateStore(sessionExpiryStore, ({ expired }) => expired)
  const changes = useStateStore(syncStatusStore, ({ pendingChanges }) => pendingChanges)
  const files = useStateStore(assetUploadStore, ({ uploads }) => uploads.size)
  // Unsent changes and running uploads are told as one number: 3 changes and 2 files give 5.
  const count = changes + files
  useEffect(() => {
    if (!isExpired) return
    const text =
      count > 0
        ? translate("sessionGuard.expiredPending", { count })
        : translate("sessionGuard.expired")
    showToast(text, {
      id: toastId,
      kind: "warning",
      duration: Number.POSITIVE_INFINITY,
      dismissible: false,
      action: { label: translate("sessionGuard.relogin"), run: reloginAfterSave, keepOpen: true },
    })
  }, [isExpired, count, language])
  // Kept apart from the effect above because its cleanup must not run when the count or the
  // language changes. It dismisses the toast when the session is valid again or the guard
  // unmounts.
  useEffect(() => {
    if (isExpired) return () => dismissToast(toastId)
  }, [isExpired])
}

const AccountSwitchGuard = lazyComponent(
  async () => (await import("./AccountSwitchGuard.tsx")).AccountSwitchGuard,
)

/** Reacts when the session has expired, or when the notes belong to another account. */
export const SessionGuard = () => {
  useSessionExpiredToast()
  const held = useStateStore(accountSwitchStore, state => state.held)
  return held && <AccountSwitchGuard held={held} />
}
