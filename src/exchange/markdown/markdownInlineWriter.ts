import {
  isTagGlue,
  isTagStop,
  joinContent,
  tagMarkup,
  wikiLinkMarkup,
} from "#model/content/contentText.ts"
import type {
  InlineContent,
  InlineMark,
  InlineNode,
  WikiLinkAttrs,
} from "#model/content/inlineContent.ts"
import { escapeMarkdownHref, isOpenableHref } from "#model/links/fileLinks.ts"
import { readFormula, splitMath } from "./formulas.ts"
import { linkHref } from "./linkRuns.ts"
import { splitHighlightRuns, withoutMarks } from "./markRuns.ts"

/** How the writers of Markdown and HTML name linked notes, blocks and files. */
export interface MarkdownOptions {
  /** The title of a linked object. */
  readonly objectTitle: (objectId: string) => string
  /** Writes a link to an object. Without it, links are written as `[[title]]`. */
  readonly objectLink?: (attrs: WikiLinkAttrs) => string
  /** Whether an object is a tag. Links to tags are written as tags. */
  readonly isTag?: (objectId: string) => boolean
  /** The address to write for that of a link. Without it, it stays. */
  readonly address?: (href: string) => string
  /** Writes a reference to a block. Without it, references are written with the block's id. */
  readonly blockRef?: (blockId: string) => string
  /** The path from the note to the folder of the uploaded files, which is `assets` otherwise. */
  readonly assetFolder?: string
  /** The name of an uploaded file in that folder. Without it, files are named by their id. */
  readonly fileName?: (assetId: string) => string
  /** The address of all uploaded images, for copies without the files. */
  readonly localImage?: string
  readonly localFile?: string
  /** An uploaded image as a data address, or null if it is too large. Only used for HTML. */
  readonly imageData?: (assetId: string) => string | null
  /** The word for "diagram". If it is given, diagrams are written as the texts in them. */
  readonly diagram?: string
  /**
   * True for exported files: every sign that other programs could take for markup gets a backslash. Copied
   * text is also read by people and has as few of them as possible.
   */
  readonly isFile?: boolean
}

export const plainMarkdown: MarkdownOptions = { objectTitle: id => id }

