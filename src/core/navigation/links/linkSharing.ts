/** Copies links to notes for other people and programs, and hands links over to the desktop application. */
import { safeSessionStorage, storedText } from "#data/prefs/localValues.ts"
import { devicePref, textCodec } from "#data/prefs/preference.ts"
import { translate } from "#model/i18n/translate.ts"
import { appLink } from "#model/links/appLinks.ts"
import { createStateStore } from "#model/store/stateStore.ts"
import { inDesktopShell, isDesktopBrowser, shellApiLevel } from "#shared/lib/platform.ts"
import { showErrorToast, showToast } from "#shared/lib/toasts.ts"
import { allowedOrigins, type InternalLink, parseInternalLink, webLink } from "./linkForms.ts"

/** Copies a text and shows a toast. Resolves to whether the text is on the clipboard. */
export const copyText = async (text: string, toast?: string): Promise<boolean> => {
  try {
    await navigator.clipboard.writeText(text)
  } catch {
    showErrorToast(translate("common.copyFailed"))
    return false
  }
  if (toast) showToast(toast)
  return true
}

export const copyNoteWebLink = (objectId: string, blockId?: string | null): Promise<boolean> =>
  copyText(webLink(objectId, blockId), translate("mediaBlock.linkCopiedToast"))

export const copyNoteAppLink = (objectId: string, blockId?: string | null): Promise<boolean> =>
  copyText(appLink(objectId, blockId), translate("appLinks.appLinkCopied"))

/** Copies the text that refers to the block when it is written in a note. */
export const copyBlockReference = (blockId: string): Promise<boolean> =>
  copyText(`((${blockId}))`, translate("blockMenu.refCopied"))

/** Whether to offer links that open the desktop application. */
export const appLinksAvailable = (): boolean =>
  inDesktopShell() ? shellApiLevel() >= 4 : isDesktopBrowser()

/** Whether the desktop application could take over from this page. */
export const handOffAvailable = isDesktopBrowser

export const openInDesktopApp = (objectId: string, blockId?: string | null): void => {
  location.href = appLink(objectId, blockId)
}

// The user's choice

const openInAppPref = devicePref<boolean>(
  "plenk-os:open-links-in-app",
  textCodec({ parse: raw => raw === "1", serialize: on => (on ? "1" : null) }),
)

export const openInAppStore = createStateStore({ openInApp: openInAppPref.read() })

export const setOpenInApp = (on: boolean): void => {
  openInAppPref.write(on)
  openInAppStore.setState({ openInApp: on })
}

// Handing over

interface HandOffState {
  readonly handedOff: { readonly objectId: string; readonly blockId?: string } | null
}

/** The note that was handed over. While it is set, the page only says so. */
export const handOffStore = createStateStore<HandOffState>({ handedOff: null })

/**
 * The note to hand over. Only a link that the user has just followed is handed over, and
 * only once in each browser tab.
 */
export const handOffTarget = (page: {
  readonly pref: boolean
  readonly desktop: boolean
  readonly href: string
  /** The type of navigation that has loaded the page, from the browser's performance timing. */
  readonly navigation: string | undefined
  readonly alreadyDone: boolean
}): InternalLink | null => {
  const isReturn = page.navigation === "reload" || page.navigation === "back_forward"
  if (!page.pref || !page.desktop || page.alreadyDone || isReturn) return null
  const address = URL.parse(page.href)
  return address && parseInternalLink(page.href, allowedOrigins(address))
}

/** If the browser stores nothing, a reload may hand over the link once more. */
const handedOff = storedText("plenk-os:handed-off", safeSessionStorage)

const navigationType = (): string | undefined => {
  const [entry] = performance.getEntriesByType("navigation")
  return (entry as PerformanceNavigationTiming | undefined)?.type
}

/** Runs at start, before the database opens. */
export const handOffToApp = (): void => {
  const target = handOffTarget({
    pref: openInAppPref.read(),
    desktop: isDesktopBrowser(),
    href: location.href,
    navigation: navigationType(),
    alreadyDone: handedOff.read() === "1",
  })
  if (!target) return
  const { objectId, blockId } = target
  handedOff.write("1")
  handOffStore.setState({ handedOff: { objectId, ...(blockId && { blockId }) } })
  openInDesktopApp(objectId, blockId)
}
