import { joinContent } from "#model/content/contentText.ts"
import type {
  InlineContent,
  InlineMark,
  InlineNode,
  WikiLinkAttrs,
} from "#model/content/inlineContent.ts"
import { schemeOf } from "#model/links/fileLinks.ts"
import { mostRuns } from "./drawingLimits.ts"
import { type Emphasis, EmphasisPairs, type EmphasisPiece, emphasisBegins } from "./emphasis.ts"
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

/** The places of all runs of backticks by their length, the last one first. */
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

/** Finds the code spans of one text. The places asked for must not go back. */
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

/** A code span at the start of a text. */
export const parseCodeSpan = (text: string): CodeSpan | null => codeSpanFinder(text)(0)

// Content

interface MarkdownReadOptions {
  /** Read "#word" and "#[[title]]" as tags. */
  readonly tags?: boolean
}

/** Nodes whose marks are known only when all emphasis around them is. */
interface MarkedPiece {
  readonly nodes: (marks: readonly InlineMark[]) => InlineContent
}

type Piece = MarkedPiece | EmphasisPiece

/** Most lines have none of these. */
const anyMarkup = /[\\#[(`*_=~]/

/** A text in which nothing else can begin. */
const plainRun = /[^\\#[(`*_~=:$\n]+/y
/**
 * Signs that nobody has to escape keep their backslash, as in "find \( -empty \) -exec rm {} \;". Before a
 * dot it belongs to a path or a pattern, as in "me\.ssh" and "\d\.\d", unless it keeps "1\. May" from being
 * a list, as it does in "1\) May".
 */
const escaped = /\\(?!(?<!\d\\)\.|\.\S)([!-$&'*+.:<->@[-`{-~-]|(?<=^\d{1,9}\\)\))/y
/** From the first backslash on, in "C:\_old" and "\\server\share". Our own writer doubles each. */
const windowsPath =
  /(?:(?<=(?<!\w)[a-z]:)|\\\\[\w.-]+(?!\\[_&=#]))\\(?![\s\\*`~[\]<])[^\s<>"`，。；！？、]*/iy
const blockRef = /\(\(([\da-f-]{8,})\)\)/iy
const backticks = /`+/y
const delimiterRun = /\*+|__+|~~+|==+/y
/** From the colon on. */
const addressRest = new RegExp(`://[^${addressStops}]*`, "y")

const matchAt = (pattern: RegExp, text: string, at: number): RegExpExecArray | null => {
  pattern.lastIndex = at
  return pattern.exec(text)
}

const isLink = (mark: InlineMark): boolean => mark.type === "link"

/** A link to an object that is known by its title only; a chip is never part of another link. */
const placeholder =
  (attrs: Omit<WikiLinkAttrs, "id">): MarkedPiece["nodes"] =>
  marks => [
    withMarks(
      { type: "wikiLink", attrs: { id: "", ...attrs } },
      marks.filter(mark => !isLink(mark)),
    ),
  ]

/** Of "[guide](docs/guide.md)" and "[licence](LICENSE)" the text remains, but "list[0](x)" is code. */
const isRelative = (href: string, before: string): boolean =>
  !schemeOf(href) && (/[./#?]/.test(href) || (/^[!-~]+$/.test(href) && !/\w/.test(before)))

/** What leads nowhere stays as it was written, also a picture that isn't on the web. */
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

/** Cuts a text into pieces, from left to right. */
class PieceReader {
  readonly pieces: Piece[] = []
  readonly #text: string
  readonly #tags: boolean
  readonly #emphasis = new EmphasisPairs<MarkedPiece>(this.pieces)
  readonly #linkAt: ReturnType<typeof markdownLinkFinder> | null
  readonly #codeAt: ReturnType<typeof codeSpanFinder>
  /** Where the last bare address ends. It may hold characters that have a meaning elsewhere. */
  #addressEnd = 0
  /** Where the last path ends. Its backslashes escape nothing. */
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

  /** The length of the markup that begins here; 0 when there is none. */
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
        return this.#noteAddress(at)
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
    // "[[ " is text, as it is for who types it: `if [[ -f .env ]]`.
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
    const code = this.#codeAt(at)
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

  #noteAddress(at: number): number {
    if (at >= this.#addressEnd) {
      this.#addressEnd = at + (matchAt(addressRest, this.#text, at)?.[0].length ?? 0)
    }
    return 0
  }

  #readDelimiter(at: number): number {
    const run = matchAt(delimiterRun, this.#text, at)?.[0]
    if (!run) return 0
    const [before, after] = [this.#text.charAt(at - 1), this.#text.charAt(at + run.length)]
    // Emphasis can end in an address but not begin there. Chinese goes on behind one without a blank.
    const isBehind = at >= this.#addressEnd || /^\p{Script=Han}[*~=]{2}$/u.test(before + run)
    const canOpen = isBehind && emphasisBegins(run, this.#text, at)
    this.#emphasis.take(run, before, after, canOpen)
    return run.length
  }
}

/** Reads one paragraph of Markdown. Links to objects come out by title, for `resolveLinkTitles`. */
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
