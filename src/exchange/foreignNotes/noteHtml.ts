/**
 * Writes a Markdown file as HTML, with elements of our own for what only note applications know: links by
 * title, tags, formulas and embedded notes.
 */
import MarkdownIt, { type ParserBlock, type ParserInline, type StateInline } from "markdown-it"
import htmlBlock from "markdown-it/lib/rules_block/html_block.mjs"
import cjkFriendly from "markdown-it-cjk-friendly"
import footnotes from "markdown-it-footnote"
import highlights from "markdown-it-mark"
import { emphasisBegins, isBetweenDigits, isPartOfWords } from "../markdown/emphasis.ts"
import {
  bracketFormulaAt,
  formulaAt,
  type OpenFormulas,
  readFormula,
} from "../markdown/formulas.ts"
import { parseTypedTag, parseWikiLinkSyntax } from "../markdown/textScanners.ts"
import { isHtmlElement } from "./htmlElements.ts"
import { withNestedLists } from "./listIndents.ts"

export type NoteMarkup =
  | "markdown"
  /** A text without markup, except for its lists and headings. */
  | "plain"

type InlineRule = Parameters<ParserInline["ruler"]["push"]>[1]
type BlockRule = Parameters<ParserBlock["ruler"]["push"]>[1]

/** Adds an element with a text and attributes. All of them are escaped. */
const addElement = (
  state: StateInline,
  name: string,
  attributes: Readonly<Record<string, string | undefined>>,
  length: number,
): true => {
  const token = state.push("element", name, 0)
  for (const [key, value] of Object.entries(attributes)) {
    if (value !== undefined) token.attrSet(key, value)
  }
  state.pos += length
  return true
}

/** `[[title|label]]`, and `![[title|label]]` for a note or picture that is shown in its place. */
const noteLink: InlineRule = (state, silent) => {
  const { src, pos } = state
  const isEmbedded = src[pos] === "!"
  const at = isEmbedded ? pos + 1 : pos
  // A blank behind the brackets makes them text, as in `if [[ -f .env ]]`.
  if (!src.startsWith("[[", at) || /\s/.test(src.charAt(at + 2))) return false
  const link = parseWikiLinkSyntax(src, at)
  if (!link) return false
  const { title, label, length } = link
  const end = at + length - pos
  if (silent) {
    state.pos += end
    return true
  }
  return addElement(state, isEmbedded ? "note-embed" : "note-link", { title, label }, end)
}

const embedding = /\{\{embed +(\[\[[^\]\n]+\]\])\s*\}\}/y

/** `{{embed [[title]]}}`, as our own exports have it. */
const writtenEmbedding: InlineRule = (state, silent) => {
  embedding.lastIndex = state.pos
  const [whole, written = ""] = embedding.exec(state.src) ?? []
  const link = whole === undefined ? null : parseWikiLinkSyntax(written)
  if (!link || whole === undefined) return false
  if (silent) {
    state.pos += whole.length
    return true
  }
  return addElement(state, "note-embed", { title: link.title, label: link.label }, whole.length)
}

/** The parser's types lack the number of links around the present place. */
type StateInLink = StateInline & { readonly linkLevel: number }

const tag: InlineRule = (state, silent) => {
  const { src, pos } = state
  const found = (state as StateInLink).linkLevel > 0 ? null : parseTypedTag(src, src[pos - 1], pos)
  if (!found) return false
  if (silent) {
    state.pos += found.length
    return true
  }
  const { title, bare, length } = found
  return addElement(state, "note-tag", { title, ...(bare && { bare: "" }) }, length)
}

/** A backtick that was typed for an apostrophe stays, as in "geht`s, hab`s". */
const apostrophe: InlineRule = (state, silent) => {
  if (state.src[state.pos] !== "`" || !isPartOfWords("`", state.src, state.pos)) return false
  if (!silent) state.pending += "`"
  state.pos++
  return true
}

/** Whether the text has a comment or another element without a name here, which HTML wouldn't show. */
const isRemark = (text: string, at: number): boolean =>
  text[at] === "<" && /[!?]/.test(text.charAt(at + 1))

/** What programs write into comments for themselves: where a preview ends, or how wide a picture is. */
const programRemark = /<!--\s*(?:more|truncate|(?:no |\/)?toc(?:stop)?|\{[^<>\n]{0,300}\})\s*-->/iy

/** Other comments were written by people, and stay as they are. */
const remark: InlineRule = (state, silent) => {
  const { src, pos } = state
  if (!isRemark(src, pos)) return false
  programRemark.lastIndex = pos
  const skipped = programRemark.exec(src)?.[0].length
  if (!silent && !skipped) state.pending += "<"
  state.pos += skipped ?? 1
  return true
}

