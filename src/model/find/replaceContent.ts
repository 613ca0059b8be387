import {
  contentLength,
  joinContent,
  marksAt,
  objectCharacter,
  sliceContent,
} from "../content/contentText.ts"
import type { InlineContent } from "../content/inlineContent.ts"
import type { TextSpan } from "./findMatches.ts"

/** A replacement never brings a new line into a paragraph, only into code. */
export const replacementText = (text: string, isCode: boolean): string =>
  text.replaceAll(objectCharacter, "").replace(/\r\n?|\n/g, isCode ? "\n" : " ")

/** Puts the replacement in the place of every span, in the formatting of the text that it replaces. */
export const replaceSpans = (
  content: InlineContent,
  spans: readonly TextSpan[],
  replacement: string,
  isCode: boolean,
): InlineContent => {
  if (!spans.length) return content
  const text = replacementText(replacement, isCode)
  const pieces: InlineContent[] = []
  let end = 0
  for (const [from, to] of spans) {
    if (from < end || to < from) continue
    pieces.push(sliceContent(content, end, from))
    const marks = isCode ? undefined : marksAt(content, from)
    if (text) pieces.push([{ type: "text", text, ...(marks?.length && { marks }) }])
    end = to
  }
  return joinContent(...pieces, sliceContent(content, end, contentLength(content)))
}
