/**
 * The forms of a note's address: inside the application, for sharing, and for
 * opening the desktop application.
 */
import { deployment } from "#shared/lib/buildInfo.ts"
import { uuidPattern } from "#shared/lib/uuidPattern.ts"

export const objectPath = (objectId: string, blockId?: string | null): string =>
  blockId ? `/o/${objectId}/b/${blockId}` : `/o/${objectId}`

export const zoomPath = (objectId: string, zoomId: string): string => `/o/${objectId}/z/${zoomId}`

/** The hash that leads to a path of the application. */
export const hashLink = (path: string): string => `#${path}`

type PageAddress = Pick<URL, "protocol" | "origin">

const pageAddress = (): PageAddress => globalThis.location ?? { protocol: "", origin: "" }

/** The origin for shared links. Others can't open the address of a page from a file or in a native shell. */
const webOrigin = (page = pageAddress()): string =>
  /^https?:$/.test(page.protocol) ? page.origin : deployment.webOrigin

/** Links to these origins lead into the application. */
export const allowedOrigins = (page = pageAddress()): readonly string[] => [
  deployment.webOrigin,
  page.origin,
]

export const webLink = (objectId: string, blockId?: string | null): string =>
  webOrigin() + objectPath(objectId, blockId)

export interface InternalLink {
  readonly objectId: string
  readonly blockId?: string
  /** The link zooms into the block instead of only showing it. */
  readonly zoom?: boolean
}

const idAlone = new RegExp(`^${uuidPattern}$`)
const objectPathPattern = new RegExp(`^/o/(${uuidPattern})(?:/([bz])/(${uuidPattern}))?/?$`)

const parseObjectPath = (path: string): InternalLink | null => {
  const [, objectId, step, blockId] = objectPathPattern.exec(path) ?? []
  if (!objectId) return null
  return {
    objectId: objectId.toLowerCase(),
    ...(blockId && { blockId: blockId.toLowerCase() }),
    ...(step === "z" && { zoom: true }),
  }
}

/** Reads links of versions before 22 December 2026, which people still have in their notes. */
const parseLegacyAppLink = ({ host, searchParams }: URL): InternalLink | null => {
  const objectId = searchParams.get("id") ?? ""
  const isLink = host === "open" && searchParams.size === 1 && idAlone.test(objectId)
  return isLink ? { objectId: objectId.toLowerCase() } : null
}

const parseWebLink = (url: URL, origins: readonly string[]): InternalLink | null => {
  if (!origins.includes(url.origin) || url.username || url.password) return null
  if (url.pathname === "/app" || url.pathname === "/app/") return parseObjectPath(url.hash.slice(1))
  return parseObjectPath(url.pathname + url.search + url.hash)
}

/** The note that a link leads to, or null if it leads out of the application. */
export const parseInternalLink = (
  text: string,
  origins: readonly string[] = allowedOrigins(),
): InternalLink | null => {
  const link = text.trim()
  if (link.length > 512 || /[\s\\]/.test(link)) return null
  const scheme = /^[a-z\d+.-]+(?=:)/i.exec(link)?.[0].toLowerCase()
  if (scheme === "morvi-os") {
    const path = link.slice(scheme.length + 1)
    return path.startsWith("//o/") ? parseObjectPath(path.slice(1)) : null
  }
  const isOther = scheme !== "plenk-os" && scheme !== "http" && scheme !== "https"
  const url = isOther ? null : URL.parse(link)
  if (!url) return null
  return scheme === "plenk-os" ? parseLegacyAppLink(url) : parseWebLink(url, origins)
}
