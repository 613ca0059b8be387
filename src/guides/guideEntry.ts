/** How a guide is offered, accepted or declined, and where it leads. */
import { openSettingsDialog } from "#core/navigation/dialogs/dialogStores.ts"
import { navigateToHref } from "#core/navigation/routes/router.ts"
import type { Guide } from "#exchange/parseGuides.ts"
import { emitEvent } from "#model/events/eventsBus.ts"
import { openInBrowser } from "#shared/lib/openInBrowser.ts"
import { startDocGuide } from "./docGuide.ts"
import { highlightGuideAnchor } from "./guideAnchor.ts"
import { type GuideTrigger, guideModalStore } from "./guideModalStore.ts"
import {
  logGuideFailure,
  markGuideDismissed,
  markGuideSeen,
  markGuideStarted,
} from "./guideRows.ts"

/** The dialog and its section load first. */
const settingsWaitMs = 10_000

const runGuideLanding = async ({ id, landing }: Guide): Promise<void> => {
  switch (landing.kind) {
    case "doc":
      await startDocGuide(id)
      return
    case "route":
      navigateToHref(landing.path)
      if (landing.anchor) highlightGuideAnchor(landing.anchor)
      return
    case "settings":
      openSettingsDialog(landing.section)
      if (landing.anchor) highlightGuideAnchor(landing.anchor, settingsWaitMs)
      return
    case "url":
      openInBrowser(landing.href)
      return
    case "none":
  }
}

const startGuide = async (guide: Guide): Promise<void> => {
  const { id: guideId, landing } = guide
  if (landing.kind === "doc") {
    // The server notes the times, as it writes the note.
    if (await startDocGuide(guideId)) emitEvent("guide.started", { guideId })
    return
  }
  runGuideLanding(guide).catch(logGuideFailure)
  markGuideStarted(guideId).catch(logGuideFailure)
  emitEvent("guide.started", { guideId })
}

export const showGuideEntry = (guide: Guide, trigger: GuideTrigger): void => {
  emitEvent("guide.entry.shown", { guideId: guide.id, trigger })
  if (guide.entry.modal) {
    guideModalStore.setState({ guide, trigger })
    markGuideSeen(guide.id).catch(logGuideFailure)
  } else startGuide(guide).catch(logGuideFailure)
}

const takeModalGuide = (): Guide | null => {
  const { guide } = guideModalStore.getState()
  guideModalStore.setState({ guide: null, trigger: null })
  return guide
}

export const acceptGuideModal = (): void => {
  const guide = takeModalGuide()
  if (guide) startGuide(guide).catch(logGuideFailure)
}

export const dismissGuideModal = (): void => {
  const guide = takeModalGuide()
  if (!guide) return
  markGuideDismissed(guide.id).catch(logGuideFailure)
  emitEvent("guide.dismissed", { guideId: guide.id })
}
