import { zenStore } from "#core/navigation/tabs/zen.ts"
import { attributeSelector } from "#shared/lib/domAttributes.ts"

const scrollers = `${attributeSelector("scroll")}, ${attributeSelector("panelScroll")}`

/** The rows that stayed where they were when zen mode last began or ended. */
const held = new WeakMap<Element, Element>()

/** The row that is written in, else the first to be read. At its top a page stays at the top. */
const rowToHold = (scroller: Element): Element | undefined => {
  const { top, bottom } = scroller.getBoundingClientRect()
  const rows = [...scroller.querySelectorAll(attributeSelector("blockRow"))].filter(row => {
    const start = row.getBoundingClientRect().top
    return start >= top && start < bottom
  })
  const written = rows.find(row => row.contains(document.activeElement))
  if (written || !scroller.scrollTop) return written
  // The same one on the way back, or the page would creep on with every turn.
  return rows.find(row => row === held.get(scroller)) ?? rows[0]
}

/**
 * Zen mode changes the width and the margins of a note, so that its lines wrap anew. The row that the
 * user looks at stays at its height. Answers the function that stops watching.
 */
export const holdRowsInZen = (): (() => void) =>
  zenStore.subscribe(() => {
    for (const scroller of document.querySelectorAll(scrollers)) {
      const row = rowToHold(scroller)
      if (!row) continue
      held.set(scroller, row)
      const { top } = row.getBoundingClientRect()
      // By then the page is drawn anew, but not yet painted.
      requestAnimationFrame(() => {
        if (row.isConnected) scroller.scrollTop += row.getBoundingClientRect().top - top
      })
    }
  })
