import { sameValue } from "#shared/lib/sameValue.ts"
import type {
  InlineContent,
  InlineMark,
  InlineNode,
  TextNode,
  WikiLinkAttrs,
} from "./inlineContent.ts"

/** The title of an object, for links that are written as text. */
export type TitleOf = (objectId: string) => string | undefined

const noTitles: TitleOf = () => undefined

/** Stands in the text form of a content for every node that is neither text nor a line break. */
export const objectCharacter = "\ufffc"

const nodeLength = (node: InlineNode): number => (node.type === "text" ? node.text.length : 1)

/** The length as the editor counts it: in UTF-16 units, with one for every node that isn't text. */
export const contentLength = (content: InlineContent): number => {
  let length = 0
  for (const node of content) length += nodeLength(node)
  return length
}

export const isContentEmpty = (content: InlineContent): boolean =>
  content.every(node => node.type === "text" && !node.text)

const nodesToText = (content: InlineContent, textOf: (node: InlineNode) => string): string => {
  let text = ""
  for (const node of content) text += node.type === "text" ? node.text : textOf(node)
  return text
}

/** The text form of a content, in which all offsets count. It is as long as `contentLength` says. */
export const contentPlainText = (content: InlineContent): string =>
  nodesToText(content, node => (node.type === "hardBreak" ? "\n" : objectCharacter))

export const collapseSpace = (text: string): string =>
  // Single blanks stay as they are: replacing each of them takes a hundred times as long.
  text.replace(/\s{2,}|(?! )\s/g, " ").trim()

export const contentSearchText = (content: InlineContent, titleOf: TitleOf = noTitles): string =>
  collapseSpace(
    nodesToText(
      content,
      node => (node.type === "wikiLink" && linkText(node.attrs, titleOf)) || " ",
    ),
  )

/** The content as people read it, with every link written by `linkToText`. */
export const contentToText = (
  content: InlineContent,
  linkToText: (attrs: WikiLinkAttrs) => string,
): string =>
  nodesToText(content, node => {
    if (node.type === "wikiLink") return linkToText(node.attrs)
    return node.type === "blockRef" ? `((${node.attrs.id}))` : "\n"
  })

export const contentDisplayText = (content: InlineContent, titleOf: TitleOf = noTitles): string =>
  contentToText(content, attrs => linkText(attrs, titleOf))

/** The ids of everything that the content links to, each once. */
export const contentRefs = (content: InlineContent): { objects: string[]; blocks: string[] } => {
  const objects = new Set<string>()
  const blocks = new Set<string>()
  for (const node of content) {
    if (node.type === "wikiLink") objects.add(node.attrs.id)
    else if (node.type === "blockRef") blocks.add(node.attrs.id)
  }
  return { objects: [...objects], blocks: [...blocks] }
}

/** The content for code, table cells and tab names, where line feeds are ordinary characters. */
export const textToContent = (text: string): InlineContent => (text ? [{ type: "text", text }] : [])

/** The lines of one paragraph, with line breaks between them. */
export const joinWithBreaks = (lines: readonly InlineContent[]): InlineContent =>
  lines.flatMap((line, index) => (index ? [{ type: "hardBreak" }, ...line] : line))

/** The content for paragraphs, where every line feed becomes a node. */
export const linesToContent = (text: string): InlineContent =>
  joinWithBreaks(text.split("\n").map(textToContent))

/** The editor writes unset attributes as null, other writers leave them out. */
const markAttributes = (mark: InlineMark): Record<string, unknown> =>
  Object.fromEntries(
    Object.entries("attrs" in mark && mark.attrs ? mark.attrs : {}).filter(
      ([, value]) => value !== null,
    ),
  )

const sameMarks = (a: readonly InlineMark[] = [], b: readonly InlineMark[] = []): boolean =>
  a === b ||
  (a.length === b.length &&
    a.every(mark => {
      const other = b.find(({ type }) => type === mark.type)
      return other && sameValue(markAttributes(mark), markAttributes(other))
    }))

/**
 * Lengths and offsets stay as they are; equally marked neighbours become one run. A single content
 * that has nothing to join comes back as it is.
 */
export const joinContent = (...contents: InlineContent[]): InlineContent => {
  const joined: InlineNode[] = []
  for (const node of contents.flat()) {
    const last = joined.at(-1)
    if (node.type !== "text") joined.push(node)
    else if (!node.text) continue
    else if (last?.type === "text" && sameMarks(last.marks, node.marks)) {
      joined[joined.length - 1] = { ...last, text: last.text + node.text }
    } else joined.push(node)
  }
  const [only] = contents
  return contents.length === 1 && joined.length === only!.length ? only! : joined
}

/** The content between two offsets. Its pieces aren't merged, which `joinContent` does. */
export const sliceContent = (content: InlineContent, from: number, to: number): InlineContent => {
  const slice: InlineNode[] = []
  if (from >= to) return slice
  let start = 0
  for (const node of content) {
    const end = start + nodeLength(node)
    if (node.type === "text") {
      const text = node.text.slice(Math.max(from - start, 0), Math.max(to - start, 0))
      if (text) slice.push(text === node.text ? node : { ...node, text })
    } else if (from <= start && end <= to) slice.push(node)
    start = end
  }
  return slice
}

/** The marks of the character at an offset. */
export const marksAt = (content: InlineContent, offset: number): TextNode["marks"] => {
  let start = 0
  for (const node of content) {
    const end = start + nodeLength(node)
    if (offset >= start && offset < end) return node.type === "text" ? node.marks : undefined
    start = end
  }
  return undefined
}

/** A link's own label, if it has one. */
export const linkLabel = ({ label }: WikiLinkAttrs): string | undefined =>
  typeof label === "string" && label ? label : undefined

export const linkText = (attrs: WikiLinkAttrs, titleOf: TitleOf): string =>
  linkLabel(attrs) ?? titleOf(attrs.id) ?? ""

/** A bare tag ends before one of these. */
const tagStop = /[\s#[\](){}<>,，。！？；：、.…"“”'‘’!?;:=*~`|\\]/

/** After one of these a "#" belongs to the word before it and begins no tag. */
const tagGlue = /[A-Za-z0-9/#&_]/

export const isTagStop = (character: string): boolean => tagStop.test(character)

export const isTagGlue = (character: string): boolean => tagGlue.test(character)

const escapeLinkText = (text: string): string => text.replace(/[\\[\]|]/g, "\\$&")

const linkMarkup = (title: string, label?: string): string =>
  `[[${escapeLinkText(title)}${label ? `|${escapeLinkText(label)}` : ""}]]`

export const wikiLinkMarkup = (attrs: WikiLinkAttrs, titleOf: TitleOf): string =>
  linkMarkup((attrs.id ? titleOf(attrs.id) : attrs.title) ?? "", linkLabel(attrs))

/** Writes `#title` if that can be read back, else `#[[title]]`. */
export const tagMarkup = (title: string, before = "", after = ""): string => {
  const bare =
    title &&
    !tagStop.test(title) &&
    !title.startsWith("/") &&
    !title.endsWith("/") &&
    !tagGlue.test(before.slice(-1)) &&
    (!after || tagStop.test(after.charAt(0)))
  return `#${bare ? title : linkMarkup(title)}`
}

/** The content as text in which links can be read back. */
export const contentMarkupText = (content: InlineContent, titleOf: TitleOf = noTitles): string =>
  contentToText(content, attrs =>
    linkMarkup(titleOf(attrs.id) || attrs.title || "", linkLabel(attrs)),
  )
