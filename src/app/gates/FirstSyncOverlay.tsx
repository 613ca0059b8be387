import { lazyComponentKeepLoaded } from "#core/navigation/dialogs/lazyComponents.tsx"
import { currentAccount } from "#data/account/account.ts"
import { isNewDevice } from "#data/account/accountSwitch.ts"
import { isBrowserOnline } from "#data/sync/browserOnline.ts"
import { firstSyncOverlayPhase, firstSyncProgress, firstSyncStore } from "#data/sync/firstSync.ts"
import { hasTypedAhead, isCaretComing } from "#editor/nextWord/comingCaret.ts"
import { useLanguage } from "#model/i18n/useLanguage.ts"
import { outlineStore } from "#model/store/outlineStore.ts"
import { useStateStore } from "#model/store/useOutlineStore.ts"
import { isInText } from "#shared/lib/keyOwner.ts"
import { useTicking } from "#shared/lib/useTicking.ts"

/**
 * On a new device the screen is loaded at once. It also says when the connection has broken, and
 * could not be loaded then.
 */
const FirstSyncScreen = lazyComponentKeepLoaded(
  async () => (await import("./FirstSyncScreen.tsx")).FirstSyncScreen,
  null,
  isNewDevice ? { after: Promise.resolve() } : {},
)

/** Covers the application while the device downloads its notes. */
export const FirstSyncOverlay = () => {
  useLanguage()
  const state = useStateStore(firstSyncStore, whole => whole)
  const now = Date.now()
  const phase = firstSyncOverlayPhase(state, now)
  const isOver = state.startedAt === null || (state.endedAt !== null && phase === "none")
  useTicking(250, !isOver)
  const isFading = phase === "fading"
  const isOffline = firstSyncProgress(state, isBrowserOnline(), now).kind === "offline"
  // Whether only the field for the first letters has the focus. Typed letters count as work, unless
  // the device is offline and their note can't appear.
  const isExpecting = isCaretComing() && (!hasTypedAhead() || isOffline)
  // Someone who is writing or has selected blocks isn't interrupted, as their changes can be saved
  // later.
  const isAtWork =
    (isInText(document.activeElement) && !isExpecting) || outlineStore.getState().selection !== null
  const { reason } = state
  const isFirst = reason === "newDevice" || reason === "otherUser"
  const hasNothingToBring = isFirst && !isOffline && currentAccount()?.space?.isNew === true
  const isHidden = hasNothingToBring || (isAtWork && !isFading)
  return phase === "none" || !reason || isHidden ? null : (
    <FirstSyncScreen state={state} fading={isFading} />
  )
}
