import { lazyComponentKeepLoaded } from "#core/navigation/dialogs/lazyComponents.tsx"
import { isNewDevice } from "#data/account/accountSwitch.ts"
import { isBrowserOnline } from "#data/sync/browserOnline.ts"
import { firstSyncOverlayPhase, firstSyncProgress, firstSyncStore } from "#data/sync/firstSync.ts"
import { isCaretExpected } from "#editor/surface/typeAhead.ts"
import { useLanguage } from "#model/i18n/useLanguage.ts"
import { outlineStore } from "#model/store/outlineStore.ts"
import { useStateStore } from "#model/store/useOutlineStore.ts"
import { editableKinds, isInside } from "#shared/lib/overlays.ts"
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
  /** For a note that can only show once there is a connection. */
  const writesUnseen =
    isCaretExpected() && firstSyncProgress(state, isBrowserOnline(), now).kind === "offline"
  // It would take the keys of whoever is writing or moving blocks, whose changes can wait to be saved.
  const isAtWork =
    (isInside(document.activeElement, editableKinds) && !writesUnseen) ||
    outlineStore.getState().selection !== null
  return phase === "none" || !state.reason || (isAtWork && !isFading) ? null : (
    <FirstSyncScreen state={state} fading={isFading} />
  )
}
