// Finds a Chromium for the browser tests, and installs Debian's package where that is allowed.
import { execFileSync, spawnSync } from "node:child_process"
import { accessSync, constants } from "node:fs"
import { delimiter, join } from "node:path"

const names = ["chromium", "chromium-browser", "google-chrome", "google-chrome-stable"]

/**
 * Goes through PATH in order and returns the first executable match, or null. accessSync throws
 * for a missing or non-executable file, so the catch just moves on to the next folder.
 */
const onPath = name => {
  for (const folder of (process.env.PATH ?? "").split(delimiter)) {
    const path = join(folder, name)
    try {
      accessSync(path, constants.X_OK)
      return path
    } catch {
      // Not in this folder.
    }
  }
  return null
}

/**
 * The order of names decides before the order of folders: chromium in the last folder wins over
 * google-chrome in the first.
 */
const installed = () => names.map(onPath).find(Boolean) ?? null

export const findChromium = () => {
  if (process.env.CHROMIUM) return process.env.CHROMIUM
  const found = installed()
  if (found) return found
  // Windows has no getuid, hence the optional call.
  if (process.getuid?.() === 0 && onPath("apt-get")) {
    console.log("Installing Debian's Chromium for the browser tests …")
    const env = { ...process.env, DEBIAN_FRONTEND: "noninteractive" }
    spawnSync("apt-get", ["update", "-q"], { stdio: "ignore", env })
    try {
      const packages = ["chromium", "fonts-noto-cjk"]
      execFileSync("apt-get", ["install", "-y", "-q", ...packages], { stdio: "ignore", env })
    } catch {
      // Said below.
    }
  }
  // Searches again, so a failed installation ends in null instead of an exception.
  return installed()
}

export const chromiumHint =
  "The browser tests need Chromium: install Debian's package «chromium», or name a browser in CHROMIUM."
