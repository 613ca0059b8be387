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

const writeList = (
  specs: Specs,
  indent: string,
  options: MarkdownOptions,
  lines: string[],
): void => {
  let number = 0
  for (const [index, spec] of specs.entries()) {
    number = spec.kind === "numbered" ? number + 1 : 0
    const own = blockLines(spec, indent, number, options)
    const isUnderline = index === 0 && emptyItem.test(own[0] ?? "")
    if (isUnderline && !emptyItem.test(lines.at(-1) ?? "-")) lines.push("")
    for (const line of own) lines.push(line)
    // Children begin below their parent's text. A tab block writes nothing, so its tabs take its place.
    const marker = spec.kind === "tabs" ? "" : number ? `${number}. ` : "- "
    writeList(spec.children ?? [], indent + " ".repeat(marker.length), options, lines)
  }
}

const blocksToMarkdownList = (specs: Specs, options = plainMarkdown): string => {
  const lines: string[] = []
  writeList(specs, "", options, lines)
  return lines.join("\n")
}

// Layouts

const joinPieces = (pieces: readonly string[]): string => pieces.join("\n\n")

/** Writes an outline: every block is a list item, except for tables without children. */
export const blocksToMarkdown = (specs: Specs, options = plainMarkdown): string =>
  joinPieces(
    writePieces(
      specs,
      spec => !isStandaloneTable(spec),
      list => blocksToMarkdownList(list, options),
      spec => [tableToMarkdown(spec, options).join("\n")],
    ).filter(Boolean),
  )

const headingLine = (spec: BlockSpec, options: MarkdownOptions): string => {
  const text = inlineToMarkdown(spec.content, "", options).replace(/\n/g, " ")
  return kindPrefix(spec) + (options.isFile ? escapeHeading(text) : text)
}

const paragraph = (spec: BlockSpec, options: MarkdownOptions): string => {
  const { children = [], ...alone } = spec
  const text = spec.kind
    ? blocksToMarkdown([alone], options)
        .replace(/^- /, "")
        .replace(/\n {2}/g, "\n")
    : blockText(spec, "", options)
  const below = blocksToMarkdown(children, options)
  const gap = emptyItem.test(below.split("\n", 1)[0]!) ? "\n\n" : "\n"
  const whole = below ? text + gap + below : text
  // Other programs take a list below a quote for a part of it only if each line has the mark.
  const isQuote = spec.kind === "quote" || spec.kind === "callout"
  return isQuote && options.isFile ? whole.replaceAll("\n", "\n> ") : whole
}

const documentPieces = (specs: Specs, options: MarkdownOptions): string[] =>
  writePieces(
    specs,
    spec => kindCaps(spec.kind).documentList,
    list => blocksToMarkdown(list, options),
    spec =>
      kindCaps(spec.kind).sectionHeading
        ? [headingLine(spec, options), ...documentPieces(spec.children ?? [], options)]
        : [paragraph(spec, options)],
  )

/** Writes a document: paragraphs under headings, with lists only for list items. */
export const blocksToMarkdownDocument = (specs: Specs, options = plainMarkdown): string =>
  joinPieces(documentPieces(specs, options))

const sectionPieces = (specs: Specs, options: MarkdownOptions): string[] =>
  writePieces(
    specs,
    spec => !kindCaps(spec.kind).sectionHeading,
    list => blocksToMarkdown(list, options),
    spec => [headingLine(spec, options), ...sectionPieces(spec.children ?? [], options)],
  )

/** Writes headings with outlines under them. */
export const blocksToMarkdownSections = (specs: Specs, options = plainMarkdown): string =>
  joinPieces(sectionPieces(specs, options))
