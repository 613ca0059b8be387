import { attributeSelector } from "#shared/lib/domAttributes.ts"

/** The class by which the reporting service records an element as an empty box. */
const blockedClass = "sentry-block"
const outline = attributeSelector("outline")
const row = ".outline-block"

/** Recording thousands of rows for a replay would slow down the very notes that are slowest. */
export const markLargeOutlines = (threshold = 1000): MutationObserver | null => {
  if (typeof document === "undefined" || typeof MutationObserver === "undefined") return null
  const { body } = document
  if (!body) return null

  const scan = () => {
    for (const element of body.querySelectorAll(`${outline}:not(.${blockedClass})`)) {
      if (element.parentElement?.closest(`.${blockedClass}`)) continue
      if (element.querySelectorAll(row).length >= threshold) element.classList.add(blockedClass)
    }
  }
  scan()
  const observer = new MutationObserver(changes => {
    const bringsRows = (node: Node) =>
      node instanceof Element &&
      (node.matches(`${outline}, ${row}`) || node.querySelector(`${outline}, ${row}`) !== null)
    if (changes.some(({ addedNodes }) => [...addedNodes].some(bringsRows))) scan()
  })
  observer.observe(body, { childList: true, subtree: true })
  return observer
}
