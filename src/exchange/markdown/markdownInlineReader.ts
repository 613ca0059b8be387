import { joinContent } from "#model/content/contentText.ts"
import type {
  InlineContent,
  InlineMark,
  InlineNode,
  WikiLinkAttrs,
} from "#model/content/inlineContent.ts"
import { schemeOf } from "#model/links/fileLinks.ts"
import { mostRuns } from "./drawingLimits.ts"
import {
  type Emphasis,
  EmphasisPairs,
  type EmphasisPiece,
  emphasisBegins,
  isPartOfWords,
} from "./emphasis.ts"
import { bracketFormulaAt, formulaAt, readFormula } from "./formulas.ts"
import { withMarks } from "./markRuns.ts"
import {
  addressStops,
  linkifyText,
  type MarkdownLink,
  markdownLinkFinder,
  openableHref,
  parseTypedTag,
  parseWikiLinkSyntax,
} from "./textScanners.ts"

// Code spans

interface CodeSpan {
  readonly text: string
  readonly length: number
}

const codeText = (source: string): string => {
  const text = source.replace(/\r\n?|\n/g, " ")
  const isPadded = text.startsWith(" ") && text.endsWith(" ") && /[^ ]/.test(text)
  return isPadded ? text.slice(1, -1) : text
}

/** The places of all runs of backticks, by the length of the run. The last place comes first. */
const backtickRuns = (text: string): Map<number, number[]> => {
  const runs = new Map<number, number[]>()
  for (const { 0: run, index } of text.matchAll(/`+/g)) {
    const places = runs.get(run.length)
    if (places) places.push(index)
    else runs.set(run.length, [index])
  }
  for (const places of runs.values()) places.reverse()
  return runs
}

/** Finds the code spans of a text. Must be called with ascending places. */
const codeSpanFinder = (text: string): ((at: number) => CodeSpan | null) => {
  let runs: Map<number, number[]> | null = null
  return at => {
    let from = at
    while (text[from] === "`") from++
    if (from === at) return null
    runs ??= backtickRuns(text)
    const places = runs.get(from - at)
    while (places?.length && places.at(-1)! < from) places.pop()
    const end = places?.at(-1)
    return end === undefined
      ? null
      : { text: codeText(text.slice(from, end)), length: end + from - at - at }
  }
}

/** The code span at the start of the text. */
export const parseCodeSpan = (text: string): CodeSpan | null => codeSpanFinder(text)(0)

// Content

interface MarkdownReadOptions {
  /** Whether "#word" and "#[[title]]" are read as tags. */
  readonly tags?: boolean
}

/** A piece whose marks are known only once all emphasis around it has been paired. */
interface MarkedPiece {
  readonly nodes: (marks: readonly InlineMark[]) => InlineContent
}

type Piece = MarkedPiece | EmphasisPiece

/** Lines without any of these signs are plain text, as most lines are. */
const anyMarkup = /[\\#[(`*_=~]/

/** A stretch of text in which no markup can begin. */
const plainRun = /[^\\#[(`*_~=:$\n]+/y
/**
 * A backslash and the sign that it escapes. Signs that need no escape keep their backslash, as in "find \(
 * -empty \) -exec rm {} \;". A backslash before a dot belongs to a path or a pattern, as in "me\.ssh" and
 * "\d\.\d", unless it keeps "1\. May" from being a list.
 */
const escaped = /\\(?!(?<!\d\\)\.|\.\S)([!-$&'*+.:<->@[-`{-~-]|(?<=^\d{1,9}\\)\))/y
/**
 * A Windows path from its first backslash on, as in "C:\_old" and "\\server\share". Its backslashes are
 * text. In paths that our own writer has exported they are doubled.
 */
const windowsPath =
  /(?:(?<=(?<!\w)[a-z]:)|\\\\[\w.-]+(?!\\[_&=#]))\\(?![\s\\*`~[\]<])[^\s<>"`，。；！？、]*/iy
const blockRef = /\(\(([\da-f-]{8,})\)\)/iy
const backticks = /`+/y
const delimiterRun = /\*+|__+|~~+|==+/y
/** The rest of an address, from the colon after its scheme. */
const addressRest = new RegExp(`://[^${addressStops}]*`, "y")

const matchAt = (pattern: RegExp, text: string, at: number): RegExpExecArray | null => {
  pattern.lastIndex = at
  return pattern.exec(text)
}

const isLink = (mark: InlineMark): boolean => mark.type === "link"

/** A link to an object of which only the title is known yet. Such a link can't be part of a web link. */
const placeholder =
  (attrs: Omit<WikiLinkAttrs, "id">): MarkedPiece["nodes"] =>
  marks => [
    withMarks(
      { type: "wikiLink", attrs: { id: "", ...attrs } },
      marks.filter(mark => !isLink(mark)),
    ),
  ]

/**
 * Whether a link leads to a file beside the text, as in "[guide](docs/guide.md)" and "[licence](LICENSE)".
 * "list[0](x)" is code.
 */
const isRelative = (href: string, before: string): boolean =>
  !schemeOf(href) && (/[./#?]/.test(href) || (/^[!-~]+$/.test(href) && !/\w/.test(before)))

/** The text of a link. A link or picture whose address can't be opened stays as it was written. */
const linkNodes = (link: MarkdownLink, source: string, before: string): MarkedPiece["nodes"] => {
  const isKept = before !== "!" && isRelative(link.href, before)
  const href = openableHref(link.href) ?? (isKept ? link.href : null)
  return marks =>
    href === null
      ? [withMarks({ type: "text", text: source }, marks)]
      : markdownToInline(link.text, [...marks, { type: "link", attrs: { href } }])
}

const codeNodes =
  ({ text }: CodeSpan): MarkedPiece["nodes"] =>
  marks =>
    text ? [{ type: "text", text, marks: [...marks, { type: "code" }] }] : []

/** Cuts a text into plain text, links, code and emphasis, from left to right. */
class PieceReader {
  readonly pieces: Piece[] = []
  readonly #text: string
  readonly #tags: boolean
  readonly #emphasis = new EmphasisPairs<MarkedPiece>(this.pieces)
  readonly #linkAt: ReturnType<typeof markdownLinkFinder> | null
  readonly #codeAt: ReturnType<typeof codeSpanFinder>
  /** The end of the last bare address. Signs inside an address aren't markup. */
  #addressEnd = 0
  /** The end of the last Windows path. Its backslashes escape nothing. */
  #pathEnd = 0

  constructor(text: string, isLinked: boolean, tags: boolean) {
    this.#text = text
    this.#tags = tags
    this.#linkAt = isLinked ? null : markdownLinkFinder(text)
    this.#codeAt = codeSpanFinder(text)
    for (let at = 0; at < text.length; ) {
      const plain = matchAt(plainRun, text, at)?.[0]
      at += plain ? this.#addText(plain) : this.#readMarkup(at) || this.#addText(text[at]!)
    }
  }

  #addText(text: string): number {
    this.pieces.push({ text })
    return text.length
  }

  #addNodes(nodes: MarkedPiece["nodes"], length: number): number {
    this.pieces.push({ nodes })
    return length
  }

  /** Adds the markup that begins here and returns its length, or 0 if there is none. */
  #readMarkup(at: number): number {
    switch (this.#text[at]) {
      case "\\":
        return this.#readEscape(at)
      case "#":
        return this.#readTag(at)
      case "[":
        return this.#readLink(at)
      case "(":
        return this.#readBlockRef(at)
      case "`":
        return this.#readCode(at)
      case "$":
        return this.#readFormula(at)
      case ":":
        return this.#passAddress(at)
      case "\n":
        this.#emphasis.endLine()
        return 0
      default:
        return this.#readDelimiter(at)
    }
  }

  #readEscape(at: number): number {
    const path = at < this.#pathEnd ? null : matchAt(windowsPath, this.#text, at)
    if (path) this.#addressEnd = this.#pathEnd = at + path[0].length
    if (at < this.#pathEnd) return 0
    const written = this.#linkAt && bracketFormulaAt(this.#text, at)
    if (written) {
      this.#addText(written.formula)
      return written.length
    }
    const character = matchAt(escaped, this.#text, at)?.[1]
    return character ? this.#addText(character) + 1 : 0
  }

  #readTag(at: number): number {
    if (!this.#tags || at < this.#addressEnd) return 0
    const tag = parseTypedTag(this.#text, this.#text[at - 1], at)
    if (!tag) return 0
    const { title, bare, length } = tag
    return this.#addNodes(placeholder({ title, tag: bare ? "bare" : "explicit" }), length)
  }

  #readLink(at: number): number {
    // A blank behind the brackets makes them text, as in `if [[ -f .env ]]`.
    const isText = /\s/.test(this.#text.charAt(at + 2))
    const wikiLink = isText ? null : parseWikiLinkSyntax(this.#text, at)
    if (wikiLink) {
      const { length, ...attrs } = wikiLink
      return this.#addNodes(placeholder(attrs), length)
    }
    const link = this.#linkAt?.(at)
    if (!link) return 0
    const source = this.#text.slice(at, at + link.length)
    return this.#addNodes(linkNodes(link, source, this.#text.charAt(at - 1)), link.length)
  }

  #readBlockRef(at: number): number {
    const [source = "", id = ""] = matchAt(blockRef, this.#text, at) ?? []
    return id ? this.#addNodes(() => [{ type: "blockRef", attrs: { id } }], source.length) : 0
  }

  #readCode(at: number): number {
    const code = isPartOfWords("`", this.#text, at) ? null : this.#codeAt(at)
    return code
      ? this.#addNodes(codeNodes(code), code.length)
      : this.#addText(matchAt(backticks, this.#text, at)![0])
  }

  #readFormula(at: number): number {
    const { rawLength } = formulaAt(this.#text, at) ?? { rawLength: 0 }
    const source = this.#text.slice(at, at + rawLength)
    const formula = source && readFormula(source)
    if (!formula) return 0
    this.#addText(formula)
    return rawLength
  }

  #passAddress(at: number): number {
    if (at >= this.#addressEnd) {
      this.#addressEnd = at + (matchAt(addressRest, this.#text, at)?.[0].length ?? 0)
    }
    return 0
  }

  #readDelimiter(at: number): number {
    const run = matchAt(delimiterRun, this.#text, at)?.[0]
    if (!run) return 0
    const [before, after] = [this.#text.charAt(at - 1), this.#text.charAt(at + run.length)]
    // Emphasis can end inside an address but not begin there, except behind a Chinese character: Chinese
    // text can follow an address without a blank.
    const isBehind = at >= this.#addressEnd || /^\p{Script=Han}[*~=]{2}$/u.test(before + run)
    const canOpen = isBehind && emphasisBegins(run, this.#text, at)
    this.#emphasis.take(run, before, after, canOpen)
    return run.length
  }
}

/** Reads a paragraph of Markdown. Links to objects have titles, and get ids by `resolveLinkTitles`. */
export const markdownToInline = (
  text: string,
  marks: readonly InlineMark[] = [],
  { tags = false }: MarkdownReadOptions = {},
): InlineContent => {
  if (!anyMarkup.test(text)) return linkifyText(text, marks)
  const nodes: InlineNode[] = []
  const active: Emphasis[] = []
  let current = marks
  let buffer = ""
  const add = (content: InlineContent): void => {
    for (const node of content) nodes.push(node)
  }
  const flush = (): void => {
    add(linkifyText(buffer, current))
    buffer = ""
  }
  for (const piece of new PieceReader(text, marks.some(isLink), tags).pieces) {
    if ("text" in piece) {
      buffer += piece.text
      continue
    }
    flush()
    if ("nodes" in piece) add(piece.nodes(current))
    else {
      if ("begins" in piece) active.push(piece.begins)
      else active.splice(active.lastIndexOf(piece.ends), 1)
      const added = [...new Set(active)].filter(type => !marks.some(mark => mark.type === type))
      current = [...marks, ...added.map(type => ({ type }))]
    }
  }
  flush()
  return nodes.length > mostRuns ? [withMarks({ type: "text", text }, marks)] : joinContent(nodes)
}
