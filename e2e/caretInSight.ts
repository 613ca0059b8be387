import type { Page } from "playwright-core"

/** The text of the line or field with the caret, or of the line that is about to come; null without one. */
export const caretInSight = (page: Page): Promise<{ readonly text: string | null } | null> =>
  page.evaluate(() => {
    const { activeElement } = document
    const coming = document.querySelector("[data-coming-line]")
    if (coming) return { text: coming.textContent }
    // The page before still stands there, and can't show the caret of the next one.
    if (document.querySelector("[data-stale]")) return { text: null }
    const isText = activeElement?.matches("input, textarea, [contenteditable=true]")
    if (!isText || !(activeElement instanceof HTMLElement)) return null
    const { top, bottom, height } = activeElement.getBoundingClientRect()
    const { opacity } = getComputedStyle(activeElement)
    if (opacity !== "1" || height < 10 || bottom < 0 || top > innerHeight) return null
    const { value } = activeElement as HTMLInputElement
    return { text: value ?? activeElement.textContent }
  })
