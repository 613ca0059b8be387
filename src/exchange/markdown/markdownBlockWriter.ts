/** Writes block specs as Markdown: as an outline, as a document, or as outlines under headings. */

import type { BlockSpec } from "#model/blocks/block.ts"
import { kindCaps, kindHolds, knownKind } from "#model/blocks/blockKinds.ts"
import { contentDisplayText, contentPlainText } from "#model/content/contentText.ts"
import type { InlineContent } from "#model/content/inlineContent.ts"
import { calloutOf } from "#model/kinds/calloutsAndTabs.ts"
import { escapeMarkdownHref } from "#model/links/fileLinks.ts"
import {
  codeFence,
  escapeBrackets,
  escapeMarkdown,
  inlineToMarkdown,
  type MarkdownOptions,
  plainMarkdown,
} from "./markdownInlineWriter.ts"
import { isStandaloneTable, specCells, textProp, writePieces } from "./specParts.ts"

type Specs = readonly BlockSpec[]

const assetPath = (id: string, { fileName, assetFolder = "assets" }: MarkdownOptions): string =>
  `${assetFolder}/${fileName?.(id) ?? id}`

// Tables

const cellToMarkdown = (cell: InlineContent, options: MarkdownOptions): string =>
  inlineToMarkdown(cell, "", options)
    .replace(/(?<!\\)(\\*)\|/g, "$1$1\\|")
    .replace(/ *\n/g, "<br>")

const columnRules: Readonly<Record<string, string>> = { center: ":---:", right: "---:" }

const tableToMarkdown = (spec: BlockSpec, options = plainMarkdown): string[] => {
  const align = Array.isArray(spec.props?.align) ? spec.props.align : []
  const toLine = (cells: readonly string[]) => `| ${cells.join(" | ")} |`
  const [header, ...rows] = specCells(spec).map(row =>
    toLine(row.map(cell => cellToMarkdown(cell, options))),
  )
  if (header === undefined) return []
  const rule = specCells(spec)[0]!.map((_, column) => columnRules[String(align[column])] ?? "---")
  return [header, toLine(rule), ...rows]
}

// Blocks

const codeBlockToMarkdown = (spec: BlockSpec, indent = ""): string[] => {
  const code = contentPlainText(spec.content)
  const fence = codeFence(code, 3)
  const lang = textProp(spec, "lang")
  return [
    `${indent}- ${fence}${lang === "text" ? "" : lang}`,
    ...code.split("\n").map(line => line && `${indent}  ${line}`),
    `${indent}  ${fence}`,
  ]
}

const displayText = (spec: BlockSpec, options: MarkdownOptions): string =>
  contentDisplayText(spec.content, options.objectTitle)

const imageCaption = (spec: BlockSpec, options: MarkdownOptions): string =>
  displayText(spec, options).replace(/[[\]\n]/g, " ")

const linkMarkup = (text: string, href: string): string =>
  `[${escapeBrackets(text).replace(/\n/g, " ")}](${escapeMarkdownHref(href)})`

const diagramToMarkdown = (spec: BlockSpec, options: MarkdownOptions): string => {
  const preview = textProp(spec, "previewId")
  if (!options.diagram && !preview) {
    // An imported drawing has no preview until somebody opens it. Its own file is linked instead.
    const name = escapeMarkdown(displayText(spec, options), options) || "Drawing"
    return linkMarkup(name, assetPath(textProp(spec, "assetId"), options))
  }
  if (!options.diagram) return `![${imageCaption(spec, options)}](${assetPath(preview, options)})`
  const source = textProp(spec, "text")
    .split("\n")
    .map(line => line.trim())
    .filter(Boolean)
    .join(" / ")
  const caption = escapeMarkdown(displayText(spec, options), options)
  return `${caption}（${options.diagram}：${escapeMarkdown(source, options)}）`
}

/**
 * Writes a block that shows a thing, such as a file or a video, as one line. Null for all other blocks.
 */
