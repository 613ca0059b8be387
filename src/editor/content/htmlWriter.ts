/** Writes blocks as HTML for other applications. */

import { type MarkdownOptions, plainMarkdown } from "#exchange/markdown/markdownInlineWriter.ts"
import { splitEmphasisWhitespace } from "#exchange/markdown/markRuns.ts"
import {
  isStandaloneTable,
  specCells,
  textProp,
  writePieces,
} from "#exchange/markdown/specParts.ts"
import type { BlockSpec } from "#model/blocks/block.ts"
import { kindCaps, knownKind } from "#model/blocks/blockKinds.ts"
import { contentDisplayText, contentPlainText, linkLabel } from "#model/content/contentText.ts"
import type { InlineContent, InlineMark, InlineNode } from "#model/content/inlineContent.ts"
import { translate } from "#model/i18n/translate.ts"
import { tableHeaders } from "#model/kinds/table.ts"
import { isOpenableHref } from "#model/links/fileLinks.ts"
import { domAttributes } from "#shared/lib/domAttributes.ts"
import { escapeHtml } from "#shared/lib/escapeHtml.ts"
import { isTextColor, textColorHex } from "./colors.ts"
import { blockRefAddress, blockRefText } from "./linkLooks.ts"

const markElements = {
  bold: "strong",
  italic: "em",
  code: "code",
  strike: "s",
  underline: "u",
  highlight: "mark",
} as const

/**
 * Wraps the HTML made so far, so the first mark of a node ends up innermost: bold, then italic,
 * gives strong inside em.
 */
const wrapMark = (html: string, mark: InlineMark): string => {
  // textToHtml has already written the colour as a span inside the other elements.
  if (mark.type === "textColor") return html
  if (mark.type === "link") {
    const href: unknown = mark.attrs?.href
    // An address that can't be opened leaves the text without a link.
    return isOpenableHref(href) ? `<a href="${escapeHtml(href)}">${html}</a>` : html
  }
  const element = markElements[mark.type]
  // A mark without an element here leaves the text as it is.
  return element ? `<${element}>${html}</${element}>` : html
}

/**
 * The id and the label are kept in attributes, apart from the visible text. That text is the label
 * if there is one and otherwise the title, with "#" in front for tags.
 */
const wikiLinkToHtml = (
  { attrs }: Extract<InlineNode, { type: "wikiLink" }>,
  { objectTitle, isTag }: MarkdownOptions,
): string => {
  const label = linkLabel(attrs)
  const labelAttribute = label ? ` ${domAttributes.wikiLabel}="${escapeHtml(label)}"` : ""
  // A link without an id has no object to ask, so the title it carries is used.
  const title = attrs.id ? objectTitle(attrs.id) : (attrs.title ?? "")
  const text = `${attrs.id && isTag?.(attrs.id) ? "#" : ""}${label ?? title}`
  const id = `${domAttributes.wikiLink}="${escapeHtml(attrs.id)}"`
  return `<span ${id}${labelAttribute}>${escapeHtml(text)}</span>`
}

const textToHtml = (core: string, marks: readonly InlineMark[]): string => {
  // Escaping comes before any markup is added, as the tags would be escaped too otherwise.
  const html = escapeHtml(core)
  const mark = marks.find(({ type }) => type === "textColor")
  const color = mark?.type === "textColor" ? mark.attrs?.color : null
  // Code keeps no colour. The check also guarantees that the colour is a key of textColorHex, so
  // it can go into the attributes unescaped.
  if (!isTextColor(color) || marks.some(({ type }) => type === "code")) return html
  return `<span style="color:${textColorHex[color]}" data-text-color="${color}">${html}</span>`
}

