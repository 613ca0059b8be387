import { lazyComponent } from "#core/navigation/lazyComponents.tsx"
import { firstSyncOverlayPhase, firstSyncStore, isResyncReason } from "#data/sync/firstSync.ts"
import { useLanguage } from "#model/i18n/useLanguage.ts"
import { useStateStore } from "#model/store/useOutlineStore.ts"
import { isInside, textEntry } from "#shared/lib/overlays.ts"
import { useTicking } from "./useTicking.ts"

const FirstSyncScreen = lazyComponent(
  async () => (await import("./FirstSyncScreen.tsx")).FirstSyncScreen,
)

/** Stands over the application as long as the device fills its database. */
export const FirstSyncOverlay = () => {
  useLanguage()
  const state = useStateStore(firstSyncStore, whole => whole)
  const phase = firstSyncOverlayPhase(state, Date.now())
  const isOver = state.startedAt === null || (state.endedAt !== null && phase === "none")
  useTicking(250, !isOver)
  // It would take the keys of whoever is writing, whose text can wait to be saved.
  const isWriting = isResyncReason(state.reason) && isInside(document.activeElement, textEntry)
  return phase === "none" || !state.reason || isWriting ? null : (
    <FirstSyncScreen state={state} fading={phase === "fading"} />
  )
}