const figureToMarkdown = (spec: BlockSpec, options: MarkdownOptions): string | null => {
  const assetId = textProp(spec, "assetId")
  const caption = escapeMarkdown(displayText(spec, options), options)
  const kind = knownKind(spec.kind)
  switch (kind) {
    case "image": {
      const target = assetId
        ? (options.localImage ?? assetPath(assetId, options))
        : textProp(spec, "src")
      return `![${imageCaption(spec, options)}](${target})`
    }
    case "diagram":
      return diagramToMarkdown(spec, options)
    case "file":
    case "audio":
      return linkMarkup(
        caption || textProp(spec, "name"),
        options.localFile ?? assetPath(assetId, options),
      )
    case "video":
    case "bookmark":
    case "tweet":
    case "webembed": {
      const src = textProp(spec, "src")
      const title = kind === "webembed" ? "" : textProp(spec, "title")
      return linkMarkup(caption || title || src, src)
    }
    case "embed":
      return `{{embed ${inlineToMarkdown(spec.content, "", options)}}}`
    case "query":
      return "{{query}}"
    case "tab":
      return `**${contentPlainText(spec.content)}**`
    // Texts, or blocks of several lines.
    case undefined:
    case "h1":
    case "h2":
    case "h3":
    case "h4":
    case "quote":
    case "callout":
    case "todo":
    case "done":
    case "divider":
    case "numbered":
    case "bullet":
    case "code":
    case "table":
    case "tabs":
    case "task":
    case "guideStep":
      return null
  }
}

const kindPrefix = (spec: BlockSpec): string =>
  spec.kind === "callout"
    ? `${kindCaps("quote").markdownPrefix}[!${calloutOf(spec.props).toUpperCase()}] `
    : (kindCaps(spec.kind).markdownPrefix ?? "")

/**
 * Markup at the start of a line: a heading, a list item, a quote, a task, a callout's type, the address of
 * a link, or the line under a heading or a table's head.
 */
const lineStart =
  /^(?:#{1,6}(?=\s|$)|[-+](?=\s|$)|>|\[[ x]?\](?=\s)|\[!|\[(?!\^)[^\]]+\]:|[|:=-](?=[|:=\s-]*$))/i
const numberStart = /^(\d{1,9})([.)])(?=\s|$)/

const escapeLineStart = (line: string): string =>
  line
    .replace(/^[ \t]+/, "")
    .replace(lineStart, "\\$&")
    .replace(numberStart, "$1\\$2")

