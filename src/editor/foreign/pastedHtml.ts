/** Reads blocks from HTML that other applications or this one have put on the clipboard. */

import type { Schema } from "prosemirror-model"
import { normalizeLineEnds } from "#exchange/markdown/textScanners.ts"
import type { BlockSpec } from "#model/blocks/block.ts"
import { type BlockKind, headingKinds, kindHolds } from "#model/blocks/blockKinds.ts"
import { demoteHeadings } from "#model/blocks/blockSpecs.ts"
import { resolveCodeLanguage } from "#model/blocks/codeLanguages.ts"
import { beforeText, type MarkedSpec, withListNumbers } from "#model/blocks/listNumbers.ts"
import { contentPlainText, textToContent } from "#model/content/contentText.ts"
import type { InlineNode } from "#model/content/inlineContent.ts"
import { tableText } from "#model/kinds/table.ts"
import { clamp } from "#shared/lib/clamp.ts"
import { attributeSelector, domAttributes } from "#shared/lib/domAttributes.ts"
import { objectTitleOrMissing } from "../content/linkLooks.ts"
import {
  htmlFragmentToContent,
  htmlTableToCells,
  rowCells,
  showTablePasteCut,
  tableRows,
  withoutListMarks,
} from "./foreignTables.ts"
import { isBlank, isText, readLooks } from "./pageLooks.ts"
import { restoreFormulas } from "./webFormulas.ts"
import { pictureTag, placePictures, restoreEmoji } from "./webPictures.ts"

/** The attribute for the number that a page shows before an item of a list. */
const markAttribute = "data-list-mark"

/** The space between the mark and the text of an item, by which Word's lists are known everywhere. */
const markSpace = ["7pt", "7.0pt"]
  .map(size => `span[style*='Times New Roman'][style*='${size}']`)
  .join(", ")

/**
 * The marks of the lists of Word and Outlook, which are paragraphs. Mail programs in the browser drop the styles
 * that name the marks.
 */
const wordMarks = (root: Element): Element[] => {
  const named = [...root.querySelectorAll("[style*='mso-list:Ignore']")]
  if (named.length) return named
  return [...root.querySelectorAll("p")].flatMap(item => {
    const space = item.querySelector(markSpace)
    if (!space || !isBlank(space)) return []
    const isMark = ({ localName, textContent }: Element) =>
      localName === "span" && /^\S{1,9}$/.test(textContent!.trim())
    let mark = space
    while (isMark(mark.parentElement!)) mark = mark.parentElement!
    return mark === space || mark.previousSibling?.textContent?.trim() ? [] : mark
  })
}

/** In points, which each level of a list in Word is further to the right. */
const levelWidth = 36
const pointsIn: Readonly<Record<string, number>> = { pt: 1, in: 72, cm: 28.35, mm: 2.835, px: 0.75 }

const wordLevel = (item: HTMLElement): number => {
  const named = /mso-list:[^;]*level([1-9])/.exec(item.getAttribute("style") ?? "")?.[1]
  if (named) return Number(named)
  const [, width = "", unit = ""] = /^([\d.]+)([a-z]+)$/.exec(item.style.marginLeft) ?? []
  const level = Math.round((Number(width) * (pointsIn[unit] ?? 0)) / levelWidth)
  return clamp(level, 1, 9)
}

/** Turns the lists of Word, which are paragraphs that begin with a mark, into list elements. */
const restoreWordLists = (root: Element): void => {
  for (const mark of wordMarks(root)) {
    const item = mark.closest("p")
    if (!item) continue
    const sign = mark.textContent!.trim()
    const tag = /^\D?$/.test(sign) ? "ul" : "ol"
    const level = wordLevel(item)
    mark.remove()
    let list: Element | null = null
    for (let depth = 1; depth <= level; depth++) {
      const last: Element | null = list ? list.lastElementChild : item.previousElementSibling
      const goesOn =
        last && (depth < level ? /^[uo]l$/.test(last.localName) : last.localName === tag)
      const next: Element = goesOn ? last : item.ownerDocument.createElement(tag)
      if (!goesOn && list) list.append(next)
      else if (!goesOn) item.before(next)
      list = next
    }
    const entry = item.ownerDocument.createElement("li")
    // Inner lists usually have letters, which nobody chose.
    const isUsual = level > 1 && /^[a-z]+[.)]$/i.test(sign)
    if (tag === "ol" && !isUsual) entry.setAttribute(markAttribute, sign)
    list!.append(entry)
    entry.append(item)
  }
}

