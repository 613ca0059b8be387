// @vitest-environment happy-dom
import { afterEach, expect, test, vi } from "vitest"
import {
  clientKind,
  inAppShell,
  isAppleMobile,
  isDesktopBrowser,
  isMac,
  isSafari,
  shellApiLevel,
} from "./platform.ts"

// The root element is shared by all cases, and an app attribute left on it would make
// isDesktopBrowser return false in later ones.
afterEach(() => {
  vi.unstubAllGlobals()
  document.documentElement.removeAttribute("data-morvi-app")
  document.documentElement.removeAttribute("data-morvi-shell-api")
})

const mac =
  "Mozilla/5.0 (Macintosh; Intel Mac OS X 10_15_7) AppleWebKit/605.1.15 (KHTML, like Gecko)"

// Touch points settle what the user agent leaves open. The iPad sends the same text as the Mac,
// but its 5 points make it mobile and rule out isMac. The iPhone's text also contains "Mac OS X"
// and is ruled out the same way, while CriOS keeps it from counting as Safari.
test.each([
  // name, user agent, touch points, Apple mobile, Mac, Safari, desktop browser
  ["Safari on a Mac", `${mac} Version/17.0 Safari/605.1.15`, 0, false, true, true, true],
  ["an iPad posing as a Mac", `${mac} Version/17.0 Safari/605.1.15`, 5, true, false, true, false],
  [
    "Chrome on an iPhone",
    "(iPhone; like Mac OS X) CriOS/120 Safari/604.1",
    5,
    true,
    false,
    false,
    false,
  ],
  ["Windows", "(Windows NT 10.0; Win64) Chrome/120 Edg/120", 0, false, false, false, true],
  ["Linux", "(X11; Linux x86_64) Firefox/120", 0, false, false, false, false],
  ["the desktop shell", `${mac} Electron/30.0`, 0, false, true, false, false],
])("%s", (_, userAgent, maxTouchPoints, appleMobile, isMacintosh, safari, desktop) => {
  // Replacing navigator after the import works because these functions read it on every call.
  vi.stubGlobal("navigator", { userAgent, maxTouchPoints })
  expect([isAppleMobile(), isMac(), isSafari(), isDesktopBrowser()]).toEqual([
    appleMobile,
    isMacintosh,
    safari,
    desktop,
  ])
})

// Only plain digits count as a level, so "2.5" and "-1" both give 0.
test.each([
  ["android", "7", "android", true, 7],
  ["true", "2.5", "app", true, 0],
  ["", "-1", "web", false, 0],
  ["", "0", "web", false, 0],
])("shell attributes %j and %j", (app, level, kind, inShell, api) => {
  // Without a shell, clientKind asks for standalone display mode; no match gives "web" instead of
  // "pwa".
  vi.stubGlobal("matchMedia", () => ({ matches: false }))
  document.documentElement.setAttribute("data-morvi-app", app)
  document.documentElement.setAttribute("data-morvi-shell-api", level)
  expect([clientKind(), inAppShell(), shellApiLevel()]).toEqual([kind, inShell, api])
})
