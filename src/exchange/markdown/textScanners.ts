/**
 * Finds links, wiki links and tags in plain text. Pasted text can be one line of many megabytes, so the
 * time of each scan must grow no faster than the text.
 */
import { isTagGlue, isTagStop } from "#model/content/contentText.ts"
import type { InlineContent, InlineMark, InlineNode } from "#model/content/inlineContent.ts"
import { isOpenableHref, normalizeLinkInput } from "#model/links/fileLinks.ts"
import { findBareAddresses } from "./bareAddresses.ts"
import { mostRuns } from "./drawingLimits.ts"
import { withMarks } from "./markRuns.ts"

interface FoundLink {
  readonly start: number
  readonly end: number
  readonly href: string
}

// Bare addresses

/** The characters that end an address, as the inside of a character class. */
export const addressStops = '\\s<>"`，。；！？、（）【】「」“”'

const schemeRun = new RegExp(`(?<![a-z\\d+.-])[a-z][a-z\\d+.-]*:[^${addressStops}]+`, "gi")

const countOf = (text: string, character: string): number => text.split(character).length - 1

const cjk = "\\p{Script=Han}\\p{Script=Hiragana}\\p{Script=Katakana}\\p{Script=Hangul}"
/** Chinese, Japanese or Korean text directly behind the name of a site. No domain ends in two scripts. */
const cjkBehindSite = new RegExp(
  `^([a-z][a-z\\d+.-]*://[^/?#]*\\.[a-z]{2,}(?::\\d+)?)[${cjk}][^./?#]*$`,
  "iu",
)

const sentenceMarks = ".,;:!?…'’"

/** Cuts off the punctuation of the sentence around an address, as in "(see https://example.com.)". */
const trimAddress = (run: string): string => {
  const unopened = new Map(
    ["()", "[]", "{}"].map(([open, close]) => [close, countOf(run, close!) - countOf(run, open!)]),
  )
  let end = run.length
  for (; end > 0; end--) {
    const last = run[end - 1]!
    const surplus = unopened.get(last) ?? 0
    if (surplus > 0) unopened.set(last, surplus - 1)
    else if (!sentenceMarks.includes(last)) break
  }
  return run.slice(0, end)
}

const isAddress = (text: string): boolean =>
  /^(?:[a-z][a-z\d+.-]*:\/\/|(?:mailto|tel|sms|callto|xmpp):)/i.test(text) && isOpenableHref(text)

/** Longer words are data and aren't searched for addresses without a scheme. */
const longestWord = 2048

const wordStop = new RegExp(`[${addressStops}]`)

/** All words with a dot inside, with their places. */
const dottedWords = (text: string): { start: number; word: string }[] => {
  const words = []
  let end = 0
  for (let dot = text.indexOf("."); dot >= 0; dot = text.indexOf(".", Math.max(end, dot + 1))) {
    let start = dot
    while (start > end && !wordStop.test(text[start - 1]!)) start--
    end = dot + 1
    while (end < text.length && !wordStop.test(text[end]!)) end++
    const isPlausible = dot > start && dot + 1 < end && end - start <= longestWord
    if (isPlausible) words.push({ start, word: text.slice(start, end) })
  }
  return words
}

/** Text directly before an address, as in 看example.com and 邮箱：a@example.com. */
const textBefore = new RegExp(
  `^(?:(?=[^@/]*@)[^@]*|[^.@]*)(?:[${cjk}]|[^\\p{L}\\p{M}\\p{ASCII}])(?=[a-z\\d])`,
  "iu",
)

const ipAddress = /^\d{1,3}(?:\.\d{1,3}){3}(?:[/:]|$)/
/**
 * Top-level domains that make a site of a word without a path. Almost every ending is a domain somewhere,
 * so install.sh, main.rs and user.name could be sites, too.
 */
const siteEndings =
  "com net org edu gov int info biz io ai dev app co me tv fm gg xyz site online store shop blog tech cloud wiki club news cn hk tw jp kr sg uk de fr nl be ch se dk fi it es pt gr cz hu ro ua ru tr il au nz ca us eu mx br ar za ie"
/** Second-level domains that make a site under any country, as in example.co.uk. */
const siteGroups = "com co net org gov edu ac"
const anyOf = (words: string): string => `(?:${words.replaceAll(" ", "|")})`
const namesSite = new RegExp(
  `^www\\.|[@/]|^[^?#]*\\.(?:${anyOf(siteEndings)}|${anyOf(siteGroups)}\\.[a-z]{2}|[^\\p{ASCII}]+)(?:[:?#]|$)`,
  "u",
)
/**
 * A capitalized end: two sentences without a blank, as in "we left.It rained", or a title such as "M.Sc.".
 */
