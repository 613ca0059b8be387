import { lazyComponent } from "#core/navigation/lazyComponents.tsx"
import { firstSyncOverlayPhase, firstSyncStore } from "#data/sync/firstSync.ts"
import { useLanguage } from "#model/i18n/useLanguage.ts"
import { useStateStore } from "#model/store/useOutlineStore.ts"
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
  return phase === "none" || !state.reason ? null : (
    <FirstSyncScreen state={state} fading={phase === "fading"} />
  )
}
