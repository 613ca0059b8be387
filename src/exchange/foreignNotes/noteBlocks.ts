/** Turns the text of another application into blocks, with its pictures and links. */

import type { BlockSpec } from "#model/blocks/block.ts"
import { kindCaps, kindHolds } from "#model/blocks/blockKinds.ts"
import {
  contentDisplayText,
  contentPlainText,
  isContentEmpty,
  textToContent,
} from "#model/content/contentText.ts"
import type {
  InlineContent,
  InlineMark,
  InlineNode,
  WikiLinkNode,
} from "#model/content/inlineContent.ts"
import { tableText } from "#model/kinds/table.ts"
import { appLink } from "#model/links/appLinks.ts"
import { normalizeHttpUrl } from "#model/links/httpUrl.ts"
import { minDisplayWidth } from "#model/links/mediaFiles.ts"
import { parseVideoUrl } from "#model/links/videoLinks.ts"
import { tweetIdOf } from "#model/links/webEmbeds.ts"
import { textOf } from "#shared/lib/textOf.ts"
import { isPicturePath } from "../importSources.ts"
import { anchorOf } from "../markdown/anchors.ts"
import { deepestLevel } from "../markdown/blockSpecReader.ts"
import { isFileName, resolveLinkTitles } from "../markdown/linkTitles.ts"
import { withMarks } from "../markdown/markRuns.ts"
import { specCells } from "../markdown/specParts.ts"
import { type HtmlBlock, type HtmlLinks, htmlToBlocks } from "./htmlBlocks.ts"
import { markdownToHtml, type NoteMarkup } from "./noteHtml.ts"

export interface ImportedImage {
  readonly assetId: string
  readonly mime: string
  readonly bytes: number
  /** In pixels, if the file tells them. */
  readonly width?: number
  readonly height?: number
}

/** Finds what a text names. All functions return null if there is no such thing. */
export interface NoteLinks {
  readonly image: (target: string, isName: boolean) => ImportedImage | null
  /** The imported note of a file. */
  readonly file: (target: string) => string | null
  /** A note by its name. It is created if there is none. */
  readonly note: (name: string) => string | null
  /** A tag by its name. It is created if there is none, unless only a known one counts. */
  readonly tag: (name: string, isKnown?: boolean) => string | null
  readonly titleOf: (noteId: string) => string | undefined
  readonly block: (id: string) => string | null
  /** The block in a note with this mark behind it, if a link leads to it. */
  readonly marked: (noteId: string, mark: string) => string | null
  /** The heading to which an address or a name with "#" leads, if its note has one like that. */
  readonly heading: (
    target: string,
    isName: boolean,
  ) => { readonly noteId: string; readonly blockId: string } | null
  /** The id of a heading in this note, if other notes link to it. */
  readonly ownHeading: (anchor: string) => string | null
  /** Called for linked files that aren't in the package. */
  readonly missing: (target: string) => void
}

const linkTo = (href: string): InlineMark => ({ type: "link", attrs: { href } })

const linkToBlock = (
  text: string,
  { noteId, blockId }: { readonly noteId: string; readonly blockId: string },
): InlineNode => ({ type: "text", text, marks: [linkTo(appLink(noteId, blockId))] })

/** Finds the pictures and notes that the reader of HTML asks for. */
const htmlLinks = (links: NoteLinks): HtmlLinks => ({
  picture: address => {
    const src = normalizeHttpUrl(address)
    const image = src ? { src } : links.image(address, false)
    return image && { ...image }
  },
  toNote: (address, text) => {
    const id = links.file(address)
    if (id === null) return null
    const label = contentDisplayText(text, links.titleOf).replace(/\s+/g, " ")
    const place = links.heading(address, false)
    if (place && label) return linkToBlock(label, place)
    const isOther = label && label !== links.titleOf(id)
    return { type: "wikiLink", attrs: { id, ...(isOther && { label }) } }
  },
  embedded: (title, label) => {
    const written = `![[${title}${label ? `|${label}` : ""}]]`
    if (isPicturePath(title)) {
      const image = links.image(title, true)
      if (!image) return written
      const caption = /^\d+(?:x\d+)?$/.test(label ?? "") ? `|${label}` : label
      return { kind: "image", content: textToContent(caption ?? ""), props: { ...image } }
    }
    if (isFileName(title)) {
      links.missing(title)
      return written
    }
    const attrs = { id: "", title, ...(label && { label }) }
    return { kind: "embed", content: [{ type: "wikiLink", attrs }] }
  },
  missing: links.missing,
})

