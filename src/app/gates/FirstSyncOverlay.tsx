import { lazyComponentKeepLoaded } from "#core/navigation/dialogs/lazyComponents.tsx"
import { isNewDevice } from "#data/account/accountSwitch.ts"
import { isBrowserOnline } from "#data/sync/browserOnline.ts"
import { firstSyncOverlayPhase, firstSyncProgress, firstSyncStore } from "#data/sync/firstSync.ts"
import { hasTypedAhead, isCaretComing } from "#editor/surface/comingCaret.ts"
import { useLanguage } from "#model/i18n/useLanguage.ts"
import { outlineStore } from "#model/store/outlineStore.ts"
import { useStateStore } from "#model/store/useOutlineStore.ts"
import { isInText } from "#shared/lib/keyOwner.ts"
import { useTicking } from "#shared/lib/useTicking.ts"

/** It also says that the line is broken, and could not be fetched then. */
const FirstSyncScreen = lazyComponentKeepLoaded(
  async () => (await import("./FirstSyncScreen.tsx")).FirstSyncScreen,
  null,
  isNewDevice ? { after: Promise.resolve() } : {},
)

/** Stands over the application as long as the device fills its database. */
export const FirstSyncOverlay = () => {
  useLanguage()
  const state = useStateStore(firstSyncStore, whole => whole)
  const now = Date.now()
  const phase = firstSyncOverlayPhase(state, now)
  const isOver = state.startedAt === null || (state.endedAt !== null && phase === "none")
  useTicking(250, !isOver)
  const isFading = phase === "fading"
  // The line that waits for the first letters is no work yet. Offline, its note can't show.
  const isExpecting =
    isCaretComing() &&
    (!hasTypedAhead() || firstSyncProgress(state, isBrowserOnline(), now).kind === "offline")
  // It would take the keys of whoever is writing or moving blocks, whose changes can wait to be saved.
  const isAtWork =
    (isInText(document.activeElement) && !isExpecting) || outlineStore.getState().selection !== null
  return phase === "none" || !state.reason || (isAtWork && !isFading) ? null : (
    <FirstSyncScreen state={state} fading={isFading} />
  )
}
