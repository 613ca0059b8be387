/**
 * A failed test may leave anything behind: changed notes, an open menu, a slow processor. So what the
 * tests of a file share begins anew after it, and its second try can pass.
 */
import type { BrowserContext } from "playwright-core"
import { beforeEach } from "vitest"

const shared = new Set<() => Promise<unknown>>()

/** Calls `renew` after each failed test, until the returned function is called. */
export const afterFailedTests = (renew: () => Promise<unknown>): (() => void) => {
  shared.add(renew)
  return () => void shared.delete(renew)
}

export const beginAnew = async (): Promise<void> => {
  for (const renew of shared) await renew()
}

/** Opens a device before the first test of the file, and once more when a failed test has closed it. */
export const openForAllTests = (open: () => Promise<BrowserContext>): void => {
  let isOpen = false
  beforeEach(async () => {
    if (isOpen) return
    const device = await open()
    isOpen = true
    device.once("close", () => {
      isOpen = false
    })
  })
}
