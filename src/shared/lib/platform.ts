/**
 * Where the page runs: a browser, an installed web app or one of the native shells. Everything is
 * read at the moment of use and answers false, 0 or "web" where there is no browser at all.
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

/** A frame or an element of that name shows in the window as well, but is none of its own members. */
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

/** The shells wait for this mark before they trust the page. */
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
export const finePointerQuery = "(pointer: fine)"

export const isPhoneWidth = (): boolean => matches(phoneWidthQuery)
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

/** Moving pictures make some people sick. */
export const prefersReducedMotion = (): boolean => lessMotion?.matches ?? false

// Device and browser

/** An iPad presents itself as a Mac; only its touch points give it away. */
export const isAppleMobile = (): boolean =>
  /iPhone|iPad|iPod/.test(userAgent()) || (/Macintosh/.test(userAgent()) && touchPoints() > 1)

const isAndroid = (): boolean => /Android/.test(userAgent())

/** A computer with one of the desktops of Linux. */
export const isLinuxDesktop = (): boolean => /Linux/.test(userAgent()) && !isAndroid()

export const isFirefox = (): boolean => /Firefox\//.test(userAgent())

export const isMobileDevice = (): boolean => isAppleMobile() || isAndroid()

const otherSafariEngines = /(CriOS|FxiOS|EdgiOS|OPiOS|GSA)\/|DuckDuckGo|MicroMessenger/

export const isSafari = (): boolean =>
  /Safari\//.test(userAgent()) && !otherSafariEngines.test(userAgent())

export const isElectron = (): boolean => /\bElectron\//.test(userAgent())

export const isMac = (): boolean => /Macintosh|Mac OS X/.test(userAgent()) && touchPoints() <= 1

const isWindows = (): boolean => /Windows NT/.test(userAgent())
export const isMacBrowser = (): boolean => isMac() && !isElectron()

/** A browser on a system that has a desktop application to hand links to. */
export const isDesktopBrowser = (): boolean =>
  !inAppShell() && !isElectron() && (isMac() || isWindows())

// Keyboard

export type KeyboardPlatform = "mac" | "windows"

export const isMacPlatform = (): boolean =>
  typeof navigator !== "undefined" && /Mac|iPhone|iPad/.test(navigator.platform ?? "")

/** "windows" stands for every keyboard without a command key. */
export const currentPlatform = (): KeyboardPlatform => (isMacPlatform() ? "mac" : "windows")

/** The keyboards of Android compose each word, be it English, until the next one begins. */
export const composesEveryWord = isAndroid

/** The browser keys for back (-1) and forward (+1), which the desktop shell lacks; else 0. */
export const desktopHistoryStep = (
  event: Pick<KeyboardEvent, "key" | "metaKey" | "ctrlKey" | "altKey" | "shiftKey">,
): -1 | 0 | 1 => {
  if (!event.metaKey || event.ctrlKey || event.altKey || event.shiftKey) return 0
  return event.key === "ArrowLeft" ? -1 : event.key === "ArrowRight" ? 1 : 0
}

/** An address outside of the application. The page behind it learns nothing of this one. */
export const openInBrowser = (url: string): void => {
  window.open(url, "_blank", "noopener,noreferrer")
}

/**
 * The keyboard on the screen of a phone lies over the foot of the window, which stays as high as it
 * was. Whoever zooms in sees less of the page too, but nothing lies over it.
 */
export const keyboardHeight = (): number => {
  const view = globalThis.visualViewport
  return view ? Math.max(0, Math.round(innerHeight - view.height * view.scale)) : 0
}

/** The browser may have pushed the page up, and part of it out of the window. */
export const coveredByKeyboard = (): number =>
  Math.max(0, keyboardHeight() - (globalThis.visualViewport?.offsetTop ?? 0))
