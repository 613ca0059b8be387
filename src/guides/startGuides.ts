/** Loads the guides at the start, and offers at most one of them without being asked. */
import { watchTable } from "#data/sync/syncDatabase.ts"
import { onLanguageChange } from "#model/i18n/translate.ts"
import { isOverlayOpen } from "#shared/lib/overlays.ts"
import { suppressInstallNudge } from "#shared/lib/pwa/installNudge.ts"
import { hasTypedSince, watchTyping } from "./docGuide.ts"
import { showGuideEntry } from "./guideEntry.ts"
import { logGuideFailure, reloadGuides } from "./guideRows.ts"
import { startStepTracking } from "./guideSteps.ts"
import {
  guideModalStore,
  guidesStore,
  isStepDone,
  pickAutoGuide,
  setGuideStepDoneHook,
} from "./guidesStore.ts"

const tryAgainMs = 1000
/** After such a pause in typing the user can be interrupted. */
const writingPauseMs = 5000

const autoGuide = () => {
  const { guides, states } = guidesStore.getState()
  return pickAutoGuide(guides, states, Date.now())
}

/** Whether a window that opens by itself would disturb the user. */
export const isUserBusy = (): boolean =>
  guideModalStore.getState().guide !== null ||
  isOverlayOpen(["dialog", "alertdialog"]) ||
  hasTypedSince(Date.now() - writingPauseMs)

const offerWhenFree = (): void => {
  if (isUserBusy()) {
    setTimeout(offerWhenFree, tryAgainMs)
    return
  }
  // Chosen again, since the guide may have been started on another device meanwhile.
  const guide = autoGuide()
  if (guide) showGuideEntry(guide, "auto")
}

const watchForOffer = (): void => {
  let isOffered = false
  const evaluate = () => {
    if (isOffered || !autoGuide()) return
    isOffered = true
    stop()
    suppressInstallNudge()
    offerWhenFree()
  }
  const stop = guidesStore.subscribe((state, previous) => {
    if (state.guides !== previous.guides || state.states !== previous.states) evaluate()
  })
  evaluate()
}

let isStarted = false

export const startGuides = async (): Promise<void> => {
  if (isStarted) return
  isStarted = true
  setGuideStepDoneHook((guideId, stepId) => isStepDone(guidesStore.getState(), guideId, stepId))
  const reload = () => reloadGuides().catch(logGuideFailure)
  for (const table of ["guides", "user_guides", "users"]) watchTable(table, reload)
  onLanguageChange(() => void reload())
  watchTyping()
  await reload()
  startStepTracking()
  watchForOffer()
}
