/** Offers to install the application where the browser can, now and then even unasked. */
import { useSyncExternalStore } from "react"
import { storedJson } from "#data/prefs/localValues.ts"
import { emitEvent } from "#model/events/eventsBus.ts"
import { isChunkLoadError, moduleFailure } from "#model/i18n/LazyBoundary.tsx"
import { currentLanguage, translate } from "#model/i18n/translate.ts"
import { isRecord } from "#shared/lib/isRecord.ts"
import { createListeners } from "#shared/lib/listeners.ts"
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
import { reloadAfterSave } from "./session/saveBeforeLeaving.ts"

/** The browser's own offer. It comes once and can be answered later. */
let offer: Event | null = null
const listeners = createListeners()

const setOffer = (next: Event | null): void => {
  offer = next
  if (dialog && next) dialog.element.externalPromptEvent = next
  listeners.tell()
}

let capturing = false

export const captureInstallOffer = (): void => {
  if (capturing) return
  capturing = true
  addEventListener("beforeinstallprompt", event => {
    event.preventDefault()
    setOffer(event)
  })
  addEventListener("appinstalled", () => {
    setOffer(null)
    emitEvent("app.installed", {})
  })
}

type InstallKind = "apple" | "chromium"

/** Null where the application is installed already, cannot be, or has a desktop version instead. */
const installKind = (): InstallKind | null => {
  if (isStandalone() || isElectron() || isMac()) return null
  if (isAppleMobile()) return isSafari() ? "apple" : null
  return offer ? "chromium" : null
}

export const useInstallKind = (): InstallKind | null =>
  useSyncExternalStore(listeners.add, installKind, () => null)

// The dialog

interface InstallDialog extends HTMLElement {
  externalPromptEvent: Event | null
  isAppleMobilePlatform: boolean
  isAppleDesktopPlatform: boolean
  /** Resolves once the component has set itself up. */
  readonly updateComplete: Promise<unknown>
  showDialog(forced?: boolean): void
}

let dialog: { readonly language: string; readonly element: InstallDialog } | null = null

/** The component speaks the browser's language and reads it only while it is put into the page. */
const appendSpeaking = (element: Element, language: string): void => {
  Object.defineProperty(navigator, "language", { configurable: true, get: () => language })
  try {
    document.body.append(element)
  } finally {
    Reflect.deleteProperty(navigator, "language")
  }
}

/** The component brings the look of another system. Colours and fonts reach it from the page. */
const ownLook = `
#pwa-install-element .install-dialog.chrome {
  --background-color: var(--popover);
  --text-color-normal: var(--popover-foreground);
  border-radius: var(--radius-xl);
  font-family: var(--app-font-sans);
}
.dialog-body .hostname { display: none; }
.dialog-body .about .name { align-items: center; margin: 0; font-size: 1rem; font-weight: 600; }
.dialog-body .about { align-items: center; grid-template-rows: auto; }
.dialog-body .app-description { color: var(--muted-foreground); }
.dialog-body .material-button { font: inherit; font-size: 0.875rem; font-weight: 500; text-transform: none; box-shadow: none; }
.dialog-body .material-button.primary { background: var(--primary); color: var(--primary-foreground); border-radius: var(--radius-md); }
.dialog-body .material-button.secondary.close svg { fill: var(--muted-foreground); }
`

const dressed = new WeakSet<Element>()

const dress = (element: Element): void => {
  if (dressed.has(element) || !element.shadowRoot) return
  dressed.add(element)
  const sheet = new CSSStyleSheet()
  sheet.replaceSync(ownLook)
  element.shadowRoot.adoptedStyleSheets.push(sheet)
}

/** One for each language. */
const loadPwaInstallElement = async (): Promise<InstallDialog> => {
  await import("@khmyznikov/pwa-install")
  const language = currentLanguage()
  if (dialog?.language === language) return dialog.element
  dialog?.element.remove()
  const element = document.createElement("pwa-install") as InstallDialog
  for (const flag of ["manual-apple", "manual-chrome", "disable-screenshots"]) {
    element.setAttribute(flag, "")
  }
  element.setAttribute("disable-android-fallback", "")
  // It says what the description says, in other words.
  element.setAttribute("disable-install-description", "")
  element.setAttribute("manifest-url", "/app/manifest.webmanifest")
  element.setAttribute("description", translate("access.loginHint"))
  element.setAttribute("styles", JSON.stringify({ "--tint-color": "#ffc300" }))
  // It would lie over everything, also over the dialogs that one opens meanwhile.
  element.style.cssText = "position: relative; z-index: 40"
  element.externalPromptEvent = offer
  appendSpeaking(element, language)
  dialog = { language, element }
  return element
}

/** Answers whether there was anything to show. `auto`: nobody asked for it. */
export const showInstallPrompt = async ({ auto = false } = {}): Promise<boolean> => {
  if (!installKind()) return false
  let element: InstallDialog
  try {
    element = await loadPwaInstallElement()
  } catch (error) {
    if (!isChunkLoadError(error)) throw error
    if (!auto) {
      const failure = await moduleFailure()
      const reload = { label: translate("loadable.reload"), run: reloadAfterSave }
      showToast(translate(failure), failure === "loadable.moduleUpdated" ? { action: reload } : {})
    }
    return false
  }
  // It hides itself while it does, whatever it was told before.
  await element.updateComplete
  element.isAppleMobilePlatform = isAppleMobile()
  element.isAppleDesktopPlatform = false
  dress(element)
  element.showDialog(true)
  await element.updateComplete
  const close = element.shadowRoot?.querySelector("button.close")
  close?.setAttribute("aria-label", translate("common.close"))
  return true
}

// Unasked

const nudgeDelayMs = 30_000
const nudgeLimits = { visits: 2, popups: 3 }

const count = (value: unknown): number => (typeof value === "number" && value > 0 ? value : 0)

const nudges = storedJson("plenk-os:pwa-install-nudge", value => ({
  visitCount: count(isRecord(value) && value.visitCount),
  popupCount: count(isRecord(value) && value.popupCount),
}))

const nudge = async (): Promise<void> => {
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
