import { useEffect, useLayoutEffect, useRef, useState } from "react"
import { objectCharacter } from "#model/content/contentText.ts"
import type { FindMention } from "#model/find/mentions.ts"
import { placesIn, plainKey, searchTerms, type TextSpan } from "#model/find/searchTerms.ts"
import { dimTitlePrefix } from "#model/titles/titlePaths.ts"
import { classNames } from "#shared/lib/classNames.ts"
import { highlightText, textHighlights } from "#shared/lib/textHighlights.ts"
import { textLanguageHint } from "#shared/lib/textLanguageHint.ts"

// Finds the places of a query in a text, and the part of the text around the first one

interface TextSegment {
  readonly text: string
  readonly hit: boolean
}

const withoutBlanks = (text: string): string => plainKey(text).replaceAll(" ", "")

/** If the needle doesn't occur, blanks between its letters are allowed, since web pages sometimes have them. */
const findOccurrences = (text: string, needle: string): TextSpan[] => {
  const found = [...placesIn(text)(needle)]
  return found.length ? found : [...placesIn(text, withoutBlanks)(needle)]
}

const merged = (ranges: readonly TextSpan[]): TextSpan[] => {
  const result: [number, number][] = []
  for (const [start, end] of [...ranges].sort((a, b) => a[0] - b[0] || b[1] - a[1])) {
    const last = result.at(-1)
    if (last && start <= last[1]) last[1] = Math.max(last[1], end)
    else result.push([start, end])
  }
  return result
}

/** The places of the whole query. If it doesn't occur, those of each of its words and phrases. */
export const matchRanges = (text: string, query: string): TextSpan[] => {
  const whole = findOccurrences(text, query.trim())
  if (whole.length) return whole
  return merged(searchTerms(query).flatMap(({ plain }) => findOccurrences(text, plain)))
}

export const hitSnippet = (text: string, query: string, context = 16): TextSegment[] => {
  const ranges = matchRanges(text, query)
  const first = ranges[0]
  if (!first) return [{ text, hit: false }]
  let at = Math.max(0, first[0] - context)
  const segments: TextSegment[] = at > 0 ? [{ text: "…", hit: false }] : []
  for (const [start, end] of ranges) {
    if (start > at) segments.push({ text: text.slice(at, start), hit: false })
    segments.push({ text: text.slice(start, end), hit: true })
    at = end
  }
  if (at < text.length) segments.push({ text: text.slice(at), hit: false })
  return segments
}

interface HitTextProps {
  readonly text: string
  readonly query: string
  /** The text is a title. If that is a path, its parents are shown in a paler colour. */
  readonly path?: boolean
  readonly context?: number
}

/** In longer texts the query is rarely near the beginning, so they are cut at once. */
const longestTried = 200

/** The width of the ellipsis that may cover the end of a line. */
const ellipsisWidth = 16

/**
 * A text with the places of the query marked. Where its line ends before the first place, it begins
 * shortly before that place instead.
 */
export const HitText = (props: HitTextProps) => (
  <FittedText key={`${props.query}\n${props.text}`} {...props} />
)

const FittedText = ({ text, query, path = false, context }: HitTextProps) => {
  const [isCutBefore, setCutBefore] = useState(text.length > longestTried)
  const shownText = useRef<HTMLSpanElement>(null)
  useLayoutEffect(() => {
    const line = shownText.current?.closest(".truncate")
    const hit = shownText.current?.querySelector("mark")?.getBoundingClientRect()
    if (!line || !hit) return
    const { right, bottom } = line.getBoundingClientRect()
    const isCutRight = line.scrollWidth > line.clientWidth && hit.right > right - ellipsisWidth
    if (isCutRight || hit.bottom > bottom + 1) setCutBefore(true)
  }, [])
  const segments = hitSnippet(text, query, isCutBefore ? context : text.length)
  const isCut = segments[0]?.text === "…" && !text.startsWith("…")
  const shown = isCut ? segments.slice(1) : segments
  const start = text.length - shown.reduce((sum, segment) => sum + segment.text.length, 0)
  // The end of the parent path is counted in the whole text, so the cut part counts too.
  const before = { text: text.slice(0, start), hit: false }
  const runs = dimTitlePrefix(
    path ? text : "",
    [before, ...shown].map((run, at) => ({ ...run, at })),
  )
  return (
    <span ref={shownText} lang={textLanguageHint(text)}>
      {isCut && <span>…</span>}
      {runs.map(({ text: part, hit, dim, at }) => {
        if (at === 0) return null
        const Element = hit ? "mark" : "span"
        return (
          <Element
            key={`${at}${dim}`}
            className={classNames(
              hit && "rounded-[2px] bg-find-hit text-inherit",
              dim && (hit ? "opacity-70" : "opacity-55"),
            )}
          >
            {part}
          </Element>
        )
      })}
    </span>
  )
}

// Marks the places of a query in outlines, without changing what the editor draws

/**
 * The ranges of the page in which the query stands, also across bold and linked text. A mention is never
 * in a link.
 */
export const hitRanges = (element: Element, query: string, findMention?: FindMention): Range[] => {
  const nodes: { node: Text; start: number }[] = []
  const walker = document.createTreeWalker(element, NodeFilter.SHOW_TEXT)
  let text = ""
  while (walker.nextNode()) {
    const node = walker.currentNode as Text
    nodes.push({ node, start: text.length })
    const isLink = findMention && node.parentElement!.closest("a")
    text += isLink ? objectCharacter.repeat(node.length) : node.data
  }
  const ranges = findMention ? [findMention(text, query)] : matchRanges(text, query)
  return ranges.flatMap(found => {
    if (!found) return []
    const [start, end] = found
    const first = nodes.findLast(node => node.start <= start)
    const last = nodes.findLast(node => node.start < end)
    if (!first || !last) return []
    const range = document.createRange()
    range.setStart(first.node, start - first.start)
    range.setEnd(last.node, end - last.start)
    return [range]
  })
}

/**
 * The ranges of each view by the name of their highlight. Views can share a name, so that is
 * always painted for all of them.
 */
const painted = new Map<string, Map<object, readonly Range[]>>()

const repaint = (name: string): void =>
  highlightText(name, [...(painted.get(name)?.values() ?? [])].flat())

const ensureHitHighlightStyle = (name: string): void => {
  if (document.querySelector(`style[data-hit-highlight="${name}"]`)) return
  const style = document.createElement("style")
  style.dataset.hitHighlight = name
  // The names of videos are white, which nobody could read on the mark.
  style.textContent = `
    ::highlight(${name}) { background-color: var(--find-hit); color: inherit; }
    .video-title::highlight(${name}) { color: var(--foreground); }`
  document.head.append(style)
}

export const useHitHighlight = (
  root: HTMLElement | null,
  queries: readonly string[],
  selector: string,
  name: string,
  findMention?: FindMention,
): void => {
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
        wanted.split("\n").flatMap(query => hitRanges(element, query, findMention)),
      )
      views.set(root, ranges)
      repaint(name)
    }
    const observer = new MutationObserver(() => {
      frame ||= requestAnimationFrame(paint)
    })
    observer.observe(root, { childList: true, characterData: true, subtree: true })
    paint()
    return () => {
      observer.disconnect()
      cancelAnimationFrame(frame)
      views.delete(root)
      repaint(name)
    }
  }, [root, wanted, selector, name, findMention])
}
