/**
 * Reads Markdown that is pasted; `foreignNotes/noteBlocks.ts` reads what is imported. Both number their
 * lists by `listNumbers.ts`, and nest them no deeper than `deepestLevel`.
 */
import type { BlockProps, BlockSpec } from "#model/blocks/block.ts"
import { type BlockKind, headingKinds, kindCaps, kindHolds } from "#model/blocks/blockKinds.ts"
import { resolveCodeLanguage } from "#model/blocks/codeLanguages.ts"
import { type MarkedSpec, withListNumbers } from "#model/blocks/listNumbers.ts"
import { joinWithBreaks, textToContent } from "#model/content/contentText.ts"
import type { InlineContent, InlineNode } from "#model/content/inlineContent.ts"
import { calloutAliases } from "#model/kinds/calloutsAndTabs.ts"
import { tableText } from "#model/kinds/table.ts"
import { imageUrl } from "#model/links/httpUrl.ts"
import { isAssetId } from "#model/links/mediaFiles.ts"
import { deepestLevel } from "./blockSpecReader.ts"
import { markdownToInline } from "./markdownInlineReader.ts"
import { normalizeLineEnds, parseWikiLinkSyntax } from "./textScanners.ts"

type ColumnAlignment = "left" | "center" | "right" | null

interface PipeTable {
  /** The texts of the cells, the header row first. All rows are equally long. */
  readonly rows: readonly (readonly string[])[]
  readonly align: readonly ColumnAlignment[]
  /** The number of lines, with the header. */
  readonly lines: number
}

/** Splits a table's line at the pipes that aren't escaped. */
const splitCells = (line: string): string[] => {
  const row = line.trim()
  const cells: string[] = []
  let from = row.startsWith("|") ? 1 : 0
  for (let at = from; at < row.length; at++) {
    if (row[at] === "\\") at++
    else if (row[at] === "|") {
      cells.push(row.slice(from, at).trim())
      from = at + 1
    }
  }
  if (from < row.length) cells.push(row.slice(from).trim())
  return cells
}

const alignmentOf = (cell: string): ColumnAlignment => {
  const [left, right] = [cell.startsWith(":"), cell.endsWith(":")]
  if (left) return right ? "center" : "left"
  return right ? "right" : null
}

/** Whether a line ends the table: it has no pipes, or begins a list, a heading, a quote or code. */
const endsTable = (line: string): boolean =>
  !line.includes("|") || /^\s*(?:[-*+]\s|\d{1,9}[.)]\s|#{1,6}\s|>|```|~~~)/.test(line)

/**
 * The most empty cells that are added to short rows. Without a limit, a small text could ask for millions.
 */
const mostPadding = 100_000

/** Reads the table with the given header, whose other lines begin at `next`. Null if there is no table. */
const readPipeTable = (
  header: string,
  lines: readonly string[],
  next: number,
): PipeTable | null => {
  const names = splitCells(header)
  const rules = splitCells(lines[next] ?? "")
  const columns = names.length
  if (rules.length !== columns || !rules.every(rule => /^:?-+:?$/.test(rule))) return null
  const rows = [names]
  let padding = 0
  let end = next + 1
  for (; end < lines.length && !endsTable(lines[end]!); end++) {
    const cells = splitCells(lines[end]!)
    padding += Math.max(0, columns - cells.length)
    if (padding > mostPadding) break
    // A row with too many cells keeps their texts in its last column.
    const last = cells.slice(columns - 1).join(" | ")
    rows.push(
      Array.from(names, (_, column) => (column < columns - 1 ? (cells[column] ?? "") : last)),
    )
  }
  return { rows, align: rules.map(alignmentOf), lines: end - next + 1 }
}

interface MarkdownBlockOptions {
  /** Whether list items become blocks of the kind `bullet`. An outline doesn't need them. */
  readonly bullets?: boolean
  readonly tags?: boolean
  /** See `withListNumbers`. */
  readonly firstNumber?: number | null | undefined
}

interface LineKind {
  readonly kind?: BlockKind
  readonly text: string
  readonly props?: BlockProps
}