/** Writes down the numbers of lists. Letters are left out: nobody means a date by them. */
const markItems = (root: Element): void => {
  for (const list of root.querySelectorAll<HTMLOListElement>("ol")) {
    let number = Number.parseInt(list.getAttribute("start") ?? "", 10) || 1
    for (const item of list.querySelectorAll<HTMLLIElement>(":scope > li")) {
      number = Number.parseInt(item.getAttribute("value") ?? "", 10) || number
      const looks = [list.style.listStyleType, item.style.listStyleType].join(" ")
      const hasLetter = /^[ai]$/i.test(list.getAttribute("type") ?? "") || /alpha|roman/.test(looks)
      if (!hasLetter && !item.hasAttribute(markAttribute)) {
        item.setAttribute(markAttribute, `${number}.`)
      }
      number++
    }
  }
}

/** Puts the numbers of lists that don't begin with one into the texts, for a place that has no lists. */
export const writeMarks = (root: Element): void => {
  for (const list of root.querySelectorAll("ol")) {
    for (const [index, item] of [...list.children].entries()) {
      const mark = item.getAttribute(markAttribute)
      const texts = item.ownerDocument.createTreeWalker(item, NodeFilter.SHOW_TEXT)
      while (texts.nextNode() && isBlank(texts.currentNode));
      if (!mark || Number.parseInt(mark, 10) === index + 1 || texts.currentNode === item) continue
      const text = texts.currentNode.textContent!.trimStart()
      texts.currentNode.textContent = `${beforeText(mark)}${text}`
    }
  }
}

// Parsing

/** The characters that tell texts apart. List marks are left out, since only the plain text has them. */
const foreignCharacters = (text: string): Set<string> => new Set(text.replace(/[\s -~•▪]+/g, ""))

/** Whether the HTML belongs to the plain text. Some applications leave that of an earlier copy. */
const htmlMatchesText = (element: Element, text: string): boolean => {
  const wanted = foreignCharacters(withoutListMarks(text))
  if (!wanted.size) return true
  // The plain text has the titles of linked notes, even if the links show another text.
  const titles = [...element.querySelectorAll(attributeSelector("wikiLink"))].map(link =>
    objectTitleOrMissing(link.getAttribute(domAttributes.wikiLink)!),
  )
  // Browsers add the descriptions of pictures to the plain text.
  const pictures = [...element.querySelectorAll("img")].map(({ alt }) => alt)
  const present = foreignCharacters([element.textContent, ...titles, ...pictures].join(""))
  const found = [...wanted].filter(character => present.has(character))
  return found.length >= wanted.size * 0.8
}

/**
 * Parses the HTML in a document of its own, in which nothing runs or loads. Null if it doesn't belong to
 * the text. Browsers limit the nesting, so the readers can be recursive.
 */
export const parseClipboardHtml = (html: string, text: string): Element | null => {
  if (!html) return null
  const { body } = new DOMParser().parseFromString(html, "text/html")
  for (const end of body.querySelectorAll("br.Apple-interchange-newline")) end.remove()
  if (!htmlMatchesText(body, text)) return null
  restoreFormulas(body)
  restoreEmoji(body)
  readLooks(body)
  restoreWordLists(body)
  markItems(body)
  return body
}

// Blocks

const blockTags = new Set(
  `p div section article ul ol li h1 h2 h3 h4 h5 h6 blockquote pre table hr ${pictureTag}`.split(
    " ",
  ),
)
const skippedTags = new Set("script style meta title link head".split(" "))
const groupTags = new Set("div section article li p".split(" "))
/** Elements with a meaning for the text inside, even if that has several paragraphs. */
const textTags = new Set("a strong em i u s del strike mark code".split(" "))

const kindByTag: Readonly<Record<string, BlockKind>> = {
  ...headingKinds,
  blockquote: "quote",
}

const nameOf = (node: Node): string => node.nodeName.toLowerCase()

const isList = (node: Node | undefined): boolean =>
  node !== undefined && /^[uo]l$/i.test(node.nodeName)

/** All elements that contain an element of the selector. */
const elementsAround = (root: Element, selector: string): Set<Element> => {
  const around = new Set<Element>()
  for (const element of root.querySelectorAll(selector)) {
    let outer = element.parentElement
    for (; outer && !around.has(outer); outer = outer.parentElement) around.add(outer)
  }
  return around
}