type StateWithFormulas = StateInline & { openFormulas?: OpenFormulas }

/** Formulas stay as they are written, as signs of Markdown have another meaning in them. */
const formula: InlineRule = (state, silent) => {
  const { src, pos } = state
  const inBrackets = bracketFormulaAt(src, pos)
  const reading: StateWithFormulas = state
  const open = (reading.openFormulas ??= new Map())
  const inDollars = src[pos] === "$" ? formulaAt(src, pos, open) : null
  const length = inBrackets?.length ?? inDollars?.rawLength ?? 0
  const text = inBrackets?.formula ?? (length ? readFormula(src.slice(pos, pos + length)) : null)
  if (text === null) return false
  if (silent) {
    state.pos += length
    return true
  }
  return addElement(state, "note-formula", { tex: text.replace(/\s*\n\s*/g, " ") }, length)
}

/**
 * Lines that are indented at least so far and don't end a formula, by the signs that would end it. Otherwise a
 * thousand formulas without an end would each be read to the end of the text.
 */
interface OpenFormulaLines {
  openFormulas?: Map<
    string,
    { readonly from: number; readonly to: number; readonly indent: number }
  >
}

/** A formula of several lines. Its lines could look like lists and headings. */
const formulaLines: BlockRule = (state, from, to, silent) => {
  const lineAt = (line: number) =>
    state.src.slice(state.bMarks[line]! + state.tShift[line]!, state.eMarks[line]).trim()
  const first = lineAt(from)
  const start = /^(?:\$\$|\\\[)/.exec(first)?.[0]
  if (!start) return false
  const end = start === "$$" ? "$$" : "\\]"
  if (first.includes(end, 2)) return false
  const open = ((state.env as OpenFormulaLines).openFormulas ??= new Map())
  const indent = state.blkIndent
  const known = open.get(end)
  const isRead = known && from >= known.from && from < known.to && indent <= known.indent
  let last = isRead ? known.to : from + 1
  while (last < to && state.sCount[last]! >= indent && !lineAt(last).endsWith(end)) last++
  if (last >= to || state.sCount[last]! < indent) {
    open.set(end, { from: isRead ? known.from : from, to: last, indent })
    return false
  }
  if (silent) return true
  const lines = Array.from({ length: last - from + 1 }, (_, index) => lineAt(from + index))
  const tex = lines.join(" ").slice(2, -2).trim()
  state.push("paragraph_open", "p", 1)
  const inline = state.push("inline", "", 0)
  inline.content = `$$${tex}$$`
  inline.children = []
  state.push("paragraph_close", "p", -1)
  state.line = last + 1
  return true
}

/** Some applications write callouts between these two lines, and Markdown in them. Other HTML has none. */
const asideLine: BlockRule = (state, from, _to, silent) => {
  const [line] =
    /^<\/?aside>(?=\s*$)/.exec(
      state.src.slice(state.bMarks[from]! + state.tShift[from]!, state.eMarks[from]),
    ) ?? []
  if (line === undefined || state.sCount[from]! - state.blkIndent >= 4) return false
  if (silent) return true
  state.push("html_block", "", 0).content = line
  state.line = from + 1
  return true
}

interface ContinuedQuotes {
  continuedLines?: number
}

/** Quotes within quotes read a line several times. No text has so many of them. */
const mostReadings = 20

/**
 * Ends a quote at a line without its sign, once far more such lines were read than the text has. The parser reads
 * on to the end of the text for each quote, even if that ends after one line.
 */
const endOfQuote: BlockRule = (state, _from, _to, silent) => {
  if (!silent || state.parentType !== "blockquote") return false
  const env: ContinuedQuotes = state.env
  env.continuedLines = (env.continuedLines ?? 0) + 1
  return env.continuedLines > mostReadings * state.bMarks.length
}

const barInLink = /(\[\[[^[\]|]*[^[\]|\\])\|(?=[^[\]|]*\]\])/g

const cellsOf = (row: string): readonly string[] =>
  row.replace(/^\s*\||(?<!\\)\|\s*$/g, "").split(/(?<!\\)\|/)

/** Whether the line stands between the first row of a table and the others. */
const isDelimiterRow = (row: string): boolean =>
  row.includes("-") && cellsOf(row).every(cell => /^:?-+:?$/.test(cell.trim()))

/** The first line behind a table, by the same signs as the parser's. */
const endOfTable = (state: Parameters<BlockRule>[0], from: number, to: number): number => {
  const { blkIndent, md, sCount } = state
  const beginnings = md.block.ruler.getRules("blockquote")
  const isRow = (line: number): boolean => {
    const indent = sCount[line]! - blkIndent
    return (
      indent >= 0 &&
      indent < 4 &&
      !state.isEmpty(line) &&
      !beginnings.some(begins => begins(state, line, to, true))
    )
  }
  let end = from + 2
  while (end < to && isRow(end)) end++
  return end
}

interface ChangedTables {
  changedTables?: number
}

/** The most tables of a text that are changed, since the whole text is copied for each. */
const mostChanged = 1000

/**
 * Widens the first row of a table to its longest one, whose last cells would otherwise be left out. Bars in
 * links don't end a cell.
 */
const wholeRows: BlockRule = (state, from, to, silent) => {
  const env: ChangedTables = state.env
  const { changedTables: changed = 0 } = env
  if (silent || from + 2 >= to || changed === mostChanged) return false
  const lineAt = (line: number) =>
    state.src.slice(state.bMarks[line]! + state.tShift[line]!, state.eMarks[line])
  if (!lineAt(from).includes("|") || !isDelimiterRow(lineAt(from + 1))) return false
  const rowAt = (line: number) => lineAt(line).replace(barInLink, "$1\\|")
  const width = cellsOf(rowAt(from)).length
  if (width !== cellsOf(rowAt(from + 1)).length) return false
  const rows = Array.from({ length: endOfTable(state, from, to) - from }, (_, at) =>
    rowAt(from + at),
  )
  const missing = rows.reduce((most, row) => Math.max(most, cellsOf(row).length), 0) - width
  if (missing > 100) return false
  const added: string[] = []
  let end = state.src.length
  for (const [index, row] of rows.entries()) {
    const line = from + index
    const cell = missing > 0 ? ["| ", "|-"][index] : undefined
    const whole = cell ? `${row.replace(/(?<!\\)\|\s*$/, "")}${cell.repeat(missing)}|` : row
    if (whole === lineAt(line)) continue
    // The parser reads lines by their places in the text.
    state.bMarks[line] = end + 1 - state.tShift[line]!
    end += 1 + whole.length
    state.eMarks[line] = end
    added.push(`\n${whole}`)
  }
  if (added.length > 0) {
    state.src += added.join("")
    env.changedTables = changed + 1
  }
  return false
}

const anyTag = /<(?=[!?]|\/?([a-z][a-z\d:-]*))/gi

/** Escapes comments, and tags that HTML doesn't have. Those are names such as `Array<Item>`. */
const withKnownTags = (html: string): string =>
  html.replace(anyTag, (bracket, name = "") => (isHtmlElement(name) ? bracket : "&lt;"))

const superscript = (number: string): string =>
  number.replace(/\d/g, digit => "⁰¹²³⁴⁵⁶⁷⁸⁹"[Number(digit)]!)

/** Asterisks in "60*40*30" and "milk*2, eggs*6" stay, as in typed and pasted texts. */
const keepCalculations = (parser: MarkdownIt): void => {
  const State = parser.inline.State
  parser.inline.State = class extends State {
    override scanDelims(start: number, canSplitWord: boolean) {
      const found = super.scanDelims(start, canSplitWord)
      const end = start + found.length
      const isSign =
        found.length === 1 && isBetweenDigits(this.src.charAt(start - 1), this.src.charAt(end))
      return {
        ...found,
        can_open: found.can_open && emphasisBegins(this.src.slice(start, end), this.src, start),
        can_close: found.can_close && !isSign,
      }
    }
  }
}

/** A line that begins with a comment is one of text. Without its end, a comment would hide all lines below it. */
const htmlWithoutRemarks: BlockRule = (state, from, to, silent) =>
  !isRemark(state.src, state.bMarks[from]! + state.tShift[from]!) &&
  htmlBlock(state, from, to, silent)

/** Some programs write the names behind headings by which links lead to them, as in "# Costs {#costs}". */
const readHeadingNames = ({ core }: MarkdownIt): void => {
  core.ruler.after("block", "note_heading_names", ({ tokens }) => {
    for (const [at, token] of tokens.entries()) {
      const text = tokens[at + 1]
      const [written, name] =
        (token.type === "heading_open" && /\s\{#([\w-]+)\}$/.exec(text!.content)) || []
      if (written === undefined) continue
      text!.content = text!.content.slice(0, -written.length)
      token.attrSet("id", name!)
    }
  })
}

/** The name of a file with blanks, up to the bracket behind it. */
const spacedFile = /(?:[^()<>\n]|\([^()<>\n]*\)){1,500}\.\w{2,5}(?=\))/y

/** Some programs leave the blanks in addresses of files, as in "![Boat](my boat.png)". */
const keepSpacedFiles = ({ helpers }: MarkdownIt): void => {
  const { parseLinkDestination } = helpers
  helpers.parseLinkDestination = (text, start, end) => {
    const found = parseLinkDestination(text, start, end)
    if (!found.ok || text[found.pos] !== " ") return found
    spacedFile.lastIndex = start
    const [file] = spacedFile.exec(text) ?? []
    return file === undefined ? found : { ...found, str: file, pos: start + file.length }
  }
}

const createParser = (markup: NoteMarkup): MarkdownIt => {
  const parser = new MarkdownIt({ html: true })
  // Otherwise, what is nested deeper would be left out.
  Object.assign(parser.options, { maxNesting: Number.POSITIVE_INFINITY })
  parser
    .use(cjkFriendly)
    .use(footnotes)
    .use(highlights)
    .use(keepCalculations)
    .use(keepSpacedFiles)
    .use(readHeadingNames)
  // Footnotes stay where they are written.
  parser.core.ruler.disable("footnote_tail")
  parser.inline.ruler.disable("footnote_inline")
  // Addresses are checked later. Those that can't be opened stay readable.
  parser.validateLink = () => true
  parser.normalizeLink = address => address
  parser.inline.ruler.before("escape", "note_formula", formula)
  parser.inline.ruler.before("backticks", "note_apostrophe", apostrophe)
  parser.inline.ruler.before("link", "note_link", noteLink)
  parser.inline.ruler.before("link", "note_embedding", writtenEmbedding)
  parser.inline.ruler.before("link", "note_tag", tag)
  parser.block.ruler.before("fence", "note_formula", formulaLines, {
    alt: ["paragraph", "reference", "blockquote", "list"],
  })
  parser.block.ruler.before("table", "note_table", wholeRows)
  parser.inline.ruler.before("html_inline", "note_remark", remark)
  parser.block.ruler.at("html_block", htmlWithoutRemarks, {
    alt: ["paragraph", "reference", "blockquote"],
  })
  parser.block.ruler.before("html_block", "note_aside", asideLine, {
    alt: ["paragraph", "reference", "blockquote"],
  })
  parser.block.ruler.push("note_end_of_quote", endOfQuote, { alt: ["blockquote"] })
  if (markup === "plain") {
    parser.disable([
      "code",
      "fence",
      "lheading",
      "html_block",
      "note_aside",
      "html_inline",
      "note_remark",
      "escape",
      "entity",
    ])
    parser.disable(["emphasis", "strikethrough", "backticks", "reference"])
  }

  const { rules } = parser.renderer
  const { escapeHtml } = parser.utils
  rules.element = (tokens, at) => {
    const { tag: name } = tokens[at]!
    return `<${name}${parser.renderer.renderAttrs(tokens[at]!)}></${name}>`
  }
  // Each line of a file stays a line: nobody can tell those of a poem from those that a program has broken.
  rules.softbreak = () => "<br>"
  rules.list_item_open = (tokens, at) => {
    const { info, markup } = tokens[at]!
    return info ? `<li value="${info}${markup}">` : "<li>"
  }
  rules.html_inline = (tokens, at) => withKnownTags(tokens[at]!.content)
  rules.html_block = rules.html_inline
  rules.footnote_ref = (tokens, at) => {
    const { id, label } = tokens[at]!.meta
    return `<a href="#fn:${escapeHtml(label)}">${superscript(String(id + 1))}</a>`
  }
  rules.footnote_reference_open = (tokens, at, _options, env) => {
    const { label } = tokens[at]!.meta
    const id = env.footnotes.refs[`:${label}`]
    const name = id < 0 ? label : superscript(String(id + 1))
    return `<note-foot id="fn:${escapeHtml(label)}" name="${escapeHtml(name)}">`
  }
  rules.footnote_reference_close = () => "</note-foot>"
  return parser
}

const parsers = new Map<NoteMarkup, MarkdownIt>()

const parserFor = (markup: NoteMarkup): MarkdownIt => {
  const parser = parsers.get(markup) ?? createParser(markup)
  parsers.set(markup, parser)
  return parser
}

/** A line of Markdown without its markup. */
export const lineText = (line: string): string =>
  (parserFor("markdown").parseInline(line, {})[0]?.children ?? [])
    .map(token => token.attrGet("label") ?? token.attrGet("title") ?? token.content)
    .join("")
    .trim()

interface Reference {
  readonly href: string
  readonly title: string
}

/** Writes the note as HTML. Addresses that are written down for links stand at the end. */
export const markdownToHtml = (text: string, markup: NoteMarkup): string => {
  const parser = parserFor(markup)
  const env: { references?: Readonly<Record<string, Reference>> } = {}
  const html = parser.render(withNestedLists(text, markup === "plain"), env)
  const { escapeHtml } = parser.utils
  const addresses = Object.values(env.references ?? {}).map(
    ({ href, title }) =>
      `<note-address href="${escapeHtml(href)}" title="${escapeHtml(title)}"></note-address>`,
  )
  return html + addresses.join("")
}
