/** Where a query occurs in a text, and the part of the text around its first place. */
import { escapePattern } from "#shared/lib/escapePattern.ts"

type TextRange = readonly [start: number, end: number]

interface TextSegment {
  readonly text: string
  readonly hit: boolean
}

export const queryTokens = (query: string): string[] => query.split(/\s+/).filter(Boolean)

const patternRanges = (text: string, pattern: string): TextRange[] =>
  Array.from(text.matchAll(new RegExp(pattern, "giu")), ({ index, 0: found }) => [
    index,
    index + found.length,
  ])

/** Also with blanks between its letters, as pages sometimes have them. */
const findOccurrences = (text: string, needle: string): TextRange[] => {
  const lower = text.toLowerCase()
  // Few letters grow when they are made small; then places in one text are not those of the other.
  if (lower.length !== text.length) {
    const plain = patternRanges(text, escapePattern(needle))
    if (plain.length) return plain
  }
  const ranges: TextRange[] = []
  if (lower.length === text.length) {
    for (let at = lower.indexOf(needle); at >= 0; at = lower.indexOf(needle, at + needle.length)) {
      ranges.push([at, at + needle.length])
    }
  }
  if (ranges.length) return ranges
  const letters = [...needle.replace(/\s+/g, "")]
  return letters.length ? patternRanges(text, letters.map(escapePattern).join("\\s*")) : []
}

const merged = (ranges: readonly TextRange[]): TextRange[] => {
  const result: [number, number][] = []
  for (const [start, end] of [...ranges].sort((a, b) => a[0] - b[0] || b[1] - a[1])) {
    const last = result.at(-1)
    if (last && start <= last[1]) last[1] = Math.max(last[1], end)
    else result.push([start, end])
  }
  return result
}

/** The whole query; when it doesn't occur, each of its words. */
export const matchRanges = (text: string, query: string): TextRange[] => {
  const needle = query.trim().toLowerCase()
  if (!needle) return []
  const whole = findOccurrences(text, needle)
  const tokens = queryTokens(needle)
  if (whole.length || tokens.length < 2) return whole
  return merged(tokens.flatMap(token => findOccurrences(text, token)))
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
