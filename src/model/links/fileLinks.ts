/** Addresses as people type, paste and import them, and which of them may become links. */
import type { MessageKey } from "../i18n/messages.ts"

/**
 * "local" is text that a person typed or pasted; "markup" is the address of a link in HTML or
 * Markdown, where a text that begins with "/" is a path on some website.
 */
type LinkInputMode = "local" | "markup"

export interface LinkInput {
  readonly href: string
  /** What is wrong with the address. */
  readonly error: MessageKey | null
  /** The address was made from a path on this computer. */
  readonly fromPath: boolean
}

/** Control characters and halves of broken characters; no path and no address has them. */
const unusable = /[\p{Cc}\p{Cs}]/u

/** No system has longer paths. */
const longestPath = 32_767

const encodePathSegments = (path: string): string =>
  path
    .split("/")
    .map(segment => encodeURIComponent(segment).replaceAll("%3A", ":"))
    .join("/")

const pathToFileUrl = (text: string, mode: LinkInputMode): string | null => {
  if (text.length > longestPath || unusable.test(text)) return null
  const drive = /^([a-z]):[\\/]/i.exec(text)
  if (drive) {
    const rest = encodePathSegments(text.slice(3).replaceAll("\\", "/"))
    return `file:///${drive[1]!.toUpperCase()}:/${rest}`
  }
  return mode === "local" && /^\/(?!\/)/.test(text) ? `file://${encodePathSegments(text)}` : null
}

const looksLikeFileUrl = (text: string): boolean => /^\s*file:/i.test(text)

export const isFileLink = (href: string): boolean => /^file:/i.test(href)

const decodePath = (path: string): string => {
  try {
    return decodeURIComponent(path)
  } catch {
    return path
  }
}

/** What is wrong with a link to a file. Null if it is right, and for all other addresses. */
export const fileLinkProblem = (href: string): MessageKey | null => {
  if (!isFileLink(href)) return null
  const parts = /^file:(?:\/\/([^/\\]*))?(\/[^\s\\]*)$/i.exec(href)
  if (!parts) return "fileLinks.badAddress"
  const [, host = "", path = ""] = parts
  // A share on another computer would be sent this user's credentials.
  if (host && host.toLowerCase() !== "localhost") return "fileLinks.otherComputer"
  const isWhole = !path.startsWith("//") && !/%(?![\da-f]{2})/i.test(path)
  return isWhole && !unusable.test(decodePath(path)) ? null : "fileLinks.badAddress"
}

const withoutDriveSlash = (path: string): string => path.replace(/^\/(?=[a-z]:[\\/])/i, "")

/** Rebuilds half-encoded addresses; what cannot be saved stays as it is. */
const repairFileUrl = (url: string): string => {
  if (!fileLinkProblem(url)) return url
  const path = url.replace(/^file:\/\/(?:localhost(?=\/))?/i, "")
  return pathToFileUrl(withoutDriveSlash(decodePath(path)), "local") ?? url
}

export const normalizeLinkInput = (text: string, mode: LinkInputMode): LinkInput => {
  const trimmed = text.trim()
  // File managers copy paths in quotes.
  const path = /^"([^"]*)"$/.exec(trimmed)?.[1] ?? trimmed
  const fromPath = pathToFileUrl(path, mode)
  const href = fromPath ?? (looksLikeFileUrl(trimmed) ? repairFileUrl(trimmed) : trimmed)
  return { href, error: fileLinkProblem(href), fromPath: fromPath !== null }
}

/** The path as the user would type it. */
export const filePathOf = (href: string): string => {
  const path = decodePath(href.replace(/^file:(?:\/\/(?:localhost(?=\/))?)?/i, ""))
  const local = withoutDriveSlash(path)
  return local === path ? path : local.replaceAll("/", "\\")
}

export const linkDisplayText = (href: string): string =>
  isFileLink(href) ? filePathOf(href) : href

/** An address whose shown text wasn't changed stays as it was stored, to the letter. */
export const normalizeEditedLink = (text: string, previous?: string | null): LinkInput =>
  previous && text.trim() === linkDisplayText(previous).trim()
    ? { href: previous, error: fileLinkProblem(previous), fromPath: false }
    : normalizeLinkInput(text, "local")

/** Escapes an address for a Markdown link. */
export const escapeMarkdownHref = (href: string): string => href.replace(/[\\()]/g, "\\$&")

/** Schemes of addresses that have no slashes after the colon. */
const plainSchemes = new Set(["mailto", "tel", "sms", "callto", "xmpp"])

/** Schemes that run code, or show the content of strangers with the rights of the page. */
const refusedSchemes = new Set([
  "javascript",
  "vbscript",
  "data",
  "blob",
  "filesystem",
  "about",
  "view-source",
])

/** The scheme as a browser reads it, which skips blanks and control characters. Empty if there is none. */
export const schemeOf = (href: string): string => {
  const scheme = href.slice(0, href.indexOf(":") + 1).replace(/[\s\p{Cc}\p{Cf}]/gu, "")
  return /^[a-z][a-z\d+.-]*:$/i.test(scheme) ? scheme.slice(0, -1).toLowerCase() : ""
}

/** Whether an address may be drawn as a link and opened. Everything that shows links asks here. */
export const isOpenableHref = (href: unknown): href is string => {
  if (typeof href !== "string") return false
  const scheme = schemeOf(href)
  const start = `${scheme}:`
  const isWritten = href.slice(0, start.length).toLowerCase() === start
  if (!scheme || !isWritten || refusedSchemes.has(scheme)) return false
  if (scheme === "file") return fileLinkProblem(href) === null
  // Links to other applications have schemes of their own, such as `things://`.
  return plainSchemes.has(scheme)
    ? href.length > start.length
    : /^\/\/\S/.test(href.slice(start.length))
}

/** Only web pages need a window; other addresses go to the application that knows them. */
export const linkWindowTarget = (href: string): "_blank" | "_self" =>
  /^https?$/.test(schemeOf(href)) ? "_blank" : "_self"
