/** Pastes into the text of one block or table cell. */
import { type EditorState, TextSelection, type Transaction } from "prosemirror-state"
import type { EditorView } from "prosemirror-view"
import { resolveOrCreateId } from "#data/objects/byTitle.ts"
import { findNote } from "#data/objects/findObjects.ts"
import { tagFinder } from "#data/objects/tags.ts"
import { areCodeBrackets, resolveLinkTitles } from "#exchange/markdown/linkTitles.ts"
import { markdownToInline } from "#exchange/markdown/markdownInlineReader.ts"
import { findLinks } from "#exchange/markdown/textScanners.ts"
import type { BlockSpec } from "#model/blocks/block.ts"
import { joinWithBreaks } from "#model/content/contentText.ts"
import type { InlineContent } from "#model/content/inlineContent.ts"
import {
  isFileLink,
  type LinkInput,
  linkDisplayText,
  normalizeLinkInput,
} from "#model/links/fileLinks.ts"
import { objectTitleOrMissing } from "../content/linkLooks.ts"
import { htmlCellToContent } from "../foreign/foreignTables.ts"
import { parseClipboardHtml, writeMarks } from "../foreign/pastedHtml.ts"
import { contentFragment } from "../surface/editorText.ts"
import { isInCode } from "../surface/markCommands.ts"
import {
  dispatchPaste,
  pastedFragment,
  plainTextOf,
  replaceByText,
  replaceSelected,
  surroundingMarks,
} from "./pastedText.ts"

/** Gives pasted links the ids of their notes by the titles. Missing notes are created. */
export const resolvePastedLinks = (specs: readonly BlockSpec[]): BlockSpec[] => {
  const resolve = (title: string, before: string, after: string) =>
    findNote(title)?.id ?? (areCodeBrackets(title, before, after) ? "" : resolveOrCreateId(title))
  return resolveLinkTitles(specs, resolve, objectTitleOrMissing, tagFinder)
}

/** The address, if the text consists of one address or path. */
const onlyAddress = (text: string, { href, fromPath }: LinkInput): string | null => {
  if (fromPath || isFileLink(href)) return href
  const [link] = findLinks(text)
  return link?.start === 0 && link.end === text.length ? link.href : null
}

/** Links the selected text and puts the caret behind it. Null if nothing selected is text. */
const linkSelection = ({ doc, schema, selection, tr }: EditorState, href: string) => {
  const { from, to } = selection
  const link = schema.marks.link!.create({ href })
  let hasText = false
  doc.nodesBetween(from, to, (node, at) => {
    hasText ||= node.isText
    if (node.isText) tr.addMark(Math.max(at, from), Math.min(at + node.nodeSize, to), link)
  })
  if (!hasText) return null
  return tr.setSelection(TextSelection.create(tr.doc, to)).removeStoredMark(link.type)
}

const fileLinkText = (state: EditorState, href: string): Transaction => {
  const link = state.schema.marks.link!.create({ href })
  const text = state.schema.text(linkDisplayText(href), [...surroundingMarks(state), link])
  return state.tr.replaceSelectionWith(text, false).removeStoredMark(link.type)
}

/** Spreadsheets copy even a single cell as a table. */
const unwrapCell = (element: Element): void => {
  const [cell, ...others] = element.querySelectorAll("td, th")
  if (!cell || others.length) return
  const text = element.ownerDocument.createElement("div")
  for (const node of [...cell.childNodes]) text.append(node)
  cell.closest("table")?.replaceWith(text)
}

const htmlToInline = (html: string, text: string, { schema }: EditorState): InlineContent => {
  const element = parseClipboardHtml(html, text)
  if (!element) return []
  unwrapCell(element)
  writeMarks(element)
  // The names of buttons count here. In copied cells, buttons are dropped.
  for (const button of element.querySelectorAll("button")) button.replaceWith(...button.childNodes)
  return htmlCellToContent(element, schema)
}

const markdownLines = (text: string): InlineContent => {
  const lines = text.split("\n").map(line => markdownToInline(line, [], { tags: true }))
  return resolvePastedLinks([{ content: joinWithBreaks(lines) }])[0]!.content
}

/** Handles a pasted line that is an address. Null if it isn't one. */
const pasteAddress = (state: EditorState, line: string, isMarkup: boolean): Transaction | null => {
  const input = normalizeLinkInput(line, isMarkup ? "markup" : "local")
  if (input.error) return null
  if (state.selection.empty) return input.fromPath ? fileLinkText(state, input.href) : null
  const href = onlyAddress(line, input)
  return href === null ? null : linkSelection(state, href)
}

const pasteText = (state: EditorState, text: string, html: string): Transaction | null => {
  const line = text.trim()
  const linked = line.includes("\n") ? null : pasteAddress(state, line, html !== "")
  if (linked) return linked
  const read = htmlToInline(html, text, state)
  const rich = read.at(-1)?.type === "hardBreak" && !text.endsWith("\n") ? read.slice(0, -1) : read
  if (rich.length) return replaceSelected(state, contentFragment(state, rich))
  return text ? replaceSelected(state, pastedFragment(state, markdownLines(text))) : null
}

/** Pastes the clipboard as text. False if it has none. */
export const pasteInline = (
  view: EditorView,
  state: EditorState,
  clipboard: DataTransfer,
): boolean => {
  const whole = plainTextOf(clipboard)
  if (isInCode(state)) {
    if (whole) dispatchPaste(view, replaceByText(state, whole))
    return whole !== ""
  }
  // The line end of a copied line doesn't begin a new line.
  const text = whole.replace(/(?<=[^\n])\n$/, "")
  const change = pasteText(state, text, clipboard.getData("text/html"))
  if (change) dispatchPaste(view, change)
  return change !== null
}
