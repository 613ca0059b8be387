/** Turns the Markdown of another application into blocks, with its pictures and links. */

import { posix } from "node:path"
import { isFileName, resolveLinkTitles } from "#exchange/markdown/linkTitles.ts"
import { markdownToBlocks } from "#exchange/markdown/markdownBlockReader.ts"
import { withoutMarks } from "#exchange/markdown/markRuns.ts"
import { changeTextLines, joinCallouts } from "#exchange/markdown/quotedLines.ts"
import { specCells } from "#exchange/markdown/specParts.ts"
import type { BlockSpec } from "#model/blocks/block.ts"
import { kindHolds } from "#model/blocks/blockKinds.ts"
import { contentPlainText, textToContent } from "#model/content/contentText.ts"
import type { InlineContent, InlineNode, WikiLinkNode } from "#model/content/inlineContent.ts"
import { tableText } from "#model/kinds/table.ts"
import { imageUrl, isImagePath } from "#model/links/httpUrl.ts"
import { minDisplayWidth } from "#model/links/mediaFiles.ts"
import { withUsualLinks } from "./writtenLinks.ts"

export interface ImportedImage {
  readonly assetId: string
  readonly mime: string
  readonly bytes: number
}

/** Finds what a text names. All functions return null if there is no such thing. */
interface NoteLinks {
  readonly image: (target: string) => ImportedImage | null
  /** The imported note of a file. */
  readonly file: (target: string) => string | null
  /** A note by its name. It is created if there is none. */
  readonly note: (name: string) => string | null
  readonly tag: (name: string) => string | null
  readonly titleOf: (noteId: string) => string | undefined
  readonly block: (id: string) => string | null
  /** The block in a note with this mark behind it, if a link leads to it. */
  readonly marked: (noteId: string, mark: string) => string | null
  /** Called for linked files that aren't in the package. */
  readonly missing: (target: string) => void
}

