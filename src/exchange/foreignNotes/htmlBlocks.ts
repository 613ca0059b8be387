/** Reads HTML as blocks: paragraphs, lists, tables and pictures, with their links. */

import { DomHandler, Parser } from "htmlparser2"
import type { BlockProps, BlockSpec } from "#model/blocks/block.ts"
import type { BlockKind } from "#model/blocks/blockKinds.ts"
import { headingKinds } from "#model/blocks/blockKinds.ts"
import { resolveCodeLanguage } from "#model/blocks/codeLanguages.ts"
import { isListNumber } from "#model/blocks/listNumbers.ts"
import { contentPlainText, joinContent, textToContent } from "#model/content/contentText.ts"
import type { InlineContent, InlineMark, InlineNode } from "#model/content/inlineContent.ts"
import { calloutAliases } from "#model/kinds/calloutsAndTabs.ts"
import { tableText } from "#model/kinds/table.ts"
import { anchorOf } from "../markdown/anchors.ts"
import { withoutCountlessRuns } from "../markdown/drawingLimits.ts"
import { withMarks } from "../markdown/markRuns.ts"
import { linkifyText, openableHref } from "../markdown/textScanners.ts"
import { isBlockElement, markOf } from "./htmlElements.ts"
import { keptBlank } from "./listIndents.ts"
import { keepShiftedDigits } from "./shiftedDigits.ts"

type HtmlNode = DomHandler["dom"][number]
type HtmlElement = Extract<HtmlNode, { readonly attribs: object }>

/**
 * A block without a kind is a plain text. Much of the code below relies on this: only such blocks
 * are joined, become items or headings, or are moved before pictures.
 */
export interface HtmlBlock extends BlockSpec {
  readonly children?: readonly HtmlBlock[]
  /** The names by which links within the note lead to the block. */
  readonly anchors?: readonly string[]
}

export interface HtmlLinks {
  /** The props of a picture. Null if there is none, so that its address stays in the text. */
  readonly picture: (address: string) => BlockProps | null
  /** Links a text to a note. Null if the address doesn't lead to one. */
  readonly toNote: (address: string, text: InlineContent) => InlineNode | null
  /** A note or picture that is shown in the place of its name. Null if it is only a link. */
  readonly embedded: (title: string, label: string | undefined) => HtmlBlock | string | null
  /** Called for linked files that aren't in the package. */
  readonly missing: (address: string) => void
}

interface HtmlOptions {
  /** Whether items of a list become list items. An outline consists of nothing else. */
  readonly bullets: boolean
}

const isElement = (node: HtmlNode): node is HtmlElement => "attribs" in node
/** Null for elements and comments. */
const textOf = (node: HtmlNode): string | null =>
  "data" in node && node.nodeType === 3 ? node.data : null

/** Pictures from the web that say a word or a number. Each would take a line of its own here. */
const badge =
  /^https?:\S*\b(?:badges?|badgen|shields|travis-ci|circleci|appveyor|david-dm|nodei|opencollective)\b/i

interface Picture {
  readonly block: HtmlBlock
  /** The place in the text before which it stands. */
  readonly at: number
}

/** Text, and the pictures in it, which become blocks of their own. */
interface Line {
  readonly content: InlineNode[]
  readonly pictures: Picture[]
  readonly anchors: string[]
}

const emptyLine = (): Line => ({ content: [], pictures: [], anchors: [] })

const isBreak = (node: InlineNode): boolean => node.type === "hardBreak"

/**
 * A break isn't blank, as it decides whether a picture stands apart.
 */
const isBlank = (node: InlineNode): boolean => node.type === "text" && node.text.trim() === ""

/** Whether a picture is at the start or end of a line, or in a line of its own, and not within a sentence. */
const isApart = (before: InlineNode | undefined, after: InlineNode | undefined): boolean =>
  !before || !after || isBreak(before) || isBreak(after)

/**
 * Gives null if nothing is left of a text. Other nodes come back as they are, as they have nothing
 * to trim.
 */
const trimmed = (node: InlineNode, side: "trimStart" | "trimEnd"): InlineNode | null => {
  if (node.type !== "text") return node
  const text = node.text[side]()
  return text ? { ...node, text } : null
}

