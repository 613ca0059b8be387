// @ts-expect-error: a plain script without types
import { chromiumHint, findChromium, findHeadlessShell } from "../scripts/findBrowsers.mjs"

const isTest = Boolean(process.env.VITEST)

/**
 * The browser for tests and measurements. Tests run in the headless shell if it is there, unless they
 * need the whole browser; measurements run in the browser that people have.
 */
export const chromiumPath = (isWholeBrowser = !isTest): string => {
  const path: string | null = (!isWholeBrowser && findHeadlessShell()) || findChromium()
  if (!path) throw new Error(chromiumHint)
  return path
}

const unusedFeatures = [
  // Suggestions below the address bar, which load two pages for each window.
  "WebUIOmniboxPopup",
  "WebUIOmniboxAimPopup",
  // Playwright turns these off itself, but Chromium only reads the last list.
  "AimEnabled",
  "AvoidCorsURLLoaderRestartOnRedirect",
  "AvoidUnnecessaryBeforeUnloadCheckSync",
  "DestroyProfileOnBrowserClose",
  "HttpsFirstBalancedModeAutoEnable",
  "HttpsUpgrades",
  "LensOverlay",
  "MediaRouter",
  "NetworkTimeServiceQuerying",
  "OptimizationHints",
  "PaintHolding",
  "PreconnectToSearch",
  "SuppressFullscreenFromUnfocusedView",
  "ThirdPartyStoragePartitioning",
]

/** Tests open hundreds of pages for a few seconds each, so that fast code and more processes don't pay. */
const forShortLives = [
  // Playwright asks for positions in the code, for which whole files would be read once more.
  "--js-flags=--liftoff-only --no-maglev --no-opt --single-threaded-gc --no-enable-lazy-source-positions",
  "--in-process-gpu",
  "--enable-features=NetworkServiceInProcess2",
]

export const chromiumArgs = [
  `--disable-features=${unusedFeatures.join()}`,
  ...(isTest ? forShortLives : []),
]
