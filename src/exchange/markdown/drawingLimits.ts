/** What browsers draw in minutes rather than in milliseconds, and what is drawn in its place. */
import { joinContent } from "#model/content/contentText.ts"
import type { InlineContent } from "#model/content/inlineContent.ts"

/** Hundreds of letters without a blank or an end: data, not words. */
const longWord = /(?<!\S)\S{1000}/

/** As long as a book. */
const longText = 100_000

/**
 * For every line that a kerned word fills, browsers look at the whole of it again, and at a whole paragraph
 * for its direction. The letters of a genome or the digits of pi are therefore drawn without kerning, and
 * run from left to right; so does a paragraph as long as a book.
 */
export const hasLongWord = (text: string): boolean =>
  text.length >= longText || (text.length >= 1000 && longWord.test(text))

export const longWordClass = "unkerned"

/** Each link or mark is an element. No text that someone reads has more of them in one paragraph. */
export const mostRuns = 5000

/** A paragraph from elsewhere loses its marks rather than its text when it has too many. */
export const withoutCountlessRuns = (content: InlineContent): InlineContent =>
  content.length <= mostRuns
    ? content
    : joinContent(
        content.map(node => (node.type === "text" ? { type: "text", text: node.text } : node)),
      )
