// Finds the browsers for the tests, and installs Debian's packages where that is allowed.
import { execFileSync, spawnSync } from "node:child_process"
import { accessSync, constants } from "node:fs"
import { delimiter, join } from "node:path"

const onPath = name => {
  for (const folder of (process.env.PATH ?? "").split(delimiter)) {
    const path = join(folder, name)
    try {
      accessSync(path, constants.X_OK)
      return path
    } catch {
      // This folder doesn't have it.
    }
  }
  return null
}

const install = packages => {
  if (process.getuid?.() !== 0 || !onPath("apt-get")) return
  console.log(`Installing ${packages.join(", ")} for the browser tests …`)
  const env = { ...process.env, DEBIAN_FRONTEND: "noninteractive" }
  // Another test may be installing a package at the same time.
  const apt = ["-q", "-o", "DPkg::Lock::Timeout=300"]
  spawnSync("apt-get", [...apt, "update"], { stdio: "ignore", env })
  try {
    execFileSync("apt-get", [...apt, "install", "-y", ...packages], { stdio: "ignore", env })
  } catch {
    // The caller notices that the browser is still missing.
  }
}

const find = (setting, names, packages, helpers = []) => {
  if (process.env[setting]) return process.env[setting]
  const installed = () => (helpers.every(onPath) && names.map(onPath).find(Boolean)) || null
  const found = installed()
  if (found) return found
  install(packages)
  return installed()
}

export const findChromium = () =>
  find(
    "CHROMIUM",
    ["chromium", "chromium-browser", "google-chrome", "google-chrome-stable"],
    ["chromium", "fonts-noto-cjk"],
  )

/**
 * Chromium without windows, menus and extensions, which takes up to a fifth less of the processor. A
 * browser named in `CHROMIUM` stands for both.
 */
export const findHeadlessShell = () =>
  find(
    "CHROMIUM",
    ["chromium-headless-shell"],
    ["chromium", "chromium-headless-shell", "fonts-noto-cjk"],
  )

/** Firefox and WebKit need a screen, even if it is a virtual one. */
export const findFirefox = () =>
  find("FIREFOX", ["firefox-esr", "firefox"], ["firefox-esr", "xvfb"], ["Xvfb"])

/** WebKit is Safari's engine. This is the program that drives it. */
export const findWebKit = () =>
  find("WEBKIT_DRIVER", ["WebKitWebDriver"], ["webkit2gtk-driver", "xvfb"], ["Xvfb"])

export const chromiumHint =
  "The browser tests need Chromium: install Debian's package «chromium», or name a browser in CHROMIUM."