/** Escapes "#" at the end of a heading, where it would be dropped: "## C ##" is read as "C". */
const escapeHeading = (line: string): string => line.replace(/(?<=^|\s)#+$/, "\\$&")

const escapeFirstLine = (line: string, spec: BlockSpec): string => {
  if (kindCaps(spec.kind).sectionHeading) return escapeHeading(line)
  // Behind a mark in brackets, such as that of a to-do or a callout, nothing is taken for markup.
  return kindPrefix(spec).endsWith("] ") ? line : escapeLineStart(line)
}

const blockText = (spec: BlockSpec, indent: string, options: MarkdownOptions): string => {
  if (!options.isFile) return inlineToMarkdown(spec.content, indent, options)
  return (
    inlineToMarkdown(spec.content, "", options)
      .split("\n")
      .map((line, at) => (at === 0 ? escapeFirstLine(line, spec) : escapeLineStart(line)))
      // Two blanks before the line end make a line break. Without them Markdown joins both lines.
      .map(line => line.trimEnd())
      .join(`  \n${indent}`)
  )
}

const textToMarkdown = (
  spec: BlockSpec,
  indent: string,
  marker: string,
  options: MarkdownOptions,
): string => {
  const hanging = indent + " ".repeat(marker.length + 1)
  const text = kindHolds(spec.kind, "nothing") ? "" : blockText(spec, hanging, options)
  return `${indent}${marker} ${kindPrefix(spec)}${text}`
}

const blockLines = (
  spec: BlockSpec,
  indent: string,
  number: number,
  options: MarkdownOptions,
): string[] => {
  if (spec.kind === "tabs") return []
  if (kindHolds(spec.kind, "code")) return codeBlockToMarkdown(spec, indent)
  if (kindHolds(spec.kind, "cells")) {
    return tableToMarkdown(spec, options).map((line, row) => `${indent}${row ? "  " : "- "}${line}`)
  }
  const figure = figureToMarkdown(spec, options)
  if (figure !== null) return [`${indent}- ${figure}`]
  return [textToMarkdown(spec, indent, number ? `${number}.` : "-", options)]
}

/**
 * A list item without text. Directly below a line of text, Markdown reads "-" as the line under a heading.
 */
const emptyItem = /^\s*(?:-|\d+\.)\s*$/

/** The lines of a text. Notes are written one line after the other, since they can be of any length. */
type Lines = Iterable<string>

const textOfLines = (lines: Lines): string => [...lines].join("\n")

/** `above` is the line before the list. Returns its last one. */
function* writeList(
  specs: Specs,
  indent: string,
  options: MarkdownOptions,
  above = "-",
): Generator<string, string> {
  let number = 0
  let last = above
  for (const [index, spec] of specs.entries()) {
    number = spec.kind === "numbered" ? number + 1 : 0
    const own = blockLines(spec, indent, number, options)
    const isUnderline = index === 0 && emptyItem.test(own[0] ?? "")
    if (isUnderline && !emptyItem.test(last)) yield ""
    yield* own
    last = own.at(-1) ?? last
    // Children begin below their parent's text. A tab block writes nothing, so its tabs take its place.
    const marker = spec.kind === "tabs" ? "" : number ? `${number}. ` : "- "
    const below = indent + " ".repeat(marker.length)
    last = yield* writeList(spec.children ?? [], below, options, last)
  }
  return last
}

// Layouts

/** Puts an empty line between the pieces. Those without any line are left out. */
function* joinPieces(pieces: Iterable<Lines>): Lines {
  let isFirst = true
  for (const piece of pieces) {
    let isBegun = false
    for (const line of piece) {
      if (!isBegun && !isFirst) yield ""
      isBegun = true
      isFirst = false
      yield line
    }
  }
}

/** Writes an outline: every block is a list item, except for tables without children. */
const outlineLines = (specs: Specs, options: MarkdownOptions): Lines =>
  joinPieces(
    writePieces<Lines>(
      specs,
      spec => !isStandaloneTable(spec),
      list => writeList(list, "", options),
      spec => [tableToMarkdown(spec, options)],
    ),
  )

export const blocksToMarkdown = (specs: Specs, options = plainMarkdown): string =>
  textOfLines(outlineLines(specs, options))

const headingLine = (spec: BlockSpec, options: MarkdownOptions): string => {
  const text = inlineToMarkdown(spec.content, "", options).replace(/\n/g, " ")
  return kindPrefix(spec) + (options.isFile ? escapeHeading(text) : text)
}

function* paragraph(spec: BlockSpec, options: MarkdownOptions): Lines {
  const { content, kind, props, children = [] } = spec
  // Other programs take a list below a quote for a part of it only if each line has the mark.
  const isQuote = (kind === "quote" || kind === "callout") && options.isFile
  const marked = (text: string) => (isQuote ? text.replaceAll("\n", "\n> ") : text)
  const text = kind
    ? blocksToMarkdown([{ content, kind, ...(props && { props }) }], options)
        .replace(/^- /, "")
        .replace(/\n {2}/g, "\n")
    : blockText(spec, "", options)
  yield marked(text)
  let isFirst = true
  for (const line of outlineLines(children, options)) {
    if (isFirst && emptyItem.test(line.split("\n", 1)[0]!)) yield marked("\n").slice(1)
    isFirst = false
    yield marked(`\n${line}`).slice(1)
  }
}

const documentPieces = (specs: Specs, options: MarkdownOptions): Iterable<Lines> =>
  writePieces<Lines>(
    specs,
    spec => kindCaps(spec.kind).documentList,
    list => outlineLines(list, options),
    function* (spec) {
      if (!kindCaps(spec.kind).sectionHeading) {
        yield paragraph(spec, options)
        return
      }
      yield [headingLine(spec, options)]
      yield* documentPieces(spec.children ?? [], options)
    },
  )

/** Writes a document: paragraphs under headings, with lists only for list items. */
export const documentLines = (specs: Specs, options: MarkdownOptions): Lines =>
  joinPieces(documentPieces(specs, options))

export const blocksToMarkdownDocument = (specs: Specs, options = plainMarkdown): string =>
  textOfLines(documentLines(specs, options))

const sectionPieces = (specs: Specs, options: MarkdownOptions): Iterable<Lines> =>
  writePieces<Lines>(
    specs,
    spec => !kindCaps(spec.kind).sectionHeading,
    list => outlineLines(list, options),
    function* (spec) {
      yield [headingLine(spec, options)]
      yield* sectionPieces(spec.children ?? [], options)
    },
  )

/** Writes headings with outlines under them. */
export const sectionLines = (specs: Specs, options: MarkdownOptions): Lines =>
  joinPieces(sectionPieces(specs, options))

export const blocksToMarkdownSections = (specs: Specs, options = plainMarkdown): string =>
  textOfLines(sectionLines(specs, options))
