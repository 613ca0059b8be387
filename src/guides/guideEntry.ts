/** Offering a guide, accepting or declining it, and opening what it is about. */
import { openSettingsDialog } from "#core/navigation/dialogs/dialogStores.ts"
import { navigateToHref } from "#core/navigation/routes/router.ts"
import type { Guide } from "#exchange/parseGuides.ts"
import { emitEvent } from "#model/events/eventsBus.ts"
import { openInBrowser } from "../shared/lib/platform.ts"
import { startDocGuide } from "./docGuide.ts"
import {
  logGuideFailure,
  markGuideDismissed,
  markGuideSeen,
  markGuideStarted,
} from "./guideRows.ts"
import { type GuideTrigger, guideModalStore } from "./guidesStore.ts"

// Marks a control with a ring until the next press or key

const searchEveryMs = 200
const gap = 4

const ringAround = (element: Element, name: string): void => {
  element.scrollIntoView({ block: "nearest", inline: "nearest" })
  const ring = document.createElement("div")
  ring.dataset.guideHighlight = name
  ring.className =
    "pointer-events-none fixed z-60 animate-pulse rounded-lg ring-2 ring-ring ring-offset-2 ring-offset-background"
  let frame = 0
  const follow = () => {
    if (!element.isConnected) return remove()
    const { left, top, width, height } = element.getBoundingClientRect()
    Object.assign(ring.style, {
      left: `${left - gap}px`,
      top: `${top - gap}px`,
      width: `${width + 2 * gap}px`,
      height: `${height + 2 * gap}px`,
    })
    frame = requestAnimationFrame(follow)
  }
  const listening = new AbortController()
  const remove = () => {
    cancelAnimationFrame(frame)
    listening.abort()
    ring.remove()
  }
  document.body.append(ring)
  follow()
  // Delayed, since the press that led here would otherwise remove the ring at once.
  setTimeout(() => {
    if (!ring.isConnected) return
    const options = { capture: true, signal: listening.signal }
    addEventListener("pointerdown", remove, options)
    addEventListener("keydown", remove, options)
  })
}

/**
 * Waits for the control, since its page may still be loading. If it doesn't appear, nothing
 * happens.
 */
const highlightGuideAnchor = (name: string, waitMs = 5000): void => {
  const deadline = Date.now() + waitMs
  const search = () => {
    const element = document.querySelector(`[data-guide-anchor="${CSS.escape(name)}"]`)
    if (element) ringAround(element, name)
    else if (Date.now() < deadline) setTimeout(search, searchEveryMs)
  }
  search()
}

/** The dialog and its section have to be loaded first. */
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
    // The server stores when a guide of this kind began, as it writes the note.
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
