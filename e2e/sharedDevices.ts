import type { BrowserContext, Page } from "playwright-core"

/** Browsers that stay open after a test, for the next ones of the file. */
const shared = new Set<BrowserContext>()

export const shareWithNextTests = (device: BrowserContext): void => {
  shared.add(device)
  device.once("close", () => shared.delete(device))
}

const overlay = ":is([role=menu], [role=listbox], [role=dialog], [role=alertdialog]):visible"

/** Some dialogs open over another one, or have a menu open. */
const mostOverlays = 5

const closeOverlaysOf = async (page: Page): Promise<void> => {
  for (let count = 0; count < mostOverlays; count++) {
    if (!(await page.locator(overlay).count())) return
    await page.keyboard.press("Escape")
  }
}

/** Menus and dialogs that a failed test has left open would take the keys and presses of the next one. */
export const closeOverlays = async (): Promise<void> => {
  const pages = [...shared].flatMap(device => device.pages())
  await Promise.allSettled(pages.map(closeOverlaysOf))
}