/** Drops blanks and breaks at both ends, and blanks beside breaks. */
const tidy = (nodes: readonly InlineNode[]): InlineNode[] => {
  const tidied: InlineNode[] = []
  for (const written of nodes) {
    const last = tidied.at(-1)
    // For "a ", a break and " b ", the break first takes the blank off "a ", then " b " loses its
    // start because a break comes before it, and the loop below trims its end. This leaves "a",
    // the break and "b".
    const node = !last || isBreak(last) ? trimmed(written, "trimStart") : written
    if (!node || (!last && isBreak(node))) continue
    if (last && isBreak(node)) {
      tidied.pop()
      const before = trimmed(last, "trimEnd")
      if (before) tidied.push(before)
    }
    tidied.push(node)
  }
  // Goes back from the end until a node has something left. Breaks and blank texts on the way are
  // dropped, and if nothing remains, the result is empty.
  while (tidied.length > 0) {
    const last = tidied.pop()!
    const end = isBreak(last) ? null : trimmed(last, "trimEnd")
    if (end) return [...tidied, end]
  }
  return tidied
}

/**
 * The kept blanks become spaces only here, after `tidy` has run. As plain spaces they would be
 * trimmed at the ends of a line.
 */
const finishedText = (content: readonly InlineNode[]): InlineContent =>
  withoutCountlessRuns(
    joinContent(
      content.map(node =>
        node.type === "text" ? { ...node, text: node.text.replaceAll(keptBlank, " ") } : node,
      ),
    ),
  )

const textIn = (nodes: readonly HtmlNode[]): string =>
  nodes.map(node => textOf(node) ?? (isElement(node) ? textIn(node.children) : "")).join("")

