/** Paints where a query occurs in outlines, without touching what the editor draws. */
import { useEffect } from "react"
import { highlightText, textHighlights } from "#shared/lib/textHighlights.ts"
import { matchRanges } from "./matchRanges.ts"

/** The ranges of the page that show the query, also across bold and linked text. */
const hitRanges = (element: Element, query: string): Range[] => {
  // The text nodes with their offsets in the joined text, by which a match is led back to the
  // page.
  const nodes: { node: Text; start: number }[] = []
  const walker = document.createTreeWalker(element, NodeFilter.SHOW_TEXT)
  let text = ""
  while (walker.nextNode()) {
    const node = walker.currentNode as Text
    // The offset is taken before the text grows. "deep " followed by a bold "work" gives the
    // starts 0 and 5, so a match from 0 to 9 begins in the first node and ends in the second.
    nodes.push({ node, start: text.length })
    text += node.data
  }
  return matchRanges(text, query).flatMap(([start, end]) => {
    const first = nodes.findLast(node => node.start <= start)
    // The end is exclusive, hence the strict comparison: a match that ends at 5 stays in the node
    // before, instead of reaching into the one that starts there.
    const last = nodes.findLast(node => node.start < end)
    if (!first || !last) return []
    const range = document.createRange()
    range.setStart(first.node, start - first.start)
    range.setEnd(last.node, end - last.start)
    return [range]
  })
}

/** Views that paint under one name: each repaints the ranges of all. */
const painted = new Map<string, Map<object, readonly Range[]>>()

/**
 * Takes the ranges of all roots under the name together, since painting those of one root alone
 * would drop the others.
 */
const repaint = (name: string): void =>
  highlightText(name, [...(painted.get(name)?.values() ?? [])].flat())

const ensureHitHighlightStyle = (name: string): void => {
  // The rule is needed once per name, however many views use it.
  if (document.querySelector(`style[data-hit-highlight="${name}"]`)) return
  const style = document.createElement("style")
  style.dataset.hitHighlight = name
  style.textContent = `::highlight(${name}) { background-color: var(--find-hit); color: inherit; }`
  document.head.append(style)
}

export const useHitHighlight = (
  root: HTMLElement | null,
  queries: readonly string[],
  selector: string,
  name: string,
): void => {
  // Joined to a string, so a new array with the same queries doesn't run the effect again. Blank
  // queries are dropped.
  const wanted = queries.filter(query => query.trim()).join("\n")
  useEffect(() => {
    if (!root || !wanted || !textHighlights()) return
    ensureHitHighlightStyle(name)
    const views = painted.get(name) ?? new Map<object, readonly Range[]>()
    painted.set(name, views)
    let frame = 0
    const paint = () => {
      frame = 0
      const elements = [...root.querySelectorAll(selector)]
      const ranges = elements.flatMap(element =>
        wanted.split("\n").flatMap(query => hitRanges(element, query)),
      )
      views.set(root, ranges)
      repaint(name)
    }
    const observer = new MutationObserver(() => {
      // Many changes within one frame lead to a single paint; paint sets the number back to 0, so
      // that the next change can ask for a frame again.
      frame ||= requestAnimationFrame(paint)
    })
    observer.observe(root, { childList: true, characterData: true, subtree: true })
    paint()
    return () => {
      observer.disconnect()
      cancelAnimationFrame(frame)
      // Only the ranges of this root go. The repaint then keeps those of other views with the same
      // name.
      views.delete(root)
      repaint(name)
    }
  }, [root, wanted, selector, name])
}
