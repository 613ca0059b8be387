/** Offers to install the application if the browser can do that, sometimes without being asked. */
import { useSyncExternalStore } from "react"
import { storedJson } from "#data/prefs/localValues.ts"
import { moduleFailure } from "#model/i18n/LazyBoundary.tsx"
import { translate } from "#model/i18n/translate.ts"
import { isRecord } from "#shared/lib/isRecord.ts"
import { isChunkLoadError } from "#shared/lib/missingModule.ts"
import {
  isAppleMobile,
  isElectron,
  isMac,
  isMobileDevice,
  isSafari,
  isStandalone,
} from "#shared/lib/platform.ts"
import { isInstallNudgeSuppressed } from "#shared/lib/pwa/installNudge.ts"
import { showToast } from "#shared/lib/toasts.ts"
import { installOffer, onInstallOffer } from "./installOffer.ts"
import { reloadAfterSave } from "./session/saveBeforeLeaving.ts"

type InstallKind = "apple" | "chromium"

/** Null if the application is already installed, can't be, or has a desktop version instead. */
const installKind = (): InstallKind | null => {
  if (isStandalone() || isElectron() || isMac()) return null
  if (isAppleMobile()) return isSafari() ? "apple" : null
  return installOffer() ? "chromium" : null
}

export const useInstallKind = (): InstallKind | null =>
  useSyncExternalStore(onInstallOffer, installKind, () => null)

/** Shows the dialog. False if there is nothing to offer. `auto`: the user hasn't asked for it. */
export const showInstallPrompt = async ({ auto = false } = {}): Promise<boolean> => {
  if (!installKind()) return false
  try {
    const { showInstallDialog } = await import("./installDialog.ts")
    await showInstallDialog()
  } catch (error) {
    if (!isChunkLoadError(error)) throw error
    if (!auto) {
      const failure = await moduleFailure()
      const reload = { label: translate("loadable.reload"), run: reloadAfterSave }
      showToast(translate(failure), failure === "loadable.moduleUpdated" ? { action: reload } : {})
    }
    return false
  }
  return true
}

// Offering without being asked

const nudgeDelayMs = 30_000
const tryAgainMs = 1000
const nudgeLimits = { visits: 2, popups: 3 }

const count = (value: unknown): number => (typeof value === "number" && value > 0 ? value : 0)

const nudges = storedJson("plenk-os:pwa-install-nudge", value => ({
  visitCount: count(isRecord(value) && value.visitCount),
  popupCount: count(isRecord(value) && value.popupCount),
}))

const nudge = async (): Promise<void> => {
  // The dialog covers the page and takes the focus.
  const { isUserBusy } = await import("#guides/startGuides.ts")
  while (isUserBusy()) await new Promise(resolve => setTimeout(resolve, tryAgainMs))
  const { visitCount, popupCount } = nudges.read()
  if (isInstallNudgeSuppressed() || isMobileDevice()) return
  if (visitCount < nudgeLimits.visits || popupCount >= nudgeLimits.popups) return
  if (!(await showInstallPrompt({ auto: true }))) return
  const record = nudges.read()
  nudges.write({ ...record, popupCount: record.popupCount + 1 })
}

let visited = false

export const startInstallNudge = (): void => {
  if (visited) return
  visited = true
  const record = nudges.read()
  nudges.write({ ...record, visitCount: record.visitCount + 1 })
  setTimeout(() => {
    nudge().catch(error => console.error("[install] nudge", error))
  }, nudgeDelayMs)
}