/** Reads the width of a picture behind its caption, as in "Cat|300" or "300x200". */
const takeWidth = (content: InlineContent) => {
  const written = contentPlainText(content)
  const [, caption = "", width] =
    /^(?:(.*)\|(?=\d+(?:x\d*)?$)|(?=\d+x\d+$))(\d+)/s.exec(written) ?? []
  if (width === undefined) return { content: textToContent(written.replace(/^\|/, "")) }
  const displayWidth = Math.max(minDisplayWidth, Number(width))
  return { content: textToContent(caption.replace(/^\|/, "")), displayWidth }
}

/**
 * Links "[[Note#^1a2b3c]]" to the block with that mark, "[[Note#Part]]" to the heading, or else to the note,
 * and "[[#Part]]" to the heading in the same note.
 */
const linkPlace = (node: WikiLinkNode, links: NoteLinks): InlineNode => {
  const { title = "", ...attrs } = node.attrs
  const mark = /#(\^[\w-]+)$/.exec(title)?.[1]
  if (title.startsWith("#") && !mark) {
    const heading = title.split("#").pop()!
    const marks = [...(node.marks ?? []), linkTo(`#${anchorOf(heading)}`)]
    return { type: "text", text: attrs.label ?? heading, marks }
  }
  const place = mark || attrs.tag ? null : links.heading(title, true)
  if (place) {
    const { label } = attrs
    const isOwnText = !label || anchorOf(label) === anchorOf(title.slice(title.lastIndexOf("#")))
    if (isOwnText) return { ...node, type: "blockRef", attrs: { id: place.blockId } }
    const linked = linkToBlock(label, place)
    return withMarks(linked, [...(node.marks ?? []), ...linked.marks!])
  }
  const noteId = mark ? links.note(title) : null
  if (!mark || noteId === null) return node
  const id = attrs.label ? null : links.marked(noteId, mark)
  if (id === null) return { ...node, attrs: { ...attrs, id: noteId } }
  return { ...node, type: "blockRef", attrs: { id } }
}

const blockRef = /\(\(([\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12})\)\)/i.source
const fileRef = / \(([^()\s]+\.md)\)/.source
const anyRef = new RegExp(`${blockRef}|${fileRef}`, "gi")

/** Finds references to blocks, such as "((65a1f0aa-…))", and to files behind their titles: "Boat (Boat.md)". */
const linkText = (node: InlineNode, links: NoteLinks): InlineNode[] => {
  if (node.type !== "text" || node.marks?.some(({ type }) => type === "code")) return [node]
  const nodes: InlineNode[] = []
  let from = 0
  for (const { 0: written, 1: block, 2: file, index } of node.text.matchAll(anyRef)) {
    const id = block === undefined ? links.file(file!) : links.block(block)
    if (id === null) continue
    const title = block === undefined ? links.titleOf(id) : ""
    const start = index - (title?.length ?? 0)
    if (title === undefined || start < from || !node.text.startsWith(title, start)) continue
    if (start > from) nodes.push({ ...node, text: node.text.slice(from, start) })
    nodes.push({ type: block === undefined ? "wikiLink" : "blockRef", attrs: { id } })
    from = index + written.length
  }
  if (from < node.text.length) nodes.push({ ...node, text: node.text.slice(from) })
  return nodes
}

const linkContent = (content: InlineContent, links: NoteLinks): InlineContent =>
  content.flatMap(node => {
    if (node.type !== "wikiLink") return linkText(node, links)
    if (isFileName(node.attrs.title ?? "")) links.missing(node.attrs.title!)
    return [linkPlace(node, links)]
  })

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

/** Changes all texts of a block, also those in the cells of a table. */
const changeContent = (
  block: BlockSpec,
  change: (content: InlineContent) => InlineContent,
): BlockSpec => {
  if (!kindHolds(block.kind, "cells")) return { ...block, content: change(block.content) }
  const cells = specCells(block).map(row => row.map(change))
  return { ...block, content: tableText(cells), props: { ...block.props, cells } }
}

/** Some applications show videos and posts by the markup for pictures. */
const linkedKind = (src: string): Pick<BlockSpec, "kind" | "props"> | null => {
  const video = parseVideoUrl(src)
  if (video) return { kind: "video", props: { src, ...video } }
  const tweetId = tweetIdOf(src)
  return tweetId === null ? null : { kind: "tweet", props: { src, tweetId } }
}

/** Gives the id in an empty text to the picture, code or quote below, as outliners write it in the same block. */
const withIdOnly = (block: HtmlBlock): HtmlBlock => {
  const [first, ...others] = block.children ?? []
  const isHolder = block.id && !block.kind && isContentEmpty(block.content)
  if (!isHolder || !first?.kind || first.id || kindCaps(first.kind).documentList) return block
  const children = [...(first.children ?? []), ...others]
  return { ...first, id: block.id, ...(children.length > 0 && { children }) }
}

