/** Writes blocks to the clipboard as Markdown, as HTML and in their own format, and reads them. */
import type { Schema } from "prosemirror-model"
import { readBlockSpecs } from "#exchange/markdown/blockSpecReader.ts"
import {
  blocksToMarkdown,
  blocksToMarkdownDocument,
} from "#exchange/markdown/markdownBlockWriter.ts"
import type { MarkdownOptions } from "#exchange/markdown/markdownInlineWriter.ts"
import { pastedMarkdownToBlocks } from "#exchange/markdown/pastedMarkdown.ts"
import { joinCallouts } from "#exchange/markdown/quotedLines.ts"
import { normalizeLineEnds } from "#exchange/markdown/textScanners.ts"
import type { BlockSpec } from "#model/blocks/block.ts"
import { kindHolds } from "#model/blocks/blockKinds.ts"
import { demoteHeadings } from "#model/blocks/blockSpecs.ts"
import { hasBodyContent } from "#model/blocks/treeReading.ts"
import { contentPlainText, textToContent } from "#model/content/contentText.ts"
import { translate } from "#model/i18n/translate.ts"
import { type TableCells, tableText, trimTableCells } from "#model/kinds/table.ts"
import { findBlock, type OutlineState } from "#model/store/outlineState.ts"
import { isRecord } from "#shared/lib/isRecord.ts"
import { parseJsonText } from "#shared/lib/parseJsonText.ts"
import { showErrorToast, showToast } from "#shared/lib/toasts.ts"
import { detectPastedTables, type PastedRows, showTablePasteCut } from "../foreign/foreignTables.ts"
import { pastedHtmlToBlocks } from "../foreign/pastedHtml.ts"
import { hasWebFormulas } from "../foreign/webFormulas.ts"
import { blocksToHtml, blocksToHtmlDocument } from "./htmlWriter.ts"
import { copiedBlockRef } from "./linkLooks.ts"
import { editorSchema } from "./schema.ts"

type Specs = readonly BlockSpec[]

/** The clipboard's type for blocks in their own format. */
export const blocksFlavor = "application/x-plenk-os-blocks"

interface BlocksClipboardPayload {
  readonly version: 1
  /** Only cut blocks have their ids. */
  readonly blocks: Specs
  /** Identifies the cut, see `cutBlocks`. */
  readonly cut?: string
}

export interface ClipboardBlocks {
  readonly specs: Specs
  /** Whether the blocks were copied in this application. */
  readonly native: boolean
  readonly cut?: string
  /** Whether the blocks come from a spreadsheet. */
  readonly tabbed?: boolean
}

// Writing

export const writeBlocksToClipboard = (
  data: DataTransfer,
  specs: Specs,
  options: MarkdownOptions,
  cutToken?: string,
  asDocument = false,
): void => {
  const payload: BlocksClipboardPayload = {
    version: 1,
    blocks: specs,
    ...(cutToken && { cut: cutToken }),
  }
  const toMarkdown = asDocument ? blocksToMarkdownDocument : blocksToMarkdown
  const toHtml = asDocument ? blocksToHtmlDocument : blocksToHtml
  const written = { blockRef: copiedBlockRef, ...options }
  data.setData("text/plain", toMarkdown(specs, written))
  data.setData("text/html", toHtml(specs, written))
  data.setData(blocksFlavor, JSON.stringify(payload))
}

/** Copies blocks without a key press. Only a copy event can write all types, so it starts one. */
export const copyBlocks = (copy: {
  readonly specs: Specs
  readonly ctx: MarkdownOptions
  readonly document: boolean
}): boolean => {
  let isWritten = false
  const write = (event: ClipboardEvent): void => {
    if (!event.clipboardData) return
    writeBlocksToClipboard(event.clipboardData, copy.specs, copy.ctx, undefined, copy.document)
    event.preventDefault()
    event.stopImmediatePropagation()
    isWritten = true
  }
  window.addEventListener("copy", write, true)
  try {
    document.execCommand("copy")
  } catch {
    // The message below says that nothing was copied.
  } finally {
    window.removeEventListener("copy", write, true)
  }
  if (isWritten) showToast(translate("blockMenu.copied"))
  else showErrorToast(translate("common.copyFailed"))
  return isWritten
}

// Cutting

/** The last cut. Its first paste moves the blocks with their ids, and further ones insert copies. */
let cutBlocks: { readonly token: string; readonly ids: readonly string[] } | null = null

export const issueCutToken = (ids: readonly string[]): string => {
  cutBlocks = { token: crypto.randomUUID(), ids }
  return cutBlocks.token
}

export const consumeCutToken = (token: string | undefined): boolean => {
  if (!cutBlocks || cutBlocks.token !== token) return false
  cutBlocks = null
  return true
}

const stripBlockIds = (specs: Specs): BlockSpec[] =>
  specs.map(({ id: _, children, ...spec }) =>
    children ? { ...spec, children: stripBlockIds(children) } : spec,
  )

