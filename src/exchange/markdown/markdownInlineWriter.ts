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

/** What the writers of Markdown and HTML have to know about the things that a content names. */
export interface MarkdownOptions {
  /** The title to write for a linked object. */
  readonly objectTitle: (objectId: string) => string
  /** Written for a link to an object instead of its title. */
  readonly objectLink?: (attrs: WikiLinkAttrs) => string
  /** Links to tags are written as tags. */
  readonly isTag?: (objectId: string) => boolean
  /** Written for a block reference instead of its id. */
  readonly blockRef?: (blockId: string) => string
  /** The name of an uploaded file beside the text; its id, unless told otherwise. */
  readonly fileName?: (assetId: string) => string
  /** Written as the address of every uploaded image, where the files don't come along. */
  readonly localImage?: string
  readonly localFile?: string
  /** An uploaded image as an address that needs no file: only HTML can hold one, and only small ones. */
  readonly imageData?: (assetId: string) => string | null
  /** The word for "diagram": drawings are then written as the text that they hold. */
  readonly diagram?: string
  /**
   * A file is read by other programs, so whatever they would take for markup has a backslash. What is
   * copied is for people, too, who want to see few of them.
   */
  readonly isFile?: boolean
}

export const plainMarkdown: MarkdownOptions = { objectTitle: id => id }

const signs = /[\\*`~]/g

/** Also emphasis, highlights, HTML, characters by name, links, and tags. A picture that is missing here stays one. */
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

/** Formulas stay as they are: in other programs too, a backslash in them belongs to TeX. */
export const escapeMarkdown = (text: string, { isFile = false }: MarkdownOptions): string => {
  let at = 0
  return splitMath(text)
    .map(piece => {
      const source = text.slice(at, (at += "tex" in piece ? piece.rawLength : piece.text.length))
      return "tex" in piece && readFormula(source) === source ? source : escapeSigns(source, isFile)
    })
    .join("")
}

/** Inside the text of a link, a bracket would end it. */
export const escapeBrackets = (text: string): string =>
  text.replace(/\\.|[[\]]/g, sign => (sign.length > 1 ? sign : `\\${sign}`))

/** Longer than any run of backticks in the code. */
export const codeFence = (code: string, shortest: number): string =>
  "`".repeat(
    (code.match(/`+/g) ?? []).reduce((length, run) => Math.max(length, run.length + 1), shortest),
  )

const markdownCodeSpan = (text: string): string => {
  const fence = codeFence(text, 1)
  // The reader takes away one blank at both ends, and a backtick must not touch the fence.
  const isPadded =
    /^`|`$/.test(text) || (text.startsWith(" ") && text.endsWith(" ") && /[^ ]/.test(text))
  return isPadded ? `${fence} ${text} ${fence}` : fence + text + fence
}

const has = (node: InlineNode, type: InlineMark["type"]): boolean =>
  Boolean(node.marks?.some(mark => mark.type === type))

/**
 * Neighbours with the same emphasis and address are written between one pair of delimiters: those of
 * "*a**b*" would run together.
 */
interface StyledRun {
  /** The opening delimiters, the outermost first. Reversed, they are the closing ones. */
  readonly delimiters: string
  readonly href: string | null
  readonly nodes: InlineNode[]
}

const styledRuns = (nodes: readonly InlineNode[]): StyledRun[] => {
  const runs: StyledRun[] = []
  for (const node of nodes) {
    const isStyled = node.type === "text" || node.type === "wikiLink"
    const delimiter = (type: InlineMark["type"], text: string) =>
      isStyled && has(node, type) ? text : ""
    const delimiters =
      delimiter("strike", "~~") + delimiter("bold", "**") + delimiter("italic", "*")
    const address = linkHref(node)
    const href = isOpenableHref(address) ? address : null
    const last = runs.at(-1)
    if (last?.delimiters === delimiters && last.href === href) last.nodes.push(node)
    else runs.push({ delimiters, href, nodes: [node] })
  }
  return runs
}

/** Punctuation that no markup consists of. */
const plainMarks = "[^\\P{P}\\\\`*_~[\\]#&]"
const marksBefore = new RegExp(`^${plainMarks}+`, "u")
const marksAfter = new RegExp(`(?<!${plainMarks})${plainMarks}+$`, "u")
const letter = /[\p{L}\p{N}]/u

/**
 * Elsewhere no emphasis ends between a punctuation mark and a letter, nor begins there, as in
 * "**注意：**请看" and "说**“好”**": such marks stand outside of it.
 */
const emphasizedCore = (text: string, { nodes }: StyledRun, before: string, after: string) => {
  const isText = (node: InlineNode | undefined) => node?.type === "text" && !has(node, "code")
  let core = text.trim()
  if (letter.test(after) && text.endsWith(core) && isText(nodes.at(-1)))
    core = core.replace(marksAfter, "")
  if (letter.test(before) && !/^\s/.test(text) && isText(nodes[0]))
    core = core.replace(marksBefore, "")
  return core
}

/** `before` and `after` are the characters around it in a file, and empty elsewhere. */
const writeStyle = (text: string, run: StyledRun, before: string, after: string): string => {
  const { delimiters, href } = run
  const core = delimiters ? emphasizedCore(text, run, before, after) : text
  if (!core) return text
  const start = text.indexOf(core)
  const marked = delimiters + core + [...delimiters].reverse().join("")
  const linked = href === null ? marked : `[${marked}](${escapeMarkdownHref(href)})`
  return text.slice(0, start) + linked + text.slice(start + core.length)
}

const writeRun = (
  nodes: readonly InlineNode[],
  indent: string,
  options: MarkdownOptions,
): string => {
  /** `before` and `after` are the characters around, which tell whether a tag can be a word. */
  const writeNode = (
    node: InlineNode,
    before: string,
    after: string,
    isLinked: boolean,
  ): string => {
    if (node.type === "hardBreak") return `\n${indent}`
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
  let written = ""
  let before = ""
  const runs = styledRuns(nodes)
  for (const [index, run] of runs.entries()) {
    let text = ""
    // Delimiters, like all markup, are characters at which a tag ends and may begin.
    if (run.delimiters || run.href !== null) before = ""
    run.nodes.forEach((node, index) => {
      const next = run.nodes[index + 1]
      const isWord = next?.type === "text" && !has(next, "code")
      const after = isWord ? next.text.charAt(0) : ""
      const piece = writeNode(node, before, after, run.href !== null)
      text += piece
      before = piece.slice(-1) || before
    })
    if (run.delimiters || run.href !== null) before = ""
    const next = runs[index + 1]
    const goesOn = options.isFile && next && !next.delimiters && next.href === null
    const [first] = goesOn ? next.nodes : []
    const after = first?.type === "text" && !has(first, "code") ? first.text.charAt(0) : ""
    const isInWord = options.isFile && run.href === null
    written += writeStyle(text, run, isInWord ? written.slice(-1) : "", isInWord ? after : "")
  }
  return written
}

/** `indent` goes before every further line, so that all lines stay in one list item. */
export const inlineToMarkdown = (
  content: InlineContent,
  indent = "",
  options: MarkdownOptions = plainMarkdown,
): string => {
  // Marks without a Markdown form would only keep neighbours apart.
  const written = joinContent(content.map(node => withoutMarks(node, "underline", "textColor")))
  return splitHighlightRuns(written)
    .map(({ highlight, nodes }) => {
      const text = writeRun(nodes, indent, options)
      return highlight ? `==${text}==` : text
    })
    .join("")
}