const nameOfFile = (address: string): string => address.split(/[?#]/, 1)[0]!.split("/").pop()!

const isHeading = (kind: BlockKind): boolean => Object.values(headingKinds).includes(kind)

/**
 * Each block comes before those below it and still has its own children, so users of the list must
 * not go down into them again.
 */
const flat = (blocks: readonly HtmlBlock[]): HtmlBlock[] =>
  blocks.flatMap(block => [block, ...flat(block.children ?? [])])

/** Makes one text of all texts at the start, with breaks between them. */
const joinTexts = (blocks: readonly HtmlBlock[]): HtmlBlock[] => {
  // The first block with a kind ends the run of texts. Two texts, code and a text become one text
  // with a break in it, the code and the last text. The children and anchors of all joined texts
  // move to the joined one.
  const end = blocks.findIndex(({ kind }) => kind !== undefined)
  const texts = end < 0 ? blocks : blocks.slice(0, end)
  if (texts.length < 2) return [...blocks]
  const lineBreak: InlineNode = { type: "hardBreak" }
  const joined = {
    content: texts.flatMap(({ content }, index) => (index > 0 ? [lineBreak, ...content] : content)),
    anchors: texts.flatMap(({ anchors = [] }) => anchors),
    children: texts.flatMap(({ children = [] }) => children),
  }
  return [joined, ...blocks.slice(texts.length)]
}

/** Cuts off the start of a text. */
const withoutStart = ([first, ...others]: InlineContent, length: number): InlineContent => {
  // Callers must have found the start in the first node, as a first node that isn't text would be
  // dropped here as a whole. A text that becomes empty is dropped too.
  const text = first?.type === "text" ? first.text.slice(length) : ""
  return text ? [{ ...first!, text } as InlineNode, ...others] : others
}

const textAtStart = ([first]: InlineContent): string => (first?.type === "text" ? first.text : "")

/** A numbered line as a text that begins with its number. */
const withMark = ({ kind: _, ...block }: HtmlBlock, mark: string): HtmlBlock => {
  // A bare number gets a dot, so "12" becomes "12. ", while "24)" keeps its own sign and only gets
  // a space.
  const start = /\d$/.test(mark) ? `${mark}. ` : `${mark} `
  return { ...block, content: [{ type: "text", text: start }, ...block.content] }
}

/**
 * A blank or the end of the text must follow the bracket, so "[x]y" is no task.
 */
const taskMark = /^\[([ xX])\](?:[ \t]+|$)/

/** A text as an item of a list, which can be a task. */
const asItem = (block: HtmlBlock, kind: BlockKind | undefined): HtmlBlock => {
  // A task takes the place of the given kind, also of "numbered". `#readNumbered` therefore has to
  // look at the kind that comes back.
  const task = taskMark.exec(textAtStart(block.content))
  if (task) {
    const content = withoutStart(block.content, task[0].length)
    return { ...block, kind: task[1] === " " ? "todo" : "done", content }
  }
  return kind ? { ...block, kind } : block
}

/**
 * The sign after the bracket is matched too, so from "[!tip]- Oars" only "Oars" stays as the
 * title.
 */
const calloutHead = /^\[!([^\]]+)\][-+]?[ \t]*/

/** A quote, or a callout if it begins with "[!tip]" or the like. */
const asCallout = (block: HtmlBlock): HtmlBlock => {
  const [head = "", written = ""] = calloutHead.exec(textAtStart(block.content)) ?? []
  const type = written.trim().toLowerCase()
  const callout = calloutAliases.get(type)
  // An unknown type makes a plain quote that keeps its head in the text, so nothing written is
  // lost. For "quote" and "cite" the head is removed below.
  if (!callout && !/^(?:quote|cite)$/.test(type)) return { ...block, kind: "quote" }
  const text = withoutStart(block.content, head.length)
  // The title stands above the text.
  const at = text.findIndex(isBreak)
  // If there is no title, the break after the head comes first, and `tidy` drops it, so that the
  // text moves up.
  const content = tidy(at < 0 ? text : text.with(at, { type: "hardBreak" }))
  if (!callout) return { ...block, kind: "quote", content }
  const props = callout === "note" ? {} : { props: { callout } }
  return { ...block, kind: "callout", content, ...props }
}

/** The most cells that are added to short rows. */
const mostPadding = 100_000

/**
 * Reads one note. `read` splits nodes into blocks and lines, and calls itself through `#readBlock`
 * for what is within a block. Nodes that aren't blocks are gathered in a `Line` by the `#add`
 * methods, and `#blocksOfLine` turns it into blocks. Headings and addresses are remembered on the
 * way, so the nodes must be read in their order, and each only once.
 */
class HtmlReader {
  readonly #links: HtmlLinks
  readonly #options: HtmlOptions
  /**
   * How many headings had an anchor so far, which gives repeated ones a number.
   */
  readonly #anchors = new Map<string, number>()
  /**
   * The addresses of links and pictures read so far. A `note-address` is only shown if its address
   * isn't among them.
   */
  readonly #addresses = new Set<string>()
  /**
   * Keeps the answers of `#hasBlocks`. `read` asks at every level, and without them deeply nested
   * elements would be searched again from each level.
   */
  readonly #withBlocks = new Map<HtmlElement, boolean>()

  constructor(links: HtmlLinks, options: HtmlOptions) {
    this.#links = links
    this.#options = options
  }

  get #itemKind(): BlockKind | undefined {
    return this.#options.bullets ? "bullet" : undefined
  }

  // Lines of text

  #hasBlocks(element: HtmlElement): boolean {
    // Undefined means that the element wasn't searched yet, while false is an answer.
    let has = this.#withBlocks.get(element)
    if (has === undefined) {
      has = element.children.some(
        child => isElement(child) && (isBlockElement(child.name) || this.#hasBlocks(child)),
      )
      this.#withBlocks.set(element, has)
    }
    return has
  }

  #addText(line: Line, text: string, marks: readonly InlineMark[]): void {
    // A line end and the blanks around it become one space, so "a  \n  b" is read as "a b". The
    // lookbehind lets a match begin only at the first blank of a run, so that a long run isn't
    // scanned again from each of its blanks.
    const plain = text.replace(/(?<![ \t])[ \t]*\n\s*/g, " ")
    for (const node of linkifyText(plain, marks)) line.content.push(node)
  }

  #addAll(line: Line, nodes: readonly HtmlNode[], marks: readonly InlineMark[]): void {
    for (const node of nodes) {
      if (isElement(node)) this.#addElement(line, node, marks)
      else this.#addText(line, textOf(node) ?? "", marks)
    }
  }

  #addElement(line: Line, element: HtmlElement, marks: readonly InlineMark[]): void {
    const { name, attribs, children } = element
    if (attribs.id) line.anchors.push(attribs.id)
    const mark = markOf(name)
    // A mark within the same mark, such as bold in bold, isn't added twice.
    const isMarked = marks.some(({ type }) => type === mark?.type)
    // Cases that return have dealt with the whole element. Those that break, and all other names,
    // go on to the children at the end.
    switch (name) {
      case "br":
        line.content.push({ type: "hardBreak" })
        return
      case "img":
        this.#addPicture(line, attribs, marks)
        return
      case "a":
        this.#addLink(line, element, marks)
        return
      case "sub":
      case "sup":
        keepShiftedDigits(element, name)
        break
      case "iframe":
      case "video":
      case "audio":
      case "embed":
        // The spaces keep the address apart from the words beside it, so that it can be found as a
        // link.
        if (attribs.src) this.#addText(line, ` ${attribs.src} `, marks)
        break
      case "note-formula":
        line.content.push(withMarks({ type: "text", text: attribs.tex! }, marks))
        return
      case "note-link":
      case "note-tag": {
        const { title = "", label, bare } = attribs
        const tag = bare === undefined ? "explicit" : "bare"
        const attrs =
          name === "note-tag" ? ({ title, tag } as const) : { title, ...(label && { label }) }
        line.content.push(withMarks({ type: "wikiLink", attrs: { id: "", ...attrs } }, marks))
        return
      }
      case "note-embed": {
        const shown = this.#links.embedded(attribs.title!, attribs.label)
        if (typeof shown === "string") this.#addText(line, shown, marks)
        else if (shown) this.#addBlock(line, shown)
        return
      }
    }
    this.#addAll(line, children, mark && !isMarked ? [...marks, mark] : marks)
  }

  /**
   * A picture can leave a text, a block or both. Within a link, its name stays as the text of the
   * link, and the block comes without a caption, which would repeat it. A badge becomes its name
   * with a link to the image. If there are no props for the address, the picture is written out as
   * Markdown.
   */
  #addPicture(
    line: Line,
    { src = "", alt = "", width = "" }: HtmlElement["attribs"],
    marks: readonly InlineMark[],
  ): void {
    this.#addresses.add(src)
    const isLinked = marks.some(({ type }) => type === "link")
    const isBadge = badge.test(src)
    // Badges are sorted out first, so `picture` is never called for them.
    const props = isBadge ? null : this.#links.picture(src)
    const name = alt || nameOfFile(src)
    // If the picture was a link, its text stays as one.
    if (isLinked) this.#addText(line, name, marks)
    else if (isBadge) this.#addText(line, name, [...marks, { type: "link", attrs: { href: src } }])
    else if (!props) this.#addText(line, `![${alt}](${src})`, marks)
    if (props) {
      // The width goes behind a bar, as in "Boat|300". Only bare digits count, so "50%" is left
      // out.
      const caption = /^\d+$/.test(width) ? `${alt}|${width}` : alt
      this.#addBlock(line, {
        kind: "image",
        content: textToContent(isLinked ? "" : caption),
        props,
      })
    }
  }

  #addBlock(line: Line, block: HtmlBlock): void {
    // The place is the number of nodes so far. The block must therefore be added before the nodes
    // that follow it in the line.
    line.pictures.push({ block, at: line.content.length })
  }

  #addLink(line: Line, { attribs, children }: HtmlElement, marks: readonly InlineMark[]): void {
    const { href, name } = attribs
    if (name) line.anchors.push(name)
    if (href === undefined) {
      this.#addAll(line, children, marks)
      return
    }
    this.#addresses.add(href)
    // The text of the link is gathered apart, as only its address decides whether it becomes a
    // link to a note, a usual link or plain text.
    const inner = emptyLine()
    const address = href.startsWith("#") ? href : (openableHref(href) ?? href)
    this.#addAll(inner, children, [...marks, { type: "link", attrs: { href: address } }])
    // Only `toNote` gets the tidied text. In the other cases the blanks at its ends stay, as they
    // can separate it from the words around it.
    const content = tidy(inner.content)
    line.anchors.push(...inner.anchors)
    const linked = this.#links.toNote(href, content)
    if (linked) line.content.push(withMarks(linked, [...marks, ...(linked.marks ?? [])]))
    else if (address.startsWith("#") || openableHref(href)) line.content.push(...inner.content)
    else {
      // The address of a missing file stays readable.
      this.#links.missing(href)
      const text = (written: string) => withMarks({ type: "text", text: written }, marks)
      // Takes off the link mark that was given to the text above, as its address can't be opened.
      // The other marks stay.
      const plain = inner.content.map(node =>
        withMarks(
          node,
          (node.marks ?? []).filter(({ type }) => type !== "link"),
        ),
      )
      line.content.push(text("["), ...plain, text(`](${href})`))
    }
    // The places of these pictures count the nodes of the inner line and mean nothing in the outer
    // one, so each is added anew, behind the link.
    for (const { block } of inner.pictures) this.#addBlock(line, block)
  }

  // Blocks

  /** The text and the pictures of a line, in their order. Pictures within a sentence stand below it. */
  #blocksOfLine({ content, pictures, anchors }: Line, isTextFirst: boolean): HtmlBlock[] {
    const blocks: HtmlBlock[] = []
    let start = 0
    let within: HtmlBlock[] = []
    // Ends the text before a place and puts the pictures that waited within it below. In "a <img>
    // b" the picture has words on both sides, so it waits until the line ends. In "a<br><img>b" it
    // follows a break, so "a" is ended first, then comes the picture, then "b".
    const endText = (end: number) => {
      const text = tidy(content.slice(start, end))
      if (text.length > 0) blocks.push({ content: text })
      blocks.push(...within)
      start = end
      within = []
    }
    let before: InlineNode | undefined
    let read = 0
    let next = 0
    for (const { block, at } of pictures) {
      // Pictures are in the order of their places, so both positions only move forward, and the
      // content is gone through once for all of them.
      for (; read < at; read++) if (!isBlank(content[read]!)) before = content[read]
      next = Math.max(next, at)
      while (next < content.length && isBlank(content[next]!)) next++
      if (isApart(before, content[next])) {
        endText(at)
        blocks.push(block)
      } else within.push(block)
    }
    endText(content.length)
    if (isTextFirst) {
      const at = blocks.findIndex(({ kind }) => kind === undefined)
      // Moves only the first text to the front. The others keep their places.
      if (at > 0) blocks.unshift(...blocks.splice(at, 1))
    }
    const [first, ...others] = blocks
    // The anchors go to the first block. If the line has none, they are lost here, and `read`
    // takes them from the line itself.
    return first && anchors.length > 0 ? [{ ...first, anchors }, ...others] : blocks
  }

  /** With `isTextFirst`, a text comes before the pictures of its line, as it is that of a heading or item. */
  read(nodes: readonly HtmlNode[], isTextFirst = false): HtmlBlock[] {
    const blocks: HtmlBlock[] = []
    let line = emptyLine()
    /** Anchors above a block, as in `<a name="x"></a>` before a heading. */
    let anchors: string[] = []
    const add = (added: readonly HtmlBlock[]) => {
      for (const [index, block] of added.entries()) {
        // Only the first of the added blocks gets the waiting anchors, and they come before its
        // own.
        const own =
          index === 0 && anchors.length > 0
            ? { anchors: [...anchors, ...(block.anchors ?? [])] }
            : {}
        blocks.push({ ...block, ...own })
      }
      if (added.length > 0) anchors = []
    }
    const endLine = () => {
      const added = this.#blocksOfLine(line, isTextFirst && blocks.length === 0)
      // A line with nothing but anchors passes them on to the next block.
      if (added.length === 0) anchors.push(...line.anchors)
      add(added)
      line = emptyLine()
    }
    for (const node of nodes) {
      // Blanks between two blocks are no line. Within a line they stay, as they separate words.
      if (line.content.length === 0 && textOf(node)?.trim() === "") continue
      if (isElement(node) && (isBlockElement(node.name) || this.#hasBlocks(node))) {
        // The line has to end before the anchor of the element is noted, or the anchor would go to
        // the text above it.
        endLine()
        if (node.attribs.id || (node.name === "a" && node.attribs.name)) {
          anchors.push(node.attribs.id ?? node.attribs.name!)
        }
        // A description goes below the block before it, usually its term. The term is put back
        // with it, so a second description finds the same one.
        if (node.name === "dd" && blocks.length > 0) {
          const term = blocks.pop()!
          blocks.push({
            ...term,
            children: [...(term.children ?? []), ...this.read(node.children)],
          })
        } else add(this.#readBlock(node, blocks, isTextFirst && blocks.length === 0))
      } else this.#addAll(line, [node], [])
    }
    // Anchors that still wait after this have no block to lead to, and fall away.
    endLine()
    return blocks
  }

  #readBlock(element: HtmlElement, above: readonly HtmlBlock[], isTextFirst: boolean): HtmlBlock[] {
    const { name, children, attribs } = element
    const heading = headingKinds[name]
    if (heading) return this.#readHeading(children, heading)
    switch (name) {
      case "ul":
      case "menu":
        return this.#readItems(element, this.#itemKind)
      case "ol":
        return this.#readNumbered(element, above)
      case "li":
        return [this.#readItem(element, this.#itemKind)]
      case "blockquote":
        return [this.#readQuote(children)]
      case "aside": {
        // Read like a quote, so that its first texts become one. If it has no text at the start,
        // the blocks in it stand without a callout around them.
        const { content, children: below = [] } = this.#readQuote(children)
        return content.length > 0 ? [{ kind: "callout", content, children: below }] : [...below]
      }
      case "pre":
      case "script":
      case "style":
        return [this.#readCode(element)]
      case "hr":
        return [{ kind: "divider", content: [] }]
      case "table":
        return this.#readTable(element)
      case "details": {
        // The first block keeps its kind and becomes the parent of all others.
        const [summary, ...others] = this.read(children)
        if (!summary) return []
        return [{ ...summary, children: [...(summary.children ?? []), ...others] }]
      }
      case "note-foot": {
        const [first = { content: [] }, ...others] = this.read(children)
        const mark: InlineNode = { type: "text", text: `${attribs.name} ` }
        return [{ ...first, content: [mark, ...first.content] }, ...others]
      }
      case "note-address": {
        const { href = "", title = "" } = attribs
        // Works only for links that were read before, so these elements must stand below the text
        // whose addresses they list.
        if (this.#addresses.has(href)) return []
        const text = [title, href === "#" ? "" : href].filter(Boolean).join(" ")
        return text ? [{ content: linkifyText(text) }] : []
      }
      default:
        return this.read(children, isTextFirst)
    }
  }

  #readHeading(nodes: readonly HtmlNode[], kind: BlockKind): HtmlBlock[] {
    const [first, ...others] = this.read(nodes, true)
    if (!first) return []
    // A heading without a text of its own, for example with only a picture, isn't made a heading.
    if (first.kind) return [first, ...others]
    const anchor = anchorOf(contentPlainText(first.content))
    const count = this.#anchors.get(anchor) ?? 0
    this.#anchors.set(anchor, count + 1)
    // The first heading with the anchor "a" keeps it, the second gets "a-1" and the third "a-2".
    const own = count === 0 ? anchor : `${anchor}-${count}`
    return [{ ...first, kind, anchors: [...(first.anchors ?? []), own] }, ...others]
  }

  #readItems({ children }: HtmlElement, kind: BlockKind | undefined): HtmlBlock[] {
    // Text that stands directly in the list is left out, and elements other than items are read as
    // usual blocks.
    return children
      .filter(isElement)
      .flatMap(child => (child.name === "li" ? [this.#readItem(child, kind)] : this.read([child])))
  }

  /** In Markdown, a list can have a one before each item, and is counted by the program that shows it. */
  #readNumbered({ children, attribs }: HtmlElement, above: readonly HtmlBlock[]): HtmlBlock[] {
    const items = children.filter(isElement)
    // True if each item is written with a one and a sign, like "1." or "1)". An item without a
    // written value makes it false, but is counted below anyway.
    const isUncounted = items.every(({ attribs: { value = "" } }) => /^1\D$/.test(value))
    // The count of numbered blocks directly above, so that a list can go on where the last one
    // ended. With a text and two numbered blocks above, this is 3 - 1 - 0 = 2, and the next number
    // should be 3.
    let before = above.length - 1 - above.findLastIndex(({ kind }) => kind !== "numbered")
    return items.map((child, index) => {
      const item = this.#readItem(child, "numbered")
      // A list that starts at 3 gives 3, 4 and so on to items without a written value.
      const counted = `${Number(attribs.start ?? 1) + index}`
      const { value: mark = counted } = child.attribs
      const number = isUncounted ? counted : mark
      // The item can also be a task or another block, such as code. It then gets no number in its
      // text, and the count begins anew.
      const isNumbered = item.kind === "numbered"
      // After "1." and "2.", a "4." doesn't fit the expected 3. It becomes a text that begins with
      // "4. ", and the count falls back to 0, so that the next item has to be a one again.
      const isListed = isNumbered && isListNumber(number, before + 1)
      before = isListed ? before + 1 : 0
      return isNumbered && !isListed ? withMark(item, mark) : item
    })
  }

  /**
   * The first paragraph of an item is its text, and all others are below it. In an outline they belong to
   * it. An item can also consist of another block, such as code.
   */
  #readItem({ children, attribs }: HtmlElement, kind: BlockKind | undefined): HtmlBlock {
    // The item is split at its first block that isn't a paragraph. What stands before it is the
    // text of the item, and the rest goes below.
    const at = children.findIndex(
      child => isElement(child) && child.name !== "p" && isBlockElement(child.name),
    )
    const end = at < 0 ? children.length : at
    const lines = this.read(children.slice(0, end), true)
    const below = this.read(children.slice(end))
    const next = children[end]
    if (lines.length === 0) {
      const list = next && isElement(next) && /^[uo]l$/.test(next.name) ? next.name : null
      // "- 12. May" and "- 1. Offer" are items that begin with a number, and no lists within an item.
      const isAlone = below[0]?.kind === "numbered" && below[1]?.kind !== "numbered"
      // A single numbered block turns into a text again, so that "- 1. Offer" is an item with the
      // text "1. Offer". If a second numbered one follows, it is a real list and stays below.
      if (list === "ol" && isAlone) below[0] = withMark(below[0]!, "1")
      const isText = list === "ol" && below[0]?.kind === undefined
      // An item without a text takes the first block below it as its own. A real list isn't taken,
      // so it stays below an empty text.
      if (!list || isText) lines.push(...below.splice(0, 1))
    }
    // In an outline, the paragraphs become one text with breaks. Otherwise only the first is the
    // text of the item, and the others become its children.
    const [first = { content: [] }, ...others] = this.#options.bullets ? lines : joinTexts(lines)
    const inner = [...(first.children ?? []), ...others, ...below]
    return {
      ...(attribs.id && { anchors: [attribs.id] }),
      ...(first.kind ? first : asItem(first, kind)),
      ...(inner.length > 0 && { children: inner }),
    }
  }

  #readQuote(nodes: readonly HtmlNode[]): HtmlBlock {
    // Headings in a quote become texts, so that they can be joined with the others and hold the
    // head of a callout. Other kinds stay.
    const inner = this.read(nodes, true).map(({ kind, ...block }) =>
      kind && !isHeading(kind) ? { ...block, kind } : block,
    )
    const [first, ...others] = joinTexts(inner)
    // If the quote begins with another block, such as a list, it has no text itself, and
    // everything in it goes below.
    if (!first || first.kind) return { kind: "quote", content: [], children: inner }
    const children = [...(first.children ?? []), ...others]
    return { ...asCallout(first), ...(children.length > 0 && { children }) }
  }

  #readCode({ name, children, attribs }: HtmlElement): HtmlBlock {
    // The element within counts only if it is the first one, as its class names the language.
    const code = children.find(isElement)?.name === "code" ? children.find(isElement) : undefined
    const written = /(?:^|\s)lang(?:uage)?-(\S+)/.exec(
      code?.attribs.class ?? attribs.class ?? "",
    )?.[1]
    const lang = name === "pre" ? resolveCodeLanguage(written) : name === "style" ? "css" : "html"
    // Only the last line end goes. Empty lines before it belong to the code.
    const text = textIn(children).replace(/\n$/, "")
    return { kind: "code", content: textToContent(text), props: { lang } }
  }

  #readTable(table: HtmlElement): HtmlBlock[] {
    const rows: HtmlElement[][] = []
    const captions: HtmlNode[] = []
    // Goes only into the parts of this table, so the rows of a table within a cell aren't mixed
    // with its own.
    const collect = ({ children }: HtmlElement): void => {
      for (const child of children.filter(isElement)) {
        if (child.name === "tr") rows.push(child.children.filter(isElement))
        else if (/^t(?:head|body|foot)$/.test(child.name)) collect(child)
        else if (child.name === "caption") captions.push(...child.children)
      }
    }
    collect(table)
    const caption = this.read(captions)
    const columns = Math.max(0, ...rows.map(row => row.length))
    // The number of cells that short rows lack. Rows with 3, 1 and 2 cells need 0 + 2 + 1 = 3.
    const padding = rows.reduce((sum, row) => sum + columns - row.length, 0)
    // One very long row among many short ones could make the table huge. Its cells are then read
    // as blocks one after the other, like those of a table without columns.
    if (columns === 0 || padding > mostPadding) return [...caption, ...this.read(rows.flat())]
    const pictures: HtmlBlock[] = []
    const cells = rows.map(row =>
      Array.from({ length: columns }, (_, column) => {
        const cell = row[column]
        if (!cell) return []
        const line = emptyLine()
        // A cell can only hold a line of content. Blocks in it are therefore laid flat, with
        // breaks between them, and only their content is kept.
        const blocks = this.#hasBlocks(cell) ? this.read(cell.children) : []
        if (blocks.length === 0) this.#addAll(line, cell.children, [])
        for (const [index, { kind, content }] of flat(blocks).entries()) {
          if (index > 0) line.content.push({ type: "hardBreak" })
          if (kind !== "image") line.content.push(...content)
        }
        // Pictures have no place in a cell and are put below the table, in the order of the cells.
        pictures.push(
          ...line.pictures.map(({ block }) => block),
          ...flat(blocks).filter(({ kind }) => kind === "image"),
        )
        // `finished` doesn't reach the props of a block, so the cells are finished here.
        return finishedText(tidy(line.content))
      }),
    )
    const align = Array.from({ length: columns }, (_, column) => {
      // The first row decides for the whole column. The attribute `align` goes before the style,
      // and other values than the three sides count as none.
      const { style = "", align: own } = rows[0]![column]?.attribs ?? {}
      const side = own ?? /text-align:\s*(\w+)/.exec(style)?.[1]
      return side === "left" || side === "center" || side === "right" ? side : null
    })
    // One header cell in the first row is enough to make it the header.
    const isHeaded = rows[0]!.some(({ name }) => name === "th")
    const props = { cells, align, ...(!isHeaded && { headerRow: false }) }
    return [...caption, { kind: "table", content: tableText(cells), props }, ...pictures]
  }
}

