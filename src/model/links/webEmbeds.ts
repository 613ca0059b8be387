import { isRecord } from "#shared/lib/isRecord.ts"
import { parseJsonText } from "#shared/lib/parseJsonText.ts"
import { httpsUrl } from "./httpUrl.ts"
import { isOnHost, serviceHosts } from "./serviceHosts.ts"
import { parseVideoUrl } from "./videoLinks.ts"

export interface WebEmbedRef {
  readonly provider: "figma" | "gdocs" | "excalidraw" | "loom" | "gmaps"
  readonly embedUrl: string
  /** Google Docs only. */
  readonly docType?: "document" | "spreadsheets" | "presentation"
}

export interface LinkMetadata {
  readonly title?: string
  readonly author?: string
  readonly thumbnail?: string
}

const parseHttpsUrl = (text: string): URL | null => {
  try {
    return /^https:\/\//i.test(text) && !/\s/.test(text) ? new URL(text) : null
  } catch {
    return null
  }
}

const googleDocsEmbed = (url: URL): WebEmbedRef | null => {
  const document = /^\/(document|spreadsheets|presentation)\/d\/(.+)$/.exec(url.pathname)
  if (!document) return null
  const docType = document[1] as NonNullable<WebEmbedRef["docType"]>
  const path = document[2]!
  const base = `https://${serviceHosts.googleDocs}/${docType}/d`
  if (path.startsWith("e/")) {
    const id = /^e\/([\w-]+)\/pub/.exec(path)?.[1]
    const form = docType === "presentation" ? "embed" : "pub?embedded=true"
    return id ? { provider: "gdocs", embedUrl: `${base}/e/${id}/${form}`, docType } : null
  }
  const id = /^([\w-]+)(?:\/|$)/.exec(path)?.[1]
  return id ? { provider: "gdocs", embedUrl: `${base}/${id}/preview`, docType } : null
}

/** In the path of a map a blank is written as a plus sign. */
const placeName = (url: URL): string | undefined => {
  const written = /\/place\/([^/]+)/.exec(url.pathname)?.[1]
  try {
    return written && decodeURIComponent(written.replaceAll("+", " "))
  } catch {
    return undefined
  }
}

const mapEmbed = (url: URL): WebEmbedRef | null => {
  const place = placeName(url)
  const spot = /\/@(-?\d+(?:\.\d+)?),(-?\d+(?:\.\d+)?),(\d+)(?:\.\d+)?z(?:\/|$)/.exec(url.pathname)
  const query = place || (spot ? `${spot[1]},${spot[2]}` : url.searchParams.get("q"))
  if (!query) return null
  const zoom = spot && !place ? `&z=${spot[3]}` : ""
  const search = `q=${encodeURIComponent(query)}${zoom}&output=embed`
  return { provider: "gmaps", embedUrl: `https://${serviceHosts.googleMaps}/maps?${search}` }
}