/** The inner list of an item that has nothing else. */
const onlyList = (item: Node): Node | undefined => {
  const nodes = [...item.childNodes].filter(node => node.nodeType === 1 || isText(node))
  return nodes.length === 1 && isList(nodes[0]) ? nodes[0] : undefined
}

/** The kind of an item with a checkbox, as web pages and Google Docs write them. */
const kindByBox = (item: Node): BlockKind | undefined => {
  if (item.nodeType !== 1) return undefined
  const element = item as Element
  const box = element.matches("[role=checkbox]")
    ? element
    : element.querySelector("input[type=checkbox]")
  // The box can belong to an item of an inner list.
  if (box?.closest("li") !== element) return undefined
  const isDone = box.hasAttribute("checked") || box.getAttribute("aria-checked") === "true"
  return isDone ? "done" : "todo"
}

interface DraftItem extends MarkedSpec {
  readonly children: MarkedSpec[]
}

class HtmlBlockReader {
  readonly #schema: Schema
  readonly #bullets: boolean
  readonly #aroundTables: Set<Element>
  readonly #aroundBlocks: Set<Element>

  constructor(root: Element, schema: Schema, bullets: boolean) {
    this.#schema = schema
    this.#bullets = bullets
    this.#aroundTables = elementsAround(root, "table")
    this.#aroundBlocks = elementsAround(root, [...blockTags].join(", "))
  }