/** No text is nested so deeply, but thousands of tags can lack their end. */
const deepestElement = 5000

class ElementHandler extends DomHandler {
  override onopentag(name: string, attribs: HtmlElement["attribs"]): void {
    // The reader calls itself for each level of elements, so the depth is limited while the tree
    // is built. The error ends the parsing and goes through to the caller.
    if (this.tagStack.length > deepestElement)
      throw new RangeError("The elements are nested too deep")
    super.onopentag(name, attribs)
  }
}

const parseHtml = (html: string): readonly HtmlNode[] => {
  const handler = new ElementHandler()
  // `end` also closes the elements that are still open, so the tree is complete when it is
  // returned.
  new Parser(handler).end(html)
  return handler.dom
}

/**
 * Runs over the whole tree at the end, when no method has to trim or compare the texts any more.
 */
const finished = (block: HtmlBlock): HtmlBlock => {
  const { children } = block
  return {
    ...block,
    content: finishedText(block.content),
    ...(children && { children: children.map(finished) }),
  }
}

/**
 * Each call has a reader of its own, so the numbers of repeated headings and the known addresses
 * never pass from one note to another.
 */
export const htmlToBlocks = (html: string, links: HtmlLinks, options: HtmlOptions): HtmlBlock[] =>
  new HtmlReader(links, options).read(parseHtml(html)).map(finished)