/** Novels have "* * *" between scenes. */
const divider = /^(?:-{3,}|\*{3,}|_{3,}|\*(?: \*){2,})$/
const heading = /^(#{1,6})\s+(.*)$/
const calloutMark = /^\[!([^\]]+)\]\s*/
const checkbox = /^(?:\[([ xX]?)\]|【([ xX]?)】)\s+(.*)$/

/** Reads the markup at the start of a line. `text` is the rest of the line. */
const lineKindOf = (line: string): LineKind => {
  if (divider.test(line.trim())) return { kind: "divider", text: "" }
  const title = heading.exec(line)
  if (title) return { kind: headingKinds[`h${title[1]!.length}`]!, text: title[2]! }
  if (kindCaps("quote").typed!.test(line.charAt(0))) {
    const quoted = line.slice(1).replace(/^ /, "")
    const mark = calloutMark.exec(quoted)
    const callout = mark && calloutAliases.get(mark[1]!.trim().toLowerCase())
    if (!callout) return { kind: "quote", text: quoted }
    const text = quoted.slice(mark[0].length)
    return { kind: "callout", text, ...(callout !== "note" && { props: { callout } }) }
  }
  const task = checkbox.exec(line)
  if (task) {
    const isDone = /x/i.test(task[1] ?? task[2] ?? "")
    return { kind: isDone ? "done" : "todo", text: task[3]! }
  }
  return { text: line }
}

// Blocks that are more than a line of text

interface ReadBlock {
  readonly spec: BlockSpec
  /** The number of lines that belong to the block after its first. */
  readonly lines: number
}

const cellToContent = (cell: string, options: MarkdownBlockOptions): InlineContent =>
  joinWithBreaks(
    cell
      .replace(/(?<!\\)(\\+)\|/g, (_, slashes: string) => `${"\\".repeat(slashes.length / 2)}|`)
      .split(/<br ?\/?>/i)
      .map(line => markdownToInline(line, [], options)),
  )

/** The line under a table's header. One or two dashes without a pipe aren't one. */
const tableRule = /^\s*(?:\|?\s*:?-{3,}|\|\s*:?-|(?!-\s):?-+:?\s*\|)/

const readTable = (
  text: string,
  lines: readonly string[],
  next: number,
  options: MarkdownBlockOptions,
): ReadBlock | null => {
  const table =
    text.includes("|") && tableRule.test(lines[next] ?? "")
      ? readPipeTable(text, lines, next)
      : null
  if (!table) return null
  const cells = table.rows.map(row => row.map(cell => cellToContent(cell, options)))
  const props = { cells, align: table.align }
  return { spec: { kind: "table", content: tableText(cells), props }, lines: table.lines - 1 }
}