const nodeToHtml = (node: InlineNode, options: MarkdownOptions): string => {
  if (node.type === "hardBreak") return "<br>"
  if (node.type === "blockRef") {
    const { id } = node.attrs
    const address = blockRefAddress(id)
    // A reference without an address is written in the same form as in Markdown, such as
    // "((far))".
    if (!address) return escapeHtml(`((${id}))`)
    return `<a ${domAttributes.blockRef}="${escapeHtml(id)}" href="${escapeHtml(address)}">${escapeHtml(blockRefText(id))}</a>`
  }
  // Separates the whitespace at both ends, so that it lands outside the mark elements. Lead and
  // trail are written unescaped and must therefore hold nothing but whitespace.
  const trimmed = splitEmphasisWhitespace(node)
  if ("plain" in trimmed) return escapeHtml(trimmed.plain)
  const { marks = [] } = node
  const core =
    node.type === "wikiLink" ? wikiLinkToHtml(node, options) : textToHtml(trimmed.core, marks)
  // Runs through the marks in their stored order, each one around the result of the one before.
  return trimmed.lead + marks.reduce(wrapMark, core) + trimmed.trail
}

export const inlineToHtml = (
  content: InlineContent,
  options: MarkdownOptions = plainMarkdown,
): string => content.map(node => nodeToHtml(node, options)).join("")

// Blocks

const cellStyle = "border:1px solid #d4d4d8;padding:5px 8px;vertical-align:top"

/**
 * The colours come from untyped props, so each level is checked. A missing row, a missing column,
 * null or an empty string adds no background.
 */
const cellColor = (colors: unknown, row: number, column: number): string => {
  const rowColors = Array.isArray(colors) ? colors[row] : null
  const color = Array.isArray(rowColors) ? rowColors[column] : null
  return typeof color === "string" && color ? `;background:${color}` : ""
}

const tableToHtml = (spec: BlockSpec, options: MarkdownOptions): string => {
  const headers = tableHeaders(spec.props)
  const rows = specCells(spec).map((cells, row) => {
    const html = cells.map((cell, column) => {
      // The cell in the top left corner is a header if either option is on.
      const isHeader = (headers.row && row === 0) || (headers.column && column === 0)
      const tag = isHeader ? "th" : "td"
      // The styles are inline, since the receiving program gets no stylesheet. The stored colour
      // can be any string here, so the whole style is escaped.
      const style = escapeHtml(cellStyle + cellColor(spec.props?.cellColors, row, column))
      return `<${tag} style="${style}">${inlineToHtml(cell, options)}</${tag}>`
    })
    return `<tr>${html.join("")}</tr>`
  })
  return `<table style="border-collapse:collapse">${rows.join("")}</table>`
}

const anchor = (href: string, text: string): string =>
  `<a href="${escapeHtml(href)}">${escapeHtml(text)}</a>`

const linkBlockToHtml = (spec: BlockSpec, caption: string): string => {
  const src = textProp(spec, "src")
  // Empty strings fall through: first the caption, then the title, then the address. A webembed
  // skips its title.
  const text = caption || (spec.kind === "webembed" ? "" : textProp(spec, "title")) || src
  return isOpenableHref(src) ? anchor(src, text) : escapeHtml(text)
}

/** In a mail, uploaded pictures can't be loaded. Their caption is written instead. */
const imageToHtml = (spec: BlockSpec, caption: string, options: MarkdownOptions): string => {
  const assetId = textProp(spec, "assetId")
  const { imageData = id => `assets/${id}` } = options
  // An uploaded picture wins over an address. By default the asset "x" becomes "assets/x", and an
  // option that returns an empty string leads to the caption.
  const src = assetId ? imageData(assetId) : textProp(spec, "src")
  return src
    ? `<img src="${escapeHtml(src)}" alt="${escapeHtml(caption)}">`
    : escapeHtml(caption || translate("mediaBlock.image"))
}

/**
 * Writes one block without its children or the list item around it. The number matters only for
 * numbered blocks. The switch has no default, so under strict checks a kind without a case is a
 * type error.
 */