const signs = /[\\*`~]/g

/**
 * Further signs that are markup in other programs: emphasis, highlights, HTML, named characters, links and
 * tags. Pictures keep their markup, also if this library lacks the file.
 */
const fileSigns =
  /[\\*`~]|(?<![a-z\d])_|_(?![a-z\d])|(?<![\s=])={2,}|(?<!=)={2,}(?![\s=])|<(?=[a-z/!?])|&(?=#?\w+;)|\[(?=\[|[^\]]{0,300}\]\(https?:)|(?<!!)\[(?=[^\]]{0,300}\]\()|#/gi

const escapeFileSign = (sign: string, at: number, text: string): string => {
  const after = text.slice(at + 1, at + 12)
  const isText =
    isTagGlue(text.charAt(at - 1)) || isTagStop(after.charAt(0) || " ") || /^\d+\b/.test(after)
  return sign === "#" && isText ? sign : sign.replace(/./g, "\\$&")
}

const escapeSigns = (text: string, isFile: boolean): string =>
  isFile ? text.replace(fileSigns, escapeFileSign) : text.replace(signs, "\\$&")

/** Escapes the signs of markup in a text. Formulas stay, since a backslash in them belongs to TeX. */
export const escapeMarkdown = (text: string, { isFile = false }: MarkdownOptions): string => {
  let at = 0
  return splitMath(text)
    .map(piece => {
      const source = text.slice(at, (at += "tex" in piece ? piece.rawLength : piece.text.length))
      return "tex" in piece && readFormula(source) === source ? source : escapeSigns(source, isFile)
    })
    .join("")
}

/** Escapes the brackets in a link's text, which would end it. */
export const escapeBrackets = (text: string): string =>
  text.replace(/\\.|[[\]]/g, sign => (sign.length > 1 ? sign : `\\${sign}`))

/** A fence of backticks that is longer than any run of backticks in the code. */
export const codeFence = (code: string, shortest: number): string =>
  "`".repeat(
    (code.match(/`+/g) ?? []).reduce((length, run) => Math.max(length, run.length + 1), shortest),
  )

const markdownCodeSpan = (text: string): string => {
  const fence = codeFence(text, 1)
  // The reader drops one blank at both ends, and a backtick must not touch the fence.
  const isPadded =
    /^`|`$/.test(text) || (text.startsWith(" ") && text.endsWith(" ") && /[^ ]/.test(text))
  return isPadded ? `${fence} ${text} ${fence}` : fence + text + fence
}

const has = (node: InlineNode, type: InlineMark["type"]): boolean =>
  Boolean(node.marks?.some(mark => mark.type === type))

/** Neighbours with the same emphasis and address. */
interface StyledRun {
  /** The delimiters of its emphasis, the outermost first. */
  readonly delimiters: readonly string[]
  readonly href: string | null
  readonly nodes: InlineNode[]
  text: string
}

const delimitersOf = (node: InlineNode): string[] => {
  if (node.type !== "text" && node.type !== "wikiLink") return []
  const delimiters = { strike: "~~", bold: "**", italic: "*" } as const
  return (["strike", "bold", "italic"] as const)
    .filter(type => has(node, type))
    .map(type => delimiters[type])
}

const styledRuns = (nodes: readonly InlineNode[]): StyledRun[] => {
  const runs: StyledRun[] = []
  for (const node of nodes) {
    const delimiters = delimitersOf(node)
    const address = linkHref(node)
    const href = isOpenableHref(address) ? address : null
    const last = runs.at(-1)
    if (last?.delimiters.join() === delimiters.join() && last.href === href) last.nodes.push(node)
    else runs.push({ delimiters, href, nodes: [node], text: "" })
  }
  return runs
}

/** Punctuation that has no meaning in Markdown. */
const plainMarks = "[^\\P{P}\\\\`*_~[\\]#&]"
const marksBefore = new RegExp(`^${plainMarks}+`, "u")
const marksAfter = new RegExp(`(?<!${plainMarks})${plainMarks}+$`, "u")
const letter = /[\p{L}\p{N}]/u

/**
 * The part of a text that can be emphasized. In other programs emphasis can't end between a punctuation
 * mark and a letter, nor begin there, so in "注意：请看" the colon stays outside: "**注意**：请看".
 */
const emphasizedCore = (
  text: string,
  runs: readonly StyledRun[],
  before: string,
  after: string,
): string => {
  const isText = (node: InlineNode | undefined) => node?.type === "text" && !has(node, "code")
  let core = text.trim()
  if (letter.test(after) && text.endsWith(core) && isText(runs.at(-1)!.nodes.at(-1)))
    core = core.replace(marksAfter, "")
  if (letter.test(before) && !/^\s/.test(text) && isText(runs[0]!.nodes[0]))
    core = core.replace(marksBefore, "")
  return core
}

const isPlain = ({ delimiters, href }: StyledRun): boolean =>
  delimiters.length === 0 && href === null

/** How many runs from a place on have the delimiter. */
const lengthOf = (runs: readonly StyledRun[], from: number, delimiter: string): number => {
  let end = from
  while (runs[end]?.delimiters.includes(delimiter)) end++
  return end - from
}

/**
 * Writes neighbours with one pair of delimiters where they share an emphasis, and with those of a part of
 * them inside: the delimiters of "*a**b*" would be read as others. `before` and `after` are the characters
 * next to the runs in an exported file, and empty otherwise.
 */
const writeEmphasis = (
  runs: readonly StyledRun[],
  before: string,
  after: string,
  options: MarkdownOptions,
): string => {
  let written = ""
  /** The last character of `written`, which would be slow to read from a growing text. */
  let last = before
  const write = (text: string) => {
    written += text
    last = text.slice(-1) || last
  }
  for (let at = 0; at < runs.length; ) {
    const run = runs[at]!
    const [delimiter] = run.delimiters.toSorted(
      (a, b) => lengthOf(runs, at, b) - lengthOf(runs, at, a),
    )
    if (delimiter === undefined) {
      write(run.text)
      at++
      continue
    }
    const end = at + lengthOf(runs, at, delimiter)
    const group = runs.slice(at, end)
    const next = runs[end]
    const [first] = next && isPlain(next) ? next.nodes : []
    const nextText = first?.type === "text" && !has(first, "code") ? first.text.charAt(0) : ""
    const [left, right] = options.isFile ? [last, next ? nextText : after] : ["", ""]
    const inner = group.map(each => ({
      ...each,
      delimiters: each.delimiters.filter(other => other !== delimiter),
    }))
    const text = writeEmphasis(inner, left, right, options)
    const core = emphasizedCore(text, group, left, right)
    write(core ? text.replace(core, () => delimiter + core + delimiter) : text)
    at = end
  }
  return written
}

const writeLink = (
  runs: readonly StyledRun[],
  href: string,
  { address = target => target, ...options }: MarkdownOptions,
): string => {
  const text = writeEmphasis(runs, "", "", options)
  const core = runs.some(({ delimiters }) => delimiters.length > 0) ? text.trim() : text
  return text.replace(core, () => `[${core}](${escapeMarkdownHref(address(href))})`)
}

const writeRun = (
  nodes: readonly InlineNode[],
  indent: string,
  options: MarkdownOptions,
): string => {
  /**
   * `before` and `after` are the characters next to the node. They decide whether a tag needs brackets.
   */
  const writeNode = (
    node: InlineNode,
    before: string,
    after: string,
    isLinked: boolean,
  ): string => {
    // Most other programs show a line break only behind two blanks.
    if (node.type === "hardBreak") return `${options.isFile ? "  " : ""}\n${indent}`
    if (node.type === "blockRef") return options.blockRef?.(node.attrs.id) ?? `((${node.attrs.id}))`
    if (node.type === "wikiLink") {
      const { id } = node.attrs
      if (id && options.isTag?.(id)) return tagMarkup(options.objectTitle(id), before, after)
      return options.objectLink?.(node.attrs) ?? wikiLinkMarkup(node.attrs, options.objectTitle)
    }
    if (has(node, "code")) return markdownCodeSpan(node.text)
    const text = escapeMarkdown(node.text, options)
    return isLinked ? escapeBrackets(text) : text
  }
  let before = ""
  const runs = styledRuns(nodes)
  for (const run of runs) {
    // A tag may stand directly beside delimiters, as beside all markup.
    if (!isPlain(run)) before = ""
    run.nodes.forEach((node, index) => {
      const next = run.nodes[index + 1]
      const isWord = next?.type === "text" && !has(next, "code")
      const after = isWord ? next.text.charAt(0) : ""
      const piece = writeNode(node, before, after, run.href !== null)
      run.text += piece
      before = piece.slice(-1) || before
    })
    if (!isPlain(run)) before = ""
  }
  let written = ""
  let last = ""
  for (let at = 0; at < runs.length; ) {
    const { href } = runs[at]!
    let end = at + 1
    while (runs[end]?.href === href) end++
    const group = runs.slice(at, end)
    const text =
      href === null ? writeEmphasis(group, last, "", options) : writeLink(group, href, options)
    written += text
    last = text.slice(-1) || last
    at = end
  }
  return written
}

/** `indent` is put before every further line, so that all lines stay in one list item. */
export const inlineToMarkdown = (
  content: InlineContent,
  indent = "",
  options: MarkdownOptions = plainMarkdown,
): string => {
  // Marks that Markdown lacks are dropped first, so that the texts beside them can share delimiters.
  const written = joinContent(content.map(node => withoutMarks(node, "underline", "textColor")))
  return splitHighlightRuns(written)
    .map(({ highlight, nodes }) => {
      const text = writeRun(nodes, indent, options)
      return highlight ? `==${text}==` : text
    })
    .join("")
}