  /** Reads neighbouring nodes. Texts and inline elements in a row become one paragraph. */
  readNodes(nodes: readonly Node[]): MarkedSpec[] {
    const specs: MarkedSpec[] = []
    let line: Node[] = []
    const endLine = (): void => {
      const [first] = line
      if (!first) return
      const paragraph = first.ownerDocument!.createElement("div")
      // The paragraph stays in its place, since an element around it can say how to read its blanks.
      first.parentNode!.insertBefore(paragraph, first)
      for (const node of line) paragraph.appendChild(node)
      for (const spec of this.#readLines(paragraph)) specs.push(spec)
      line = []
    }
    for (const node of nodes) {
      const element = node.nodeType === 1 ? (node as Element) : null
      if (element && skippedTags.has(nameOf(element))) continue
      const isBlock = element && blockTags.has(nameOf(element))
      if (!element || (!isBlock && !this.#isWrapper(element))) {
        line.push(node)
        continue
      }
      endLine()
      const inside = isBlock ? this.#readBlock(element) : this.readNodes([...element.childNodes])
      for (const spec of inside) specs.push(spec)
    }
    endLine()
    return specs
  }

  #paragraph(element: Element, kind: BlockKind): MarkedSpec {
    return { content: htmlFragmentToContent(element, this.#schema), kind }
  }

  /** Each line that the page shows becomes a line, as those of a plain text do. */
  #readLines(element: Element): MarkedSpec[] {
    const lines: InlineNode[][] = [[]]
    for (const node of htmlFragmentToContent(element, this.#schema)) {
      if (node.type === "hardBreak") lines.push([])
      else lines.at(-1)!.push(node)
    }
    return lines.filter(line => contentPlainText(line).trim()).map(content => ({ content }))
  }

  /** Whether an inline element stands around whole paragraphs, as some applications write it. */
  #isWrapper(element: Element): boolean {
    if (this.#aroundTables.has(element)) return true
    const isBold = nameOf(element) === "b" && (element as HTMLElement).style.fontWeight !== "normal"
    return this.#aroundBlocks.has(element) && !textTags.has(nameOf(element)) && !isBold
  }

  #readBlock(element: Element): MarkedSpec[] {
    const tag = nameOf(element)
    if (isList(element)) return this.#readList(element)
    if (tag === "table") return this.#readTable(element)
    if (tag === "hr") return [{ content: [], kind: "divider" }]
    if (tag === "pre") return [readCode(element)]
    if (tag === pictureTag) {
      return [{ ...this.#paragraph(element, "image"), props: { src: element.getAttribute("src") } }]
    }
    const isGroup = groupTags.has(tag) && this.#aroundBlocks.has(element)
    if (isGroup || this.#aroundTables.has(element)) return this.readNodes([...element.childNodes])
    const kind = kindByTag[tag]
    if (!kind) return this.#readLines(element)
    return isBlank(element) ? [] : [this.#paragraph(element, kind)]
  }

  #readTable(table: Element): MarkedSpec[] {
    const caption = this.readNodes([...(table.querySelector(":scope > caption")?.childNodes ?? [])])
    const rows = tableRows(table)
    const [cell, ...others] = rows[0] ? rowCells(rows[0]) : []
    if (cell && rows.length === 1 && !others.length) {
      return [...caption, ...this.readNodes([...cell.childNodes])]
    }
    const read = htmlTableToCells(table, this.#schema)
    if (!read) return caption
    const { cells, cut } = read
    if (cut) showTablePasteCut(cells.length)
    return [...caption, { kind: "table", content: tableText(cells), props: { cells } }]
  }

  #readList(list: Element): MarkedSpec[] {
    const items: DraftItem[] = []
    for (const node of [...list.childNodes]) {
      const isItem = node.nodeType === 1 ? !skippedTags.has(nameOf(node)) : isText(node)
      if (!isItem) continue
      // Text from the middle of an inner list is copied with empty items around it.
      const child = (!items.length && onlyList(node)) || node
      if (!isList(child)) items.push(this.#readItem(child, nameOf(list) === "ol"))
      else {
        // Word processors put an inner list behind its item and not into it.
        const last = items.at(-1)
        for (const item of this.#readList(child as Element)) {
          if (last) last.children.push(item)
          else items.push({ ...item, children: [...(item.children ?? [])] })
        }
      }
    }
    return items.map(({ children, ...item }) => (children.length ? { ...item, children } : item))
  }

  #readItem(item: Node, isNumbered: boolean): DraftItem {
    const nodes = nameOf(item) === "li" ? [...item.childNodes] : [item]
    const specs = this.readNodes(nodes)
    // An item can consist of an inner list alone.
    const hasText = !isList(nodes.find(node => node.nodeType === 1 || !isBlank(node)))
    const { children = [], ...first } = (hasText && specs.shift()) || { content: [] }
    const ownKind = first.kind ?? (this.#bullets ? "bullet" : undefined)
    // Code, tables, pictures and dividers stay what they are in a numbered list.
    const isListed = isNumbered && kindHolds(first.kind, "text")
    const mark = isListed && item.nodeType === 1 && (item as Element).getAttribute(markAttribute)
    const boxKind = first.kind ? undefined : kindByBox(item)
    const kind = boxKind ?? (isListed ? (mark ? first.kind : "numbered") : ownKind)
    return {
      ...first,
      ...(mark && { mark }),
      ...(kind && { kind }),
      children: [...children, ...specs],
    }
  }
}

const readCode = (pre: Element): BlockSpec => {
  const [first, ...others] = pre.querySelectorAll("code")
  // A `code` element beside others can be all of the code, with a button or line numbers around it.
  // Several are its lines. Amid text, one is only a name.
  const isWhole = first && !others.length && ![...pre.childNodes].some(isText)
  const code = isWhole ? first : pre
  for (const lineEnd of code.querySelectorAll("br")) lineEnd.replaceWith("\n")
  // Lines that are elements have no line ends.
  for (const line of [...code.querySelectorAll("div, li, p, tr")].reverse()) {
    if (line.nextSibling?.nodeType === 1 && !line.textContent?.endsWith("\n")) line.append("\n")
  }
  const language = /(?:^|\s)language-(\S+)/.exec((first ?? pre).getAttribute("class") ?? "")?.[1]
  return {
    kind: "code",
    // Pages often end code with a line end that doesn't show.
    content: textToContent(normalizeLineEnds(code.textContent ?? "").replace(/\n$/, "")),
    ...(language && { props: { lang: resolveCodeLanguage(language) } }),
  }
}

interface HtmlReadOptions {
  readonly bullets?: boolean
  /** See `withListNumbers`. */
  readonly firstNumber?: number | null | undefined
}

/** Letters and whole files can be preformatted, too. Only what a page marks as code is code. */
const isPlainText = (root: Element): boolean => {
  const pre = root.querySelector("pre")
  const isAll = pre?.textContent.trim() === root.textContent.trim()
  return isAll && !root.querySelector("code")
}

/** The blocks of a page, with the lines and the formatting that they have there. Null if it has none. */
export const pastedHtmlToBlocks = (
  html: string,
  text: string,
  schema: Schema,
  { bullets = false, firstNumber }: HtmlReadOptions = {},
): readonly BlockSpec[] | null => {
  const root = parseClipboardHtml(html, text)
  if (!root || isPlainText(root)) return null
  placePictures(root)
  const reader = new HtmlBlockReader(root, schema, bullets)
  const specs = withListNumbers(reader.readNodes([...root.childNodes]), firstNumber)
  return specs.length ? demoteHeadings(specs) : null
}