const capitalizedEnd = /^[^/?#@]*\.[A-Z][a-z]+(?:[/?#:]|$)/

const siteEnd = new RegExp(`(?<=\\.[a-z]{2,})(?=[${cjk}])`, "iu")

/** Splits a word behind each name of a site that other text follows, as in taobao.com或jd.com. */
const splitBehindSites = (word: string): string[] => {
  const path = word.search(/[/?#]/)
  if (path < 0) return word.split(siteEnd)
  const sites = word.slice(0, path).split(siteEnd)
  return [...sites.slice(0, -1), sites.at(-1) + word.slice(path)]
}

const linksInWord = (start: number, word: string, anySite: boolean): FoundLink[] => {
  const links: FoundLink[] = []
  for (const part of splitBehindSites(word)) {
    for (const match of findBareAddresses(part)) {
      const prefix = textBefore.exec(match.value)?.[0].length ?? 0
      const value = match.value.slice(prefix)
      const href = prefix ? findBareAddresses(value)[0]?.href : match.href
      const isOther = ipAddress.test(value) || capitalizedEnd.test(value)
      const isSite = !isOther && (anySite || namesSite.test(value))
      if (!match.isLink || !href || !isSite || !isOpenableHref(href)) continue
      links.push({ start: start + match.start + prefix, end: start + match.end, href })
    }
    start += part.length
  }
  return links
}

/**
 * All web, mail and application addresses in order, with or without a scheme. With `anySite`, as in a
 * field for addresses, words count that could also be file names.
 */
export const findLinks = (text: string, anySite = false): FoundLink[] => {
  const links: FoundLink[] = []
  /** The places where words with a scheme begin. Such words aren't searched for sites again. */
  const covered: number[] = []
  if (text.includes(":")) {
    for (const { 0: run, index: start } of text.matchAll(schemeRun)) {
      covered.push(start)
      const href = trimAddress(run).replace(cjkBehindSite, "$1")
      if (isAddress(href)) links.push({ start, end: start + href.length, href })
    }
  }
  let next = 0
  for (const { start, word } of dottedWords(text)) {
    while (covered[next]! < start) next++
    const end = Math.min(covered[next] ?? text.length, start + word.length)
    if (end <= start) continue
    links.push(...linksInWord(start, word, anySite).filter(link => link.end <= end))
  }
  return links.sort((a, b) => a.start - b.start)
}

const textNode = (text: string, marks: readonly InlineMark[]): InlineNode =>
  withMarks({ type: "text", text }, marks)

/** Turns a text into content, with its addresses as links. */
export const linkifyText = (text: string, marks: readonly InlineMark[] = []): InlineContent => {
  if (!text) return []
  const links = marks.some(({ type }) => type === "code" || type === "link") ? [] : findLinks(text)
  if (links.length > mostRuns) return [textNode(text, marks)]
  const nodes: InlineNode[] = []
  let from = 0
  for (const { start, end, href } of links) {
    if (start > from) nodes.push(textNode(text.slice(from, start), marks))
    nodes.push(textNode(text.slice(start, end), [...marks, { type: "link", attrs: { href } }]))
    from = end
  }
  if (from < text.length) nodes.push(textNode(text.slice(from), marks))
  return nodes
}

// Markdown links

export interface MarkdownLink {
  /** The link's text as it was written, with its escapes. */
  readonly text: string
  readonly href: string
  readonly length: number
}

const hrefEscape = /\\([\\()<>])/g

/** A title behind the address, as in `[a](https://e.com "A page")`. */
const linkTitle = /[ \t]+(?:"[^"\n]{0,1000}"|'[^'\n]{0,1000}'|\([^()\n]{0,1000}\))[ \t]*\)/y

/** A picture as the text of a link, as in `[![CI](ci.svg)](https://e.com)`. */
const linkedPicture = /!\[([^\]\n]{0,1000})\]\([^()\s]{1,2000}(?: "[^"\n]{0,1000}")?\)(?=\]\()/y

/**
 * Finds the Markdown links of a text. Must be called with ascending places, since it keeps what one call
 * has read ahead for the next ones.
 */
export const markdownLinkFinder = (text: string): ((at: number) => MarkdownLink | null) => {
  /** The place of the next "]" that isn't escaped. */
  let bracket = -1
  /** The next ">)" that isn't escaped, or the end of the line if that comes first. */
  let angle = { at: -1, closes: false }
  /** For opening parentheses before `pairedTo`, the place of the closing one. */
  let partners = new Map<number, number>()
  let pairedTo = -1

  const nextBracket = (from: number): number => {
    if (bracket < from) {
      bracket = from
      while (bracket < text.length && text[bracket] !== "]")
        bracket += text[bracket] === "\\" ? 2 : 1
    }
    return bracket
  }

  const isEscape = (at: number): boolean => text[at] === "\\" && /[\\()<>]/.test(text[at + 1] ?? "")

  const angleEnd = (from: number): number => {
    if (angle.at < from) {
      let at = from
      while (at < text.length && text[at] !== "\n" && !text.startsWith(">)", at)) {
        at += isEscape(at) ? 2 : 1
      }
      angle = { at, closes: text.startsWith(">)", at) }
    }
    return angle.closes ? angle.at : -1
  }

  const partnerOf = (parenthesis: number): number => {
    if (parenthesis > pairedTo) {
      partners = new Map()
      const open: number[] = []
      let at = parenthesis
      for (; at < text.length && !/\s/.test(text[at]!); at += isEscape(at) ? 2 : 1) {
        if (text[at] === "(") open.push(at)
        else if (text[at] === ")" && open.length) partners.set(open.pop()!, at)
      }
      pairedTo = at
    }
    return partners.get(parenthesis) ?? -1
  }

  return at => {
    if (text[at] !== "[") return null
    linkedPicture.lastIndex = at + 1
    const picture = text[at + 1] === "!" ? linkedPicture.exec(text) : null
    const textEnd = picture ? linkedPicture.lastIndex : nextBracket(at + 1)
    if (textEnd === at + 1 || text[textEnd + 1] !== "(") return null
    const isAngle = text[textEnd + 2] === "<"
    const from = textEnd + (isAngle ? 3 : 2)
    let to = isAngle ? angleEnd(from) : partnerOf(from - 1)
    let end = to + (isAngle ? 2 : 1)
    if (to < 0 && !isAngle) {
      linkTitle.lastIndex = pairedTo
      to = pairedTo > from && linkTitle.test(text) ? pairedTo : -1
      end = linkTitle.lastIndex
    }
    if (to < 0) return null
    const href = text.slice(from, to).replace(hrefEscape, "$1")
    const written = picture ? picture[1] || href : text.slice(at + 1, textEnd)
    return { text: written, href, length: end - at }
  }
}

/** The address of a Markdown link, or null. "example.com" is one, the "x" in "list[0](x)" is not. */
export const openableHref = (written: string): string | null => {
  const { href, error } = normalizeLinkInput(written, "markup")
  if (error) return null
  if (isOpenableHref(href)) return href
  const [found] = findLinks(written)
  return found?.start === 0 && found.end === written.length ? found.href : null
}

export const parseMarkdownLink = (text: string): MarkdownLink | null => markdownLinkFinder(text)(0)

// Wiki links and tags

interface WikiLinkSyntax {
  readonly title: string
  /** The label as it was written, with its blanks. */
  readonly label?: string
  readonly length: number
}

/** Longer texts in double brackets aren't titles. A link to them would make a note of that name. */
const longestTitle = 2000

/** Reads `[[title]]` or `[[title|label]]` at a place of the text. */
export const parseWikiLinkSyntax = (text: string, at = 0): WikiLinkSyntax | null => {
  if (!text.startsWith("[[", at)) return null
  const parts = [""]
  let index = at + 2
  for (; index < text.length && !text.startsWith("]]", index); index++) {
    let character = text[index]!
    if (character === "\\" && /[\\[\]|]/.test(text[index + 1] ?? "")) character = text[++index]!
    else if (/[[\]\r\n\ufffc]/.test(character)) return null
    else if (character === "|" && parts.length === 1) {
      parts.push("")
      continue
    }
    parts[parts.length - 1] += character
  }
  const title = parts[0]!.trim()
  const label = parts[1]
  if (index >= text.length || !title || title.length > longestTitle || label === "") return null
  const length = index + 2 - at
  return label === undefined ? { title, length } : { title, label, length }
}

interface TypedTag {
  readonly title: string
  /** True for `#word`, false for `#[[title]]`. */
  readonly bare: boolean
  readonly length: number
}

/** Reads `#word` or `#[[title]]` at a place of the text. `previous` is the character before it. */
export const parseTypedTag = (text: string, previous = "", at = 0): TypedTag | null => {
  if (text[at] !== "#") return null
  const link = parseWikiLinkSyntax(text, at + 1)
  if (link) {
    return link.label === undefined
      ? { title: link.title, bare: false, length: link.length + 1 }
      : null
  }
  if (previous && isTagGlue(previous)) return null
  let end = at + 1
  while (end < text.length && !isTagStop(text[end]!)) end++
  while (text[end - 1] === "/") end--
  const title = text.slice(at + 1, end)
  return title && !title.startsWith("/") ? { title, bare: true, length: end - at } : null
}

/** Replaces the line ends of all systems and of web pages by line feeds. */
export const normalizeLineEnds = (text: string): string =>
  text.replace(/\r\n?|\u2028|\u2029/g, "\n")
