import { lazyComponent } from "#core/navigation/dialogs/lazyComponents.tsx"
import { firstSyncOverlayPhase, firstSyncStore } from "#data/sync/firstSync.ts"
import { useLanguage } from "#model/i18n/useLanguage.ts"
import { outlineStore } from "#model/store/outlineStore.ts"
import { useStateStore } from "#model/store/useOutlineStore.ts"
import { editableKinds, isInside } from "#shared/lib/overlays.ts"
import { useTicking } from "#shared/lib/useTicking.ts"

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
  const isFading = phase === "fading"
  // It would take the keys of whoever is writing or moving blocks, whose changes can wait to be saved.
  const isAtWork =
    isInside(document.activeElement, editableKinds) || outlineStore.getState().selection !== null
  return phase === "none" || !state.reason || (isAtWork && !isFading) ? null : (
    <FirstSyncScreen state={state} fading={isFading} />
  )
}