const finishBlock = (written: HtmlBlock, links: NoteLinks): HtmlBlock => {
  const { children, ...block } = written
  const below = children && { children: children.map(child => finishBlock(child, links)) }
  if (kindHolds(block.kind, "code")) return { ...block, ...below }
  if (block.kind === "image") {
    const { content, displayWidth } = takeWidth(block.content)
    const props = { ...block.props, ...(displayWidth && { displayWidth }) }
    return { ...block, content, props, ...linkedKind(textOf(block.props?.src)), ...below }
  }
  const linked = changeContent(block, content => linkContent(content, links))
  const taken = kindHolds(block.kind, "cells") ? {} : takeId(linked.content, links)
  // An embedded block is shown alone, and not with its whole note.
  const isBlock = block.kind === "embed" && linked.content[0]?.type === "blockRef"
  return withIdOnly({ ...linked, ...taken, kind: isBlock ? undefined : block.kind, ...below })
}

const anchorIn = ({ marks = [] }: InlineNode): string | null => {
  const link = marks.find(mark => mark.type === "link")
  const address = link?.attrs.href ?? ""
  if (!address.startsWith("#")) return null
  try {
    return decodeURIComponent(address.slice(1)).toLowerCase()
  } catch {
    return address.slice(1).toLowerCase()
  }
}

/** Makes links such as "[First](#first)" lead to the block that they mean. */
const linkAnchors = (blocks: readonly HtmlBlock[], links: NoteLinks): BlockSpec[] => {
  const wanted = new Set<string>()
  const collect = (block: HtmlBlock): void => {
    changeContent(block, content => {
      for (const node of content) wanted.add(anchorIn(node) ?? "")
      return content
    })
    block.children?.forEach(collect)
  }
  blocks.forEach(collect)
  wanted.delete("")
  const noteId = wanted.size > 0 ? links.note("#") : null
  const found = new Map<string, string>()
  const name = ({ anchors = [], children, ...block }: HtmlBlock): BlockSpec => {
    const own = anchors
      .map(anchor => anchor.toLowerCase())
      .filter(anchor => wanted.has(anchor) && !found.has(anchor))
    const linked = anchors.map(anchor => links.ownHeading(anchor)).find(Boolean)
    const id = block.id ?? linked ?? (own.length > 0 ? links.block(`${noteId}#${own[0]}`) : null)
    if (id) for (const anchor of own) found.set(anchor, id)
    return { ...block, ...(id && { id }), ...(children && { children: children.map(name) }) }
  }
  const named = blocks.map(name)
  if (noteId === null) return named
  const link = (node: InlineNode): InlineNode => {
    const anchor = anchorIn(node)
    if (anchor === null) return node
    const id = found.get(anchor)
    const others = (node.marks ?? []).filter(({ type }) => type !== "link")
    return withMarks(node, id ? [...others, linkTo(appLink(noteId, id))] : others)
  }
  const finish = (block: BlockSpec): BlockSpec => {
    const { children, ...own } = changeContent(block, content => content.map(link))
    return { ...own, ...(children && { children: children.map(finish) }) }
  }
  return named.map(finish)
}

export interface NoteOptions {
  readonly bullets: boolean
  readonly markup: NoteMarkup
}

/** Children below the deepest level become siblings. */
const withinLevels = (blocks: readonly HtmlBlock[], level = 1): HtmlBlock[] =>
  blocks.flatMap(({ children = [], ...block }) => {
    const below = withinLevels(children, level + 1)
    if (below.length === 0) return [block]
    return level < deepestLevel ? [{ ...block, children: below }] : [block, ...below]
  })

const readText = (body: string, links: NoteLinks, options: NoteOptions): HtmlBlock[] => {
  try {
    const html = markdownToHtml(body, options.markup)
    return withinLevels(htmlToBlocks(html, htmlLinks(links), options))
  } catch (error) {
    if (!(error instanceof RangeError)) throw error
    // The text is nested so deeply that reading it has filled the stack. It comes as it is written.
    const lines = body.split("\n").map(line => line.trim())
    return lines.filter(Boolean).map(line => ({ content: textToContent(line) }))
  }
}

export const noteBlocks = (body: string, links: NoteLinks, options: NoteOptions): BlockSpec[] => {
  const read = readText(body, links, options)
  const blocks = linkAnchors(
    read.map(block => finishBlock(block, links)),
    links,
  )
  // "#1" is a number, unless a tag is called so.
  const find = (name: string) => links.tag(name, /^\d+$/.test(name))
  const tags = { find, ensure: links.tag }
  const resolve = (name: string) => links.note(name) ?? ""
  return resolveLinkTitles(blocks, resolve, links.titleOf, tags)
}

export const countBlocks = (blocks: readonly BlockSpec[]): number =>
  blocks.reduce((sum, { children = [] }) => sum + 1 + countBlocks(children), 0)