const isInAnyTree = (specs: Specs, trees: OutlineState["trees"]): boolean =>
  specs.some(
    ({ id, children = [] }) =>
      (id !== undefined && findBlock(trees, id) !== null) || isInAnyTree(children, trees),
  )

/**
 * The blocks to insert. After a cut they keep their ids, so that references to them still work, unless
 * they exist somewhere, as after an undo. All others get new ids.
 */
export const pastedBlocks = (
  { specs, native, cut }: ClipboardBlocks,
  trees: OutlineState["trees"],
): Specs => {
  const isMove = native && consumeCutToken(cut) && !isInAnyTree(specs, trees)
  return isMove ? specs : stripBlockIds(specs)
}

// Reading

interface ClipboardReadOptions {
  /** Whether the ids and the token of a cut are kept. */
  readonly cut?: boolean
  readonly bullets?: boolean
  /** See `withListNumbers`. */
  readonly firstNumber?: number | null | undefined
}

const saySomething = (specs: Specs): boolean =>
  specs.some(
    spec => spec.content.length > 0 || hasBodyContent(spec) || saySomething(spec.children ?? []),
  )

/** Whether blocks with content were read as empty ones. The plain text beside them is better then. */
const areRefused = (blocks: unknown, read: Specs): boolean =>
  Array.isArray(blocks) &&
  blocks.some(block => isRecord(block) && Array.isArray(block.content) && block.content.length) &&
  !saySomething(read)

const readNative = (data: DataTransfer, withCut: boolean): ClipboardBlocks | null => {
  const payload = parseJsonText(data.getData(blocksFlavor) || null)
  const specs = isRecord(payload) ? demoteHeadings(readBlockSpecs(payload.blocks)) : []
  if (!isRecord(payload) || !specs.length || areRefused(payload.blocks, specs)) return null
  if (!withCut) return { specs: stripBlockIds(specs), native: true }
  return { specs, native: true, ...(typeof payload.cut === "string" && { cut: payload.cut }) }
}

/** The cells of a pasted table. Null if all are empty. */
export const pastedCells = ({ rows, total, narrowed }: PastedRows): TableCells | null => {
  const cells = trimTableCells(rows.map(row => row.map(textToContent)))
  if (cells && (rows.length < total || narrowed)) showTablePasteCut(rows.length)
  return cells
}

const pastedTable = (read: PastedRows): BlockSpec[] => {
  const cells = pastedCells(read)
  return cells ? [{ kind: "table", content: tableText(cells), props: { cells } }] : []
}

export const readClipboardBlocks = (
  data: DataTransfer,
  { cut = false, ...options }: ClipboardReadOptions = {},
): ClipboardBlocks | null => {
  const native = readNative(data, cut)
  if (native) return native
  const text = data.getData("text/plain")
  if (!text.trim()) return null
  const read = (part: string, at = 0) =>
    pastedMarkdownToBlocks(joinCallouts(normalizeLineEnds(part)), {
      ...options,
      tags: true,
      ...(at && { firstNumber: 1 }),
    })
  const tabbed = detectPastedTables(text)?.flatMap(
    (part, at): Specs => (typeof part === "string" ? read(part, at) : pastedTable(part)),
  )
  if (tabbed?.length) return { specs: demoteHeadings(tabbed), native: false, tabbed: true }
  const specs = read(text)
  return specs.length ? { specs: demoteHeadings(specs), native: false } : null
}

const specsHaveTable = (specs: Specs): boolean =>
  specs.some(spec => kindHolds(spec.kind, "cells") || specsHaveTable(spec.children ?? []))

const isMultiBlockSpecs = (specs: Specs): boolean =>
  specs.length > 1 || Boolean(specs[0]?.children?.length)

const hasLines = (specs: Specs): boolean =>
  isMultiBlockSpecs(specs) || specs.some(({ content }) => contentPlainText(content).includes("\n"))

/**
 * The blocks of a copied page. Null for our own blocks and tables in Markdown, which are exact, and if only the
 * plain text has several lines: it can also have more words.
 */
export const htmlClipboardSpecs = (
  data: DataTransfer,
  read: ClipboardBlocks | null,
  schema: Schema,
  options: ClipboardReadOptions = {},
): Specs | null => {
  if (read && (read.native || (!read.tabbed && specsHaveTable(read.specs)))) return null
  const html = data.getData("text/html")
  const specs = pastedHtmlToBlocks(html, data.getData("text/plain"), schema, options)
  // The plain text of a formula has a line for each sign.
  const isWhole = !read || !isMultiBlockSpecs(read.specs) || hasWebFormulas(html)
  return specs && (isWhole || hasLines(specs)) ? specs : null
}

/**
 * The blocks on the clipboard. What is copied from a page, a mail or a word processor arrives as it is shown there,
 * line by line. Only a text without a page is read as Markdown.
 */
export const readPastedBlocks = (
  data: DataTransfer,
  options: ClipboardReadOptions,
): ClipboardBlocks | null => {
  const read = readClipboardBlocks(data, { ...options, cut: true })
  const specs = htmlClipboardSpecs(data, read, editorSchema, options)
  return specs ? { specs, native: false } : read
}
