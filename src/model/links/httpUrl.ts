const parseUrl = (text: string): URL | null => {
  try {
    return new URL(text)
  } catch {
    return null
  }
}

const isHttp = (url: URL | null): url is URL =>
  url?.protocol === "http:" || url?.protocol === "https:"

/** Reads a text that people typed or pasted. Null if it isn't exactly one web address. */
export const parseHttpUrl = (text: string): URL | null => {
  const trimmed = text.trim()
  if (!/^https?:\/\//i.test(trimmed) || /\s/.test(trimmed)) return null
  const url = parseUrl(trimmed)
  return url?.hostname ? url : null
}

export const isHttpUrl = (text: string): boolean => parseHttpUrl(text) !== null

export const normalizeHttpUrl = (value: unknown): string | null =>
  typeof value === "string" ? (parseHttpUrl(value)?.href ?? null) : null

export const httpsUrl = (value: unknown): string | undefined => {
  const url = typeof value === "string" ? parseUrl(value) : null
  return url?.protocol === "https:" ? url.href : undefined
}

/** The stored address of a block, or nothing when it must not become an address in the page. */
export const httpSrc = (props: { readonly src?: unknown } | undefined): string | undefined => {
  const url = typeof props?.src === "string" ? parseUrl(props.src) : null
  return isHttp(url) ? url.href : undefined
}

export const isImagePath = (path: string): boolean => /\.(?:png|jpe?g|gif|webp|avif)$/i.test(path)

/** The address when it names an image file. */
export const imageUrl = (text: string): string | null => {
  const url = parseHttpUrl(text)
  return url && isImagePath(url.pathname) ? url.href : null
}

export const urlHostLabel = (text: string): string =>
  parseHttpUrl(text)?.hostname.replace(/^www\./, "") ?? text

const decodePath = (path: string): string => {
  try {
    return decodeURI(path)
  } catch {
    return path
  }
}

/** Host and path for a narrow label; of a long path the end is kept, where the file name stands. */
export const shortUrl = (text: string, limit = 44): string => {
  const url = parseUrl(text)
  if (!url) return text
  const full = [...(url.host + decodePath(url.pathname))]
  if (full.length <= limit) return full.join("")
  const tail = Math.max(8, limit - url.host.length - 2)
  return `${url.host}/…${full.slice(-tail).join("")}`
}
