/** Texts that would keep a browser busy for minutes, and how they are drawn instead. */
import { joinContent } from "#model/content/contentText.ts"
import type { InlineContent } from "#model/content/inlineContent.ts"

/** A thousand letters without a blank are data, such as a genome, and not words. */
const longWord = /(?<!\S)\S{1000}/

/** The length of a book. */
const longText = 100_000

/**
 * Whether a text has to be drawn without kerning and from left to right. For each line that a kerned word
 * fills, browsers measure the whole word anew, and for the direction they read the whole paragraph.
 */
export const needsPlainDrawing = (text: string): boolean =>
  text.length >= longText || (text.length >= 1000 && longWord.test(text))

export const plainDrawingClass = "unkerned"

/**
 * The most links and marked texts that a paragraph can have. Each is an element of the page; texts that
 * people write have far fewer.
 */
export const mostRuns = 5000

/** Drops all marks of a pasted paragraph that has too many of them. Its text stays. */
export const withoutCountlessRuns = (content: InlineContent): InlineContent =>
  content.length <= mostRuns
    ? content
    : joinContent(
        content.map(node => (node.type === "text" ? { type: "text", text: node.text } : node)),
      )
