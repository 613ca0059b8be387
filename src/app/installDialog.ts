/**
 * The dialog that installs the application. It is a web component of a package, with its own look
 * and language.
 */
import { currentLanguage, translate } from "#model/i18n/translate.ts"
import { isAppleMobile } from "#shared/lib/platform.ts"
import { installOffer, onInstallOffer } from "./installOffer.ts"

interface InstallDialog extends HTMLElement {
  externalPromptEvent: Event | null
  isAppleMobilePlatform: boolean
  isAppleDesktopPlatform: boolean
  /** Resolves when the component is ready. */
  readonly updateComplete: Promise<unknown>
  showDialog(forced?: boolean): void
}

let dialog: { readonly language: string; readonly element: InstallDialog } | null = null

/**
 * The component takes the browser's language, and only reads it when it is added to the page. So
 * this changes it for that moment.
 */
const appendSpeaking = (element: Element, language: string): void => {
  Object.defineProperty(navigator, "language", { configurable: true, get: () => language })
  try {
    document.body.append(element)
  } finally {
    Reflect.deleteProperty(navigator, "language")
  }
}

/**
 * Replaces the component's look by that of the application. Variables for colours and fonts also
 * apply inside of it.
 */
const ownLook = `
#pwa-install-element .install-dialog.chrome {
  --background-color: var(--popover);
  --text-color-normal: var(--popover-foreground);
  border-radius: var(--radius-xl);
  font-family: var(--app-font-sans);
}
/* Narrow windows get the card, too: their sheet has no button that closes it. */
#pwa-install-element .install-dialog.chrome { display: inline-block; }
#pwa-install-element .install-dialog.chrome.mobile { display: none; }
/* Above the page's tools. At the top it would cover the find bar, or whether everything is synced. */
#pwa-install-element .install-dialog.chrome:not(.mobile) { top: auto; right: 1.25rem; bottom: 4.75rem; }
#pwa-install-element .install-dialog.apple.dialog-body {
  --text-color-normal: var(--popover-foreground);
  --text-color-description: var(--muted-foreground);
  --border-bottom-color: var(--border);
  background: var(--popover);
  border: 0 !important;
  border-radius: var(--radius-xl);
  font-family: var(--app-font-sans);
}
#pwa-install-element .install-dialog.apple.dialog-body .close { background: var(--secondary); border: 0; }
#pwa-install-element .install-dialog.apple .dialog-button.button { font-family: inherit; }
.dialog-body .hostname { display: none; }
.dialog-body .about .name { align-items: center; margin: 0; font-size: 1rem; font-weight: 600; }
.dialog-body .about { align-items: center; align-self: center; grid-template-rows: auto; }
/* As the icon beside it has. */
.install-dialog.chrome .about { margin-top: 10px; }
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
  // On a phone, what the dialog contains is a component of its own.
  const onPhone = element.shadowRoot.querySelector("pwa-bottom-sheet")
  for (const { shadowRoot } of [element, onPhone ?? element]) {
    if (!shadowRoot?.adoptedStyleSheets.includes(sheet)) shadowRoot?.adoptedStyleSheets.push(sheet)
  }
}

/** A new component is made when the language has changed. */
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
  // Hides a text that repeats the description.
  element.setAttribute("disable-install-description", "")
  element.setAttribute("manifest-url", "/app/manifest.webmanifest")
  element.setAttribute("description", translate("access.loginHint"))
  element.setAttribute("styles", JSON.stringify({ "--tint-color": "#ffc300" }))
  // Keeps the component below the dialogs that the user may open meanwhile.
  element.style.cssText = "position: relative; z-index: 40"
  appendSpeaking(element, language)
  dialog = { language, element }
  return element
}

onInstallOffer(() => {
  const offer = installOffer()
  if (dialog && offer) dialog.element.externalPromptEvent = offer
})

export const showInstallDialog = async (): Promise<void> => {
  const element = await loadPwaInstallElement()
  element.externalPromptEvent = installOffer()
  // The component sets these values itself while it starts, so they are set afterwards.
  await element.updateComplete
  element.isAppleMobilePlatform = isAppleMobile()
  element.isAppleDesktopPlatform = false
  dress(element)
  element.showDialog(true)
  await element.updateComplete
  const close = element.shadowRoot?.querySelector("button.close")
  close?.setAttribute("aria-label", translate("common.close"))
}