const readImage = (text: string): ReadBlock | null => {
  const written = /^!\[([^\]]*)\]\((\S+?)(?:\s+(?:"[^"]*"|'[^']*'))?\)$/.exec(text)
  const target = written ? written[2]! : text
  const src = imageUrl(target)
  const assetId = written && /^assets\/(.*)$/.exec(target)?.[1]
  if (!src && !isAssetId(assetId)) return null
  const props = src ? { src } : { assetId }
  return { spec: { kind: "image", content: textToContent(written?.[1] ?? ""), props }, lines: 0 }
}

const readEmbed = (text: string): ReadBlock | null => {
  const link = /^\{\{embed (.*)\}\}$/.exec(text)?.[1]?.trim()
  if (!link || parseWikiLinkSyntax(link)?.length !== link.length) return null
  return { spec: { kind: "embed", content: markdownToInline(link) }, lines: 0 }
}

type FormulaEnds = Readonly<Record<"$$" | "\\]", number>>

/** The last lines in which a formula of several lines can end. */
const lastFormulaEnds = (lines: readonly string[]): FormulaEnds => {
  const lastEnd = (end: string) => lines.findLastIndex(line => line.trimEnd().endsWith(end))
  return { $$: lastEnd("$$"), "\\]": lastEnd("\\]") }
}

/** Reads a formula of several lines. It becomes one line, since only formulas in one line are typeset. */
const readFormula = (
  text: string,
  lines: readonly string[],
  next: number,
  lastEnds: FormulaEnds,
): ReadBlock | null => {
  const start = /^(?:\$\$(?=$|.*[\\^_=])|\\\[)/.exec(text)?.[0]
  const end = start === "$$" ? "$$" : "\\]"
  if (!start || text.includes(end, 2) || next > lastEnds[end]) return null
  let last = next
  while (!lines[last]!.trimEnd().endsWith(end)) last++
  const inner = [text.slice(2), ...lines.slice(next, last), lines[last]!.trimEnd().slice(0, -2)]
  const tex = inner.map(line => line.trim()).filter(Boolean)
  const source = end === "$$" ? `$$${tex.join(" ")}$$` : `\\[ ${tex.join(" ")} \\]`
  return { spec: { content: markdownToInline(source) }, lines: last + 1 - next }
}

/** The column behind a character. A tab leads to the next multiple of four. */
const columnAfter = (column: number, character: string): number =>
  column + (character === "\t" ? 4 - (column % 4) : 1)

const withoutIndent = (line: string, columns: number): string => {
  let at = 0
  for (let column = 0; column < columns && /\s/.test(line.charAt(at)); at++) {
    column = columnAfter(column, line[at]!)
  }
  return line.slice(at)
}

const fenceStart = /^(`{3,}|~{3,})(?![`~])([^`]*)$/

/**
 * Reads a code block. Without an end it goes on to the end of the text. The indentation of its first fence
 * is cut from all lines.
 */
const readCode = (text: string, lines: readonly string[], next: number): ReadBlock | null => {
  const [, fence, info] = fenceStart.exec(text) ?? []
  if (!fence) return null
  let end = next
  while (end < lines.length && lines[end]!.trim() !== fence) end++
  const before = lines[next - 1]!.split(fence, 1)[0]!
  const column = [...before].reduce(columnAfter, 0)
  const code = lines.slice(next, end).map(line => withoutIndent(line, column))
  const lang = resolveCodeLanguage(info)
  // In texts from chats the code can begin in the line of the fence, where the language stands otherwise.
  if (lang === "text" && !/^(?:plain text|[\w+#.-]*)$/i.test(info!.trim())) code.unshift(info!)
  return {
    spec: { kind: "code", content: textToContent(code.join("\n")), props: { lang } },
    lines: Math.min(end + 1, lines.length) - next,
  }
}

const readLine = (
  text: string,
  marker: string | undefined,
  options: MarkdownBlockOptions,
): MarkedSpec => {
  const { kind: ownKind, text: rest, props } = lineKindOf(text)
  const isNumbered = !ownKind && /\d/.test(marker ?? "")
  const kind = ownKind ?? (marker && !isNumbered && options.bullets && "bullet")
  return {
    content: markdownToInline(rest, [], options),
    // Only a text that is written for a list has a backslash there: "1. 1\. May" is no date.
    ...(isNumbered && (/^\d+\\[.)]/.test(rest) ? { kind: "numbered" } : { mark: marker })),
    ...(kind && { kind }),
    ...(props && { props }),
  }
}

// The outline

interface DraftSpec extends MarkedSpec {
  readonly content: InlineNode[]
  children?: DraftSpec[]
}

interface OpenBlock {
  readonly indent: number
  readonly isListItem: boolean
  readonly spec: DraftSpec
}

class OutlineDraft {
  readonly specs: DraftSpec[] = []
  /** The last block and all blocks around it, the outermost first. */
  readonly #open: OpenBlock[] = []

  isInsideLast(indent: number): boolean {
    const last = this.#open.at(-1)
    return last !== undefined && indent > last.indent
  }

  /**
   * The indentation to use for a block without a list marker: its own if it is below a list item, else 0.
   */
  placeOf(indent: number): number {
    const last = this.#open.at(-1)
    const isInItem = this.#open.some(open => open.isListItem && open.indent < indent)
    if (!last || !isInItem) return 0
    return last.isListItem ? indent : Math.min(indent, last.indent)
  }

  /** The indentation to use for a text without a list marker. Right after a list item it ends the list. */
  placeOfText(indent: number): number {
    return this.#open.at(-1)?.isListItem ? 0 : this.placeOf(indent)
  }

  add(spec: MarkedSpec, indent: number, isListItem: boolean): void {
    const open = this.#open
    while (open.length && (open.at(-1)!.indent >= indent || open.length >= deepestLevel)) open.pop()
    const parent = open.at(-1)?.spec
    const { children: _, ...line } = spec
    const draft: DraftSpec = { ...line, content: [...spec.content] }
    if (!parent) this.specs.push(draft)
    else if (parent.children) parent.children.push(draft)
    else parent.children = [draft]
    open.push({ indent, isListItem, spec: draft })
  }

  /** Adds a line to the last list item. False if the last block isn't one. */
  continueItem(content: InlineContent): boolean {
    const last = this.#open.at(-1)
    if (!last?.isListItem) return false
    if (!kindHolds(last.spec.kind, "text", "caption")) this.add({ content }, last.indent, true)
    else {
      last.spec.content.push({ type: "hardBreak" })
      for (const node of content) last.spec.content.push(node)
    }
    return true
  }
}

/** A list item with its marker. A longer number is a year that begins a line of a text. */
const listItem = /^\s*([-*+•·◦▪‣●]|\d{1,3}[.)])\s+(.*)$/

/** Whether the text has bullets that are no Markdown, as in a PDF. They are left out where lines have their own. */
export const hasPrintedBullets = (text: string): boolean => /^\s*[•·◦▪‣●]\s/m.test(text)

/** "+ 200 rent" and "- 50 power" in one text are sums, whose signs must not go as those of lists do. */
const hasSums = (text: string): boolean => /^[ \t]*\+ +\d/m.test(text) && /^[ \t]*- +\d/m.test(text)

/** The width of the blanks at the start of the line. A tab counts as four. */
const indentOf = (line: string): number => {
  const blanks = line.slice(0, line.length - line.trimStart().length)
  return blanks.length + 3 * (blanks.split("\t").length - 1)
}

/**
 * Reads a Markdown text as blocks. Unknown markup becomes text. Links to objects have titles and no ids
 * until `resolveLinkTitles` is called.
 */
export const pastedMarkdownToBlocks = (
  text: string,
  options: MarkdownBlockOptions = {},
): readonly BlockSpec[] => {
  const lines = normalizeLineEnds(text).split("\n")
  const formulaEnds = lastFormulaEnds(lines)
  const outline = new OutlineDraft()
  const sum = hasSums(text) ? /^\s*[-+] +\d/ : null
  for (let index = 0; index < lines.length; index++) {
    // Two blanks at the end of a line mean a line break. All lines are kept apart here anyway.
    const line = lines[index]!.replace(/(?<! ) {2,}$/, "")
    if (!line.trim()) continue
    const isItem = !divider.test(line.trim()) && !sum?.test(line)
    const [, marker, itemText] = (isItem && listItem.exec(line)) || []
    const source = itemText ?? line.trim()
    const trimmed = source.trim()
    const indent = indentOf(line)
    const isInside = outline.isInsideLast(indent)
    const formula = readFormula(trimmed, lines, index + 1, formulaEnds)
    const block =
      readTable(source, lines, index + 1, options) ?? readImage(trimmed) ?? readEmbed(trimmed)
    const code = block ? null : readCode(trimmed, lines, index + 1)
    if (formula) {
      // A formula continues the list item that it stands in, as a line of text does.
      const isContinued = !marker && isInside && outline.continueItem(formula.spec.content)
      const place = marker ? indent : outline.placeOfText(indent)
      if (!isContinued) outline.add(formula.spec, place, Boolean(marker))
    } else if (block) {
      outline.add(block.spec, marker ? indent : outline.placeOf(indent), Boolean(marker))
    } else if (code) {
      const place = marker || isInside ? indent : outline.placeOf(indent)
      outline.add(code.spec, place, Boolean(marker))
    } else if (
      marker ||
      !isInside ||
      !outline.continueItem(markdownToInline(source, [], options))
    ) {
      const place = marker ? indent : outline.placeOfText(indent)
      outline.add(readLine(source, marker, options), place, Boolean(marker))
    }
    index += (formula ?? block ?? code)?.lines ?? 0
  }
  return withListNumbers(outline.specs, options.firstNumber)
}
