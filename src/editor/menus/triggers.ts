/**
 * The characters that open a list at the caret, read from the text before it. In that text every
 * link and line break counts as one character, so that its indexes are those of the document.
 */
import { addressStops, parseWikiLinkSyntax } from "#exchange/markdown/textScanners.ts"

export interface TypedQuery {
  /** The index of the trigger's first character. */
  readonly at: number
  /** What was typed behind the trigger. */
  readonly query: string
}

const queryReader =
  (...patterns: readonly RegExp[]) =>
  (text: string): TypedQuery | null => {
    for (const pattern of patterns) {
      const match = pattern.exec(text)
      if (match) return { at: text.length - match[0].length, query: match[1]! }
    }
    return null
  }

export const wikiQuery = queryReader(/(?:\[\[|【【)([^[\]【】\r\n\ufffc]*)$/)

/** "(( " is text, as are "[[ " and "# ": mostly a sad face. */
export const blockQuery = queryReader(/\(\((?!\s)([^()\n\ufffc]*)$/)

/** The ideographic comma is what the key of the slash types in Chinese. */
const readSlash = queryReader(/\/([^\s/\ufffc]{0,12})$/, /(?<!\S)、([^\s、\ufffc]{0,12})$/)

const addressStart = new RegExp(`[a-z]:/[^${addressStops}\ufffc]*$`, "i")

/** The slashes of "https://example.com/text" belong to the address: Enter must not take them away. */
export const slashQuery = (text: string): TypedQuery | null => {
  const found = readSlash(text)
  const before = found && text.slice(Math.max(0, found.at - 2000), found.at)
  return before === null || addressStart.test(before) ? null : found
}

// Tags

const beforeTag =
  /[\s\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Hangul}(（[「『【〔《〈、，。：:；;“‘!！?？"'\ufffc-]$/u
const neverInTag = /[\r\n\ufffc。！？；!?;，,、：:“”‘’"'()（）[\]【】{}<>《》`|\\]/

/** A tag may have single blanks in its name; whether a text with blanks is one, the tags must tell. */
export const tagQuery = (text: string): TypedQuery | null => {
  const at = Math.max(text.lastIndexOf("#"), text.lastIndexOf("＃"))
  if (at < 0 || (at > 0 && !beforeTag.test(text.slice(Math.max(0, at - 2), at)))) return null
  const query = text.slice(at + 1)
  if (query.length > 60 || neverInTag.test(query)) return null
  return /^\s|\t|\s\s/.test(query) ? null : { at, query }
}

/** More than a tag's name would have, unless there is a tag that begins so. */
export const isLongForTag = (query: string): boolean =>
  /\s/.test(query) && (query.length > 40 || query.trim().split(/\s+/).length > 4)

/** An odd dollar sign leaves a formula open, unless it is that of a price. */
export const isInFormula = (text: string): boolean => {
  const pieces = text.split(/(?<!\\)\$/)
  return pieces.length % 2 === 0 && /^[^\s\d]/.test(pieces.at(-1)!)
}

// Links that are typed to their end

interface TypedWikiLink {
  readonly at: number
  readonly title: string
  readonly label?: string
}

/** Full-width brackets are brackets here as well, unless they are escaped. */
const withAsciiBrackets = (inside: string): string =>
  inside.replace(/\\([\s\S])|[【】]/g, (found, escaped?: string) => {
    if (escaped === undefined) return "["
    return /[【】]/.test(escaped) ? escaped : found
  })

/**
 * The link whose closing brackets have just ended the text. Only the last opening ones can begin it,
 * since no link holds two of them in a row.
 */
export const typedWikiLink = (text: string): TypedWikiLink | null => {
  const isWide = text.endsWith("】】")
  const at = text.lastIndexOf(isWide ? "【【" : "[[")
  if (at < 0) return null
  const written = isWide ? `[[${withAsciiBrackets(text.slice(at + 2, -2))}]]` : text.slice(at)
  const link = parseWikiLinkSyntax(written)
  if (link?.length !== written.length) return null
  const { title, label } = link
  return label === undefined ? { at, title } : { at, title, label }
}