const picture =
  /!\[\[([^\]\n|]{1,300})(?:\|([^\]\n]{0,300}))?\]\]|!\[([^\]\n]{0,300})\]\((?:<([^>\n]{1,1000})>|((?:[^()\s]|\([^()\s]{0,300}\)){1,1000}))(?: +(?:"[^"\n]{0,300}"|'[^'\n]{0,300}'))?\)/g
const listMark = /^\s*(?:[-*+]|\d{1,3}[.)])\s+/

/** Moves each picture in a line of text to a line of its own below, since pictures are blocks. */
const placePictures = (line: string, { image }: NoteLinks, found: Map<string, ImportedImage>) => {
  const pictures: string[] = []
  const rest = line.replace(picture, (whole, wiki, size, alt, angled, plain, at: number) => {
    if (line[at - 1] === "`") return whole
    const target = String(wiki ?? angled ?? plain)
    if (wiki !== undefined && !isImagePath(target)) {
      if (isFileName(target)) return whole
      return whole === line.trim() ? `{{embed [[${target}]]}}` : whole.slice(1)
    }
    const label = String(alt ?? (size ? `|${size}` : "")).replaceAll("\\", "")
    const asset = image(target)
    if (asset) found.set(asset.assetId, asset)
    else if (!imageUrl(target)) return whole
    pictures.push(`![${label}](${asset ? `assets/${asset.assetId}` : target})`)
    // If the picture was a link, its text stays as one.
    const isLinked = line[at - 1] === "[" && line.startsWith("](", at + whole.length)
    return isLinked ? alt || posix.basename(target) : ""
  })
  if (pictures.length === 0) return [rest]
  const mark = listMark.exec(line)?.[0]
  const start = mark ?? /^\s*/.exec(line)![0]
  if (!rest.slice(start.length).trim()) return pictures.map(text => start + text)
  const below = mark === undefined ? "" : `${/^\s*/.exec(mark)![0]}${" ".repeat(4)}- `
  return [rest.trimEnd(), ...pictures.map(text => below + text)]
}

const withPictures = (body: string, links: NoteLinks, found: Map<string, ImportedImage>) =>
  changeTextLines(body, line => (line.includes("![") ? placePictures(line, links, found) : [line]))

/** Reads the width of a picture behind its caption, as in "Cat|300" or "300x200". */
const takeWidth = (content: InlineContent) => {
  const written = contentPlainText(content)
  const [, caption = "", width] =
    /^(?:(.*)\|(?=\d+(?:x\d*)?$)|(?=\d+x\d+$))(\d+)/s.exec(written) ?? []
  if (width === undefined) return { content: textToContent(written.replace(/^\|/, "")) }
  const displayWidth = Math.max(minDisplayWidth, Number(width))
  return { content: textToContent(caption.replace(/^\|/, "")), displayWidth }
}

const hrefOf = ({ marks }: InlineNode): string | null => {
  const link = marks?.find(mark => mark.type === "link")
  return link ? link.attrs.href : null
}

/** Links "[[Note#^1a2b3c]]" to the block with that mark, or else to the note. */
const linkMarked = (node: WikiLinkNode, links: NoteLinks): InlineNode => {
  const { title = "", ...attrs } = node.attrs
  const mark = /#(\^[\w-]+)$/.exec(title)?.[1]
  const noteId = mark ? links.note(title) : null
  if (!mark || noteId === null) return node
  const id = attrs.label ? null : links.marked(noteId, mark)
  if (id === null) return { ...node, attrs: { ...attrs, id: noteId } }
  return { ...node, type: "blockRef", attrs: { id } }
}

const linkNode = (node: InlineNode, links: NoteLinks): InlineNode => {
  if (node.type === "wikiLink") {
    if (isFileName(node.attrs.title ?? "")) links.missing(node.attrs.title!)
    return linkMarked(node, links)
  }
  if (node.type === "blockRef") {
    // Shorter ids are just numbers in double brackets.
    const id = node.attrs.id.length === 36 ? links.block(node.attrs.id) : null
    return id === null ? { type: "text", text: `((${node.attrs.id}))` } : { ...node, attrs: { id } }
  }
  const href = node.type === "text" ? hrefOf(node) : null
  const id = href === null ? null : links.file(href)
  if (node.type !== "text" || id === null) return node
  const label = node.text === links.titleOf(id) ? {} : { label: node.text }
  const marks = node.marks!.filter(mark => mark.type !== "link")
  return { type: "wikiLink", attrs: { id, ...label }, ...(marks.length > 0 && { marks }) }
}

/** The file beside the notes that a link leads to. "#part" is a place in the same note. */
const fileOf = (node: InlineNode | undefined): string | null => {
  const href = node?.type === "text" ? hrefOf(node) : null
  return href === null || /^(?:[a-z][\w+.-]*:|#|\/\/)/i.test(href) ? null : href
}

/** Writes links to missing files as text, so that the path stays readable. */
const linkContent = (content: InlineContent, links: NoteLinks): InlineContent => {
  const linked = content.map(node => linkNode(node, links))
  return linked.flatMap((node, at) => {
    const file = fileOf(node)
    if (file === null || node.type !== "text") return [node]
    const isFirst = fileOf(linked[at - 1]) !== file
    const isLast = fileOf(linked[at + 1]) !== file
    if (isFirst) links.missing(file)
    const text = `${isFirst ? "[" : ""}${node.text}${isLast ? `](${file})` : ""}`
    return [withoutMarks({ ...node, text }, "link")]
  })
}

const blockId = /^id:: ([\da-f-]{36})$/i

const takeMark = (content: InlineContent, links: NoteLinks) => {
  const last = content.at(-1)
  const [whole, mark = ""] = (last?.type === "text" && /\s(\^[\w-]+)\s*$/.exec(last.text)) || []
  const noteId = whole === undefined ? null : links.note("#")
  const id = noteId === null ? null : links.marked(noteId, mark)
  if (last?.type !== "text" || whole === undefined || id === null) return { content }
  const text = last.text.slice(0, -whole.length)
  return { id, content: [...content.slice(0, -1), ...(text ? [{ ...last, text }] : [])] }
}

/** Takes the id of a block out of its text, where outliners write it in a line of its own. */
const takeId = (content: InlineContent, links: NoteLinks) => {
  const at = content.findIndex(node => node.type === "text" && blockId.test(node.text))
  const node = content[at]
  const id = node?.type === "text" ? links.block(blockId.exec(node.text)![1]!) : null
  if (id === null) return takeMark(content, links)
  // Removes one line break together with the line.
  const lineBreak = at === 0 ? 1 : at - 1
  return { id, content: content.filter((_, index) => index !== at && index !== lineBreak) }
}

export const noteBlocks = (
  body: string,
  links: NoteLinks,
  options: { readonly bullets: boolean },
): BlockSpec[] => {
  const images = new Map<string, ImportedImage>()
  const text = withPictures(joinCallouts(withUsualLinks(body)), links, images)
  const specs = markdownToBlocks(text, { ...options, tags: true })
  const linked = (content: InlineContent) => linkContent(content, links)
  const finish = (spec: BlockSpec): BlockSpec => {
    const children = spec.children && { children: spec.children.map(finish) }
    if (kindHolds(spec.kind, "cells")) {
      const cells = specCells(spec).map(row => row.map(linked))
      return { ...spec, content: tableText(cells), props: { ...spec.props, cells }, ...children }
    }
    if (spec.kind === "image") {
      const { content, displayWidth } = takeWidth(spec.content)
      const props = images.get(String(spec.props?.assetId)) ?? spec.props
      return {
        ...spec,
        content,
        props: { ...props, ...(displayWidth && { displayWidth }) },
        ...children,
      }
    }
    const taken = kindHolds(spec.kind, "code")
      ? { content: spec.content }
      : takeId(linked(spec.content), links)
    // An embedded block is shown alone, and not with its whole note.
    const isBlock = spec.kind === "embed" && taken.content[0]?.type === "blockRef"
    return { ...spec, kind: isBlock ? undefined : spec.kind, ...taken, ...children }
  }
  // "#123" is the number of something and no tag.
  const find = (name: string) => (/^\d+$/.test(name) ? null : links.tag(name))
  const tags = { find, ensure: links.tag }
  const resolve = (name: string) => links.note(name) ?? ""
  return resolveLinkTitles(specs.map(finish), resolve, links.titleOf, tags)
}
