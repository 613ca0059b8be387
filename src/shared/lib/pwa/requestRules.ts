/** How the service worker answers each request. Used by the worker and by tests, without a browser. */
export type RequestClass = "pass" | "navigate" | "cache-first" | "swr"

/** Facts about the build, which the build step writes in front of the worker's code. */
export interface WorkerBuild {
  readonly version: string
  /** The files of the application's shell, relative to the scope. */
  readonly precache: readonly string[]
  /** The files that are only needed in browsers without a file system. */
  readonly precacheWithoutFiles: readonly string[]
  /** All files under "assets/" that belong to this build. */
  readonly assets: readonly string[]
}

export const cachePrefix = "morvi-app-"
const shellPrefix = `${cachePrefix}shell-`
export const runtimeCache = `${cachePrefix}runtime`

export const shellCache = ({ version }: WorkerBuild): string => shellPrefix + version

export const isOldShell = (cache: string, build: WorkerBuild): boolean =>
  cache.startsWith(shellPrefix) && cache !== shellCache(build)

/** After this time the page comes from the cache, if it is there. */
export const navigationTimeoutMs = 4000
export const parallelDownloads = 6

type RequestFacts = Pick<Request, "url" | "method" | "mode"> & {
  readonly headers: Pick<Headers, "has">
}

/** The path below the scope; null for everything that the application doesn't own. */
export const pathInScope = (url: string, scope: string): string | null => {
  const address = URL.parse(url)
  const base = new URL(scope)
  return address?.origin === base.origin && address.pathname.startsWith(base.pathname)
    ? address.pathname.slice(base.pathname.length)
    : null
}

export const classifyRequest = (
  { url, method, mode, headers }: RequestFacts,
  scope: string,
  precache: ReadonlySet<string>,
): RequestClass => {
  const path = pathInScope(url, scope)
  // Players seek in a file by asking for ranges, which a stored answer can't give.
  if (path === null || method !== "GET" || headers.has("range")) return "pass"
  if (path === "version.json" || path === "sw.js") return "pass"
  // Only the server has the sign-in form. On a slow line, the cached page would send
  // the user back here for ever.
  if (path === "sign-in") return "pass"
  if (mode === "navigate") return "navigate"
  if (path.startsWith("assets/") || precache.has(path)) return "cache-first"
  return /\.[a-z0-9]+$/i.test(path) ? "swr" : "pass"
}

const pageType = /^(?:text\/html|application\/xhtml)/i

/**
 * Whether an answer may be stored. Redirected answers can't be used for pages, those of other origins
 * may hide an error, and in hotels every request may be answered by a sign-in page.
 */
export const isCacheable = (
  { ok, type, redirected, headers }: Pick<Response, "ok" | "type" | "redirected" | "headers">,
  path: string,
): boolean =>
  ok &&
  type === "basic" &&
  !redirected &&
  pageType.test(headers.get("content-type") ?? "") === path.endsWith(".html")

/** Whether the page belongs to this build: then it names the build's scripts. */
export const isOwnPage = (html: string, { assets }: WorkerBuild): boolean =>
  assets.some(path => html.includes(path))
