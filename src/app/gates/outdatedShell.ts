/*
 * Names the platform the page runs on and, at most once per page load, tells the shell around it
 * that it is outdated: through the desktop bridge if there is one, else by a posted message.
 */
import type { OutdatedPlatform } from "#data/api/clientVersion.ts"
import {
  desktopBridge,
  inAppShell,
  isIosShell,
  isMacPlatform,
  shellApiLevel,
} from "#shared/lib/platform.ts"
import { postToShell } from "#shared/lib/shellMessages.ts"

export const outdatedPlatform = (): OutdatedPlatform => {
  if (desktopBridge()) return isMacPlatform() ? "mac" : "windows"
  if (inAppShell()) return isIosShell() ? "ios" : "android"
  return "web"
}

const canTellShellOutdated = (): boolean => {
  const desktop = desktopBridge()
  return desktop ? Boolean(desktop.feOutdated) : inAppShell() && shellApiLevel() >= 3
}

let told = false

/** Once for each page; the shell then fetches the new version. */
export const tellShellOutdated = (): void => {
  if (told || !canTellShellOutdated()) return
  // Set only once the shell can be told, so an earlier call that came to nothing doesn't use up
  // the one message.
  told = true
  const desktop = desktopBridge()
  if (desktop) desktop.feOutdated?.()
  else postToShell({ type: "outdated" })
}
