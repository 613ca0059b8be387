/**
 * Where the page runs: a browser, an installed web app or one of the native shells. Everything is
 * read at the moment of use and returns false, 0 or "web" where there is no browser at all.
 */
export interface DesktopBridge {
  onCommand?(listener: (command: string) => void): () => void
  openLocal?(path: string, mode: "open" | "reveal"): Promise<string>
  signOut?(): Promise<unknown>
  feOutdated?(): void
}

const root = () => (typeof document === "undefined" ? null : document.documentElement)
const userAgent = () => (typeof navigator === "undefined" ? "" : (navigator.userAgent ?? ""))
const touchPoints = () => (typeof navigator === "undefined" ? 0 : (navigator.maxTouchPoints ?? 0))

/** Null where there are no media queries. */
export const mediaQuery = (query: string): MediaQueryList | null =>
  typeof matchMedia === "function" ? matchMedia(query) : null

const matches = (query: string) => mediaQuery(query)?.matches ?? false

// Native shells

/**
 * The bridge of the desktop shell. Only an own member of `window` counts: browsers also offer elements
 * there by their ids.
 */
export const desktopBridge = (): DesktopBridge | null => {
  const shells = globalThis as { morviDesktop?: DesktopBridge | null }
  return Object.hasOwn(shells, "morviDesktop") ? (shells.morviDesktop ?? null) : null
}

export const inDesktopShell = (): boolean => desktopBridge() !== null

/** "android", "ios", "true" for an unnamed shell, "" outside the mobile shells. */
export const appShellKind = (): string => root()?.getAttribute("data-morvi-app") ?? ""

export const inAppShell = (): boolean => appShellKind() !== ""
export const isIosShell = (): boolean => appShellKind() === "ios"

export const shellApiLevel = (): number => {
  const text = root()?.getAttribute("data-morvi-shell-api") ?? ""
  const level = /^\d+$/.test(text) ? Number(text) : 0
  return Number.isSafeInteger(level) ? level : 0
}

export const inAnyShell = (): boolean => inAppShell() || inDesktopShell()

export const inShellForServiceWorker = (): boolean => shellApiLevel() > 0 || inDesktopShell()

/** Tells a native shell that the application has started in the page. */
export const markBooted = (): void => root()?.setAttribute("data-morvi-booted", "1")

export const clientKind = (): string => {
  if (!root()) return "web"
  const shell = appShellKind()
  if (shell) return shell === "true" ? "app" : shell
  if (inDesktopShell()) return "electron"
  return matches("(display-mode: standalone)") ? "pwa" : "web"
}

// Window and pointer

export const phoneWidthQuery = "(max-width: 767px)"
/** An upright tablet, where the text has too little space between two open sidebars. */
export const tabletWidthQuery = "(min-width: 768px) and (max-width: 991px)"
export const finePointerQuery = "(pointer: fine)"

export const isPhoneWidth = (): boolean => matches(phoneWidthQuery)
export const isTabletWidth = (): boolean => matches(tabletWidthQuery)
export const isPhoneWeb = (): boolean => isPhoneWidth() && !inAppShell()
export const isPhoneShell = (): boolean => isPhoneWidth() && inAppShell()

const onHomeScreen = () =>
  typeof navigator !== "undefined" &&
  (navigator as Navigator & { standalone?: boolean }).standalone === true

export const isStandalone = (): boolean => matches("(display-mode: standalone)") || onHomeScreen()

export const isAppWindow = (): boolean =>
  isStandalone() ||
  matches("(display-mode: minimal-ui)") ||
  matches("(display-mode: window-controls-overlay)")

export const hasFinePointer = (): boolean => mediaQuery(finePointerQuery)?.matches ?? true

export const hasCoarsePointerOnly = (): boolean =>
  matches("(pointer: coarse)") && !matches(finePointerQuery)

export const reducedMotionQuery = "(prefers-reduced-motion: reduce)"
const lessMotion = mediaQuery(reducedMotionQuery)

/** Whether the user has asked the system for less motion, which makes some people sick. */
export const prefersReducedMotion = (): boolean => lessMotion?.matches ?? false

// Device and browser

/** An iPad presents itself as a Mac; only its touch points give it away. */
export const isAppleMobile = (): boolean =>
  /iPhone|iPad|iPod/.test(userAgent()) || (/Macintosh/.test(userAgent()) && touchPoints() > 1)

const isAndroid = (): boolean => /Android/.test(userAgent())

/** A computer with one of the desktops of Linux. */
export const isLinuxDesktop = (): boolean => /Linux/.test(userAgent()) && !isAndroid()

/** GNOME's browser, with Safari's engine. Chromium calls itself Safari, too, but without a version. */
export const isGnomeBrowser = (): boolean =>
  isLinuxDesktop() && /Version\/\S+ Safari\//.test(userAgent())

export const isFirefox = (): boolean => /Firefox\//.test(userAgent())

export const isMobileDevice = (): boolean => isAppleMobile() || isAndroid()

const otherSafariEngines = /(CriOS|FxiOS|EdgiOS|OPiOS|GSA)\/|DuckDuckGo|MicroMessenger/

export const isSafari = (): boolean =>
  /Safari\//.test(userAgent()) && !otherSafariEngines.test(userAgent())

export const isElectron = (): boolean => /\bElectron\//.test(userAgent())

export const isMac = (): boolean => /Macintosh|Mac OS X/.test(userAgent()) && touchPoints() <= 1

const isWindows = (): boolean => /Windows NT/.test(userAgent())
export const isMacBrowser = (): boolean => isMac() && !isElectron()

/** Whether this is a browser on a system for which there is a desktop application. */
export const isDesktopBrowser = (): boolean =>
  !inAppShell() && !isElectron() && (isMac() || isWindows())

// Keyboard

export type KeyboardPlatform = "mac" | "windows"

export const isMacPlatform = (): boolean =>
  typeof navigator !== "undefined" && /Mac|iPhone|iPad/.test(navigator.platform ?? "")

/** "windows" stands for every keyboard without a command key. */
export const currentPlatform = (): KeyboardPlatform => (isMacPlatform() ? "mac" : "windows")

/** Android's keyboards compose every word until the next one begins, even in English. */
export const composesEveryWord = isAndroid

/** The browser keys for back (-1) and forward (+1), which the desktop shell lacks; else 0. */
export const desktopHistoryStep = (
  event: Pick<KeyboardEvent, "key" | "metaKey" | "ctrlKey" | "altKey" | "shiftKey">,
): -1 | 0 | 1 => {
  if (!event.metaKey || event.ctrlKey || event.altKey || event.shiftKey) return 0
  return event.key === "ArrowLeft" ? -1 : event.key === "ArrowRight" ? 1 : 0
}

/** Opens an address outside of the application. The other page doesn't learn where the link was. */
export const openInBrowser = (url: string): void => {
  window.open(url, "_blank", "noopener,noreferrer")
}

/**
 * The height of a phone's on-screen keyboard, which covers the foot of the window. Zooming in also
 * makes the visible part smaller, but covers nothing.
 */
export const keyboardHeight = (): number => {
  const view = globalThis.visualViewport
  return view ? Math.max(0, Math.round(innerHeight - view.height * view.scale)) : 0
}

/**
 * How much of the page the keyboard covers. The browser may have pushed a part of the page
 * out of the window at the top.
 */
export const coveredByKeyboard = (): number =>
  Math.max(0, keyboardHeight() - (globalThis.visualViewport?.offsetTop ?? 0))
