// @ts-expect-error: a plain script without types
import { chromiumHint, findChromium } from "../scripts/findBrowsers.mjs"

/** The browser for tests and measurements. */
export const chromiumPath = (): string => {
  const path: string | null = findChromium()
  if (!path) throw new Error(chromiumHint)
  return path
}
