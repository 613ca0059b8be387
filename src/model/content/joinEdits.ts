/** Joins two edits of one text that the same person has made in two tabs, without seeing one in the other. */
import { changedStretch } from "#shared/lib/changedStretch.ts"
import { contentLength, contentToText, joinContent, sliceContent } from "./contentText.ts"
import type { InlineContent } from "./inlineContent.ts"

/** Texts that compare as equal for each character, or other node, that is the same and looks the same. */
const characters = (content: InlineContent): string[] =>
  content.flatMap(node => {
    if (node.type !== "text") return JSON.stringify(node)
    const marks = JSON.stringify(node.marks ?? [])
    return Array.from({ length: node.text.length }, (_, at) => node.text[at] + marks)
  })

interface Edit {
  readonly content: InlineContent
  /** The stretch of the earlier text that was replaced. */
  readonly from: number
  readonly to: number
}

/** Between these, a text can be cut without leaving half a word: blanks, links, and scripts without blanks. */
const isBoundary = (character: string | undefined): boolean =>
  character === undefined ||
  /^(?:\s|\{"|[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Thai}])/u.test(
    character,
  )

/** What the edit has changed, in whole words: halves of two words would make one that nobody wrote. */
const editOf = (base: InlineContent, content: InlineContent): Edit => {
  const [old, now] = [characters(base), characters(content)]
  const change = changedStretch(old, now)
  if (!change) return { content, from: old.length, to: old.length }
  let from = change.at
  let to = from + change.removed.length
  const grown = now.length - old.length
  const isCut = (place: number, text: readonly string[]) =>
    !isBoundary(text[place - 1]) && !isBoundary(text[place])
  while (isCut(from, old) || isCut(from, now)) from--
  while (isCut(to, old) || isCut(to + grown, now)) to++
  return { content, from, to }
}

const isWord = (character = ""): boolean =>
  /^[\p{L}\p{N}]$/u.test(character) && !isBoundary(character)

/** In this form, links to different notes are different texts. */
const textWithLinks = (content: InlineContent): string =>
  contentToText(content, ({ id }) => `[[${id}]]`)

/** Puts the texts one behind the other, unless one has the words and links of the other. */
const joinTexts = (first: InlineContent, second: InlineContent): InlineContent => {
  const [a, b] = [first, second].map(textWithLinks) as [string, string]
  if (b.includes(a)) return second
  if (a.includes(b)) return first
  const isGlued = isWord(a.at(-1)) && isWord(b[0])
  return joinContent(first, isGlued ? [{ type: "text", text: " " }] : [], second)
}

/** The text with both edits. Where both have changed the same stretch, the later one stands behind. */
export const joinEdits = (
  base: InlineContent,
  earlier: InlineContent,
  later: InlineContent,
): InlineContent => {
  const length = contentLength(base)
  /** What stands in the edited text for a stretch of the base that holds the whole change. */
  const edited = ({ content }: Edit, start: number, end: number) =>
    sliceContent(content, start, end + contentLength(content) - length)
  const edits = [editOf(base, earlier), editOf(base, later)] as const
  const [first, second] = edits.toSorted((a, b) => a.from - b.from || a.to - b.to) as [Edit, Edit]
  if (first.to <= second.from && first.from < second.to) {
    return joinContent(
      edited(first, 0, first.to),
      sliceContent(base, first.to, second.from),
      edited(second, second.from, length),
    )
  }
  const [from, to] = [first.from, Math.max(first.to, second.to)]
  const [a, b] = edits.map(edit => edited(edit, from, to)) as [InlineContent, InlineContent]
  return joinContent(sliceContent(base, 0, from), joinTexts(a, b), sliceContent(base, to, length))
}