/** A page that can be shown in a frame, with the address that the frame must load. */
export const parseWebEmbed = (text: string): WebEmbedRef | null => {
  const url = parseHttpsUrl(text)
  if (!url || url.username || url.password || url.port) return null
  const { figma, googleDocs, excalidraw, loom, google, googleMaps } = serviceHosts
  if (isOnHost(url, figma, "www")) {
    if (!/^\/(?:file|design|proto|board|slides|community\/file)\//.test(url.pathname)) return null
    const search = `embed_host=plenkos&url=${encodeURIComponent(wellFormed(text))}`
    return { provider: "figma", embedUrl: `https://www.${figma}/embed?${search}` }
  }
  if (isOnHost(url, googleDocs)) return googleDocsEmbed(url)
  if (isOnHost(url, excalidraw)) return { provider: "excalidraw", embedUrl: text }
  if (isOnHost(url, loom, "www")) {
    const id = /^\/share\/([\w-]+)\/?$/.exec(url.pathname)?.[1]
    return id ? { provider: "loom", embedUrl: `https://www.${loom}/embed/${id}` } : null
  }
  const onMaps = isOnHost(url, google, "www") && url.pathname.startsWith("/maps")
  return onMaps || isOnHost(url, googleMaps) ? mapEmbed(url) : null
}

/** Half a surrogate pair can't be encoded into an address. */
const wellFormed = (text: string): string => text.replace(/\p{Surrogate}/gu, "\ufffd")

/** The normal form of the address of a post on X, which can be written in several ways. */
export const tweetUrl = (text: string): string | null => {
  const { x, twitter } = serviceHosts
  const url = parseHttpsUrl(text.trim())
  if (!url || ![x, twitter].some(host => isOnHost(url, host, "www", "mobile"))) return null
  const post = /^\/(\w{1,15})\/status(?:es)?\/(\d+)/.exec(url.pathname)
  return post && `https://${x}/${post[1]}/status/${post[2]}`
}

export const tweetIdOf = (text: string): string | null => tweetUrl(text)?.split("/").at(-1) ?? null

/** The height that an embedded post asks for in a window message, which any page may have sent. */
export const tweetFrameHeight = (data: unknown): number | null => {
  const message = typeof data === "string" ? parseJsonText(data) : data
  const embed = isRecord(message) ? message["twttr.embed"] : null
  if (!isRecord(embed) || embed.method !== "twttr.private.resize") return null
  const size: unknown = Array.isArray(embed.params) ? embed.params[0] : null
  const height = isRecord(size) ? size.height : null
  return typeof height === "number" && Number.isFinite(height) && height > 0
    ? Math.ceil(height)
    : null
}

/** The address at which a service describes a link with title, author and picture. */
export const oembedUrl = (text: string): string | null => {
  const { youtube, vimeo, xPublish } = serviceHosts
  const video = parseVideoUrl(text)
  if (video?.provider === "youtube") {
    const page = encodeURIComponent(`https://www.${youtube}/watch?v=${video.videoId}`)
    return `https://www.${youtube}/oembed?url=${page}&format=json`
  }
  if (video?.provider === "vimeo") {
    const page = encodeURIComponent(`https://${vimeo}/${video.videoId}`)
    return `https://${vimeo}/api/oembed.json?url=${page}`
  }
  const post = tweetUrl(text)
  return post && `https://${xPublish}/oembed?url=${encodeURIComponent(post)}&omit_script=1`
}

/** A text from outside, trimmed and cut; a character is never cut in half. */
const clipText = (value: unknown, limit = 300): string | undefined =>
  typeof value === "string"
    ? value
        .trim()
        .slice(0, limit)
        .replace(/[\ud800-\udbff]$/, "") || undefined
    : undefined

export const parseOembed = (answer: unknown): LinkMetadata | null => {
  if (!isRecord(answer)) return null
  const title = clipText(answer.title) ?? oembedExcerpt(answer.html)
  const author = clipText(answer.author_name, 120)
  const thumbnail = httpsUrl(answer.thumbnail_url)
  if (!title && !author && !thumbnail) return null
  return { ...(title && { title }), ...(author && { author }), ...(thumbnail && { thumbnail }) }
}

const namedCharacters: Readonly<Record<string, string>> = {
  amp: "&",
  lt: "<",
  gt: ">",
  quot: '"',
  apos: "'",
  nbsp: " ",
}

const decodeReference = (written: string, name: string): string => {
  if (!name.startsWith("#")) return namedCharacters[name]!
  const code = +name.slice(1)
  const isCharacter = code <= 0x10ffff && !(code >= 0xd800 && code <= 0xdfff)
  return isCharacter ? String.fromCodePoint(code) : written
}

/** The first words of a post, which has no title. */
export const oembedExcerpt = (html: unknown): string | undefined => {
  if (typeof html !== "string") return undefined
  const opening = /<p[^<>]*>/i.exec(html)
  if (!opening) return undefined
  const rest = html.slice(opening.index + opening[0].length)
  const end = rest.search(/<\/p>/i)
  if (end < 0) return undefined
  const text = rest
    .slice(0, end)
    .replace(/<br[^<>]*>/gi, " ")
    .replace(/<[^<>]*>/g, "")
    .replace(/&(amp|lt|gt|quot|apos|nbsp|#\d+);/g, decodeReference)
    .replace(/\s+/g, " ")
    .trim()
  const characters = [...text]
  return characters.length > 140 ? `${characters.slice(0, 140).join("")}…` : text || undefined
}