const bodyToHtml = (spec: BlockSpec, number: number, options: MarkdownOptions): string => {
  const text = inlineToHtml(spec.content, options)
  // The content without marks, for places such as an alt text that can't hold elements.
  const caption = contentDisplayText(spec.content, options.objectTitle)
  const kind = knownKind(spec.kind)
  switch (kind) {
    case "table":
      return tableToHtml(spec, options)
    case "code":
      return `<pre><code>${escapeHtml(contentPlainText(spec.content))}</code></pre>`
    case "divider":
      return "<hr>"
    case "image":
      return imageToHtml(spec, caption, options)
    case "file":
    case "audio":
      return anchor(`assets/${textProp(spec, "assetId")}`, textProp(spec, "name"))
    case "video":
    case "bookmark":
    case "tweet":
    case "webembed":
      return linkBlockToHtml(spec, caption)
    case "h1":
    case "h2":
    case "h3":
    case "h4":
      return `<${kind}>${text}</${kind}>`
    case "numbered":
      return `${number}. ${text}`
    case "quote":
    case "callout":
      return `<blockquote>${text}</blockquote>`
    case "todo":
    case "guideStep":
      return `☐ ${text}`
    case "done":
      return `☑ <s>${text}</s>`
    // These kinds return their bare inline HTML. The caller puts the list item or paragraph around
    // it, and of a diagram only the content is written.
    case undefined:
    case "bullet":
    case "task":
    case "embed":
    case "query":
    case "tabs":
    case "tab":
    case "diagram":
      return text
  }
}

/** Their texts begin with a number or a box, which stands in the place of the list's dot. */
const ownSigns: ReadonlySet<string | undefined> = new Set(["numbered", "todo", "done", "guideStep"])

const listToHtml = (specs: readonly BlockSpec[], options: MarkdownOptions): string => {
  let number = 0
  const items = specs.map(spec => {
    // Counts a run of numbered neighbours and starts again after any other kind: numbered,
    // numbered, bullet, numbered gives 1, 2, none, 1. This relies on map going through the blocks
    // in order.
    number = spec.kind === "numbered" ? number + 1 : 0
    // The nested list goes inside its parent's item and has its own count. Without children no
    // empty list is written.
    const children = spec.children?.length ? listToHtml(spec.children, options) : ""
    const start = ownSigns.has(spec.kind) ? '<li style="list-style-type:none">' : "<li>"
    return `${start}${bodyToHtml(spec, number, options)}${children}</li>`
  })
  return `<ul>${items.join("")}</ul>`
}

/**
 * Neighbouring blocks share one list, and a standalone table interrupts it. Tables that aren't
 * standalone stay inside their list item.
 */
export const blocksToHtml = (
  specs: readonly BlockSpec[],
  options: MarkdownOptions = plainMarkdown,
): string =>
  [
    ...writePieces(
      specs,
      spec => !isStandaloneTable(spec),
      list => listToHtml(list, options),
      spec => [tableToHtml(spec, options)],
    ),
  ].join("")

/**
 * These elements can't stand inside a paragraph: an HTML parser would end the paragraph before
 * them. Text can't imitate such a start, because its "<" is escaped.
 */
const standsAlone = /^<(?:h\d|blockquote|pre|hr|table)\b/

/** Writes a document: headings and paragraphs, with lists only for list items. */
export const blocksToHtmlDocument = (
  specs: readonly BlockSpec[],
  options: MarkdownOptions = plainMarkdown,
): string =>
  [
    ...writePieces(
      specs,
      spec => kindCaps(spec.kind).documentList,
      list => blocksToHtml(list, options),
      spec => {
        const { children = [] } = spec
        // The number 0 is a filler, as numbered blocks are written by the list branch above.
        const body = bodyToHtml(spec, 0, options)
        // Below a heading the document goes on with paragraphs, and below other blocks the
        // children form a list. Either way they follow the parent's element instead of going
        // inside it.
        const writeBelow = kindCaps(spec.kind).sectionHeading ? blocksToHtmlDocument : blocksToHtml
        return [standsAlone.test(body) ? body : `<p>${body}</p>`, writeBelow(children, options)]
      },
    ),
  ].join("")
