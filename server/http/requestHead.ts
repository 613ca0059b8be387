/** Reads the head of a request: its cookies, its origin, and the names of server and client. */
import type { IncomingMessage } from "node:http"
import { isIP } from "node:net"
import { isOldSession, sessionDays } from "../accounts/accounts.ts"

const plainCookie = "morvi-session"
/** Browsers take this name only from this host, while any service of the domain can set a plain cookie. */
const hostCookie = `__Host-${plainCookie}`

/** Whether the browser uses HTTPS, also if a proxy in between speaks HTTP with the server. */
export const isSecure = (request: IncomingMessage): boolean =>
  request.headers["x-forwarded-proto"] === "https"

/** The host in the browser's address bar. A proxy may send another one as `Host`. */
export const hostOf = ({ headers }: IncomingMessage): string =>
  String(headers["x-forwarded-host"] ?? headers.host ?? "")

const cookiesOf = ({ headers }: IncomingMessage, wanted: string): string[] =>
  (headers.cookie ?? "").split(";").flatMap(pair => {
    const [name = "", value] = pair.trim().split("=")
    return name === wanted && value ? [value] : []
  })

export const cookieOf = (request: IncomingMessage, name: string): string | null =>
  cookiesOf(request, name)[0] ?? null

/** The session's token. Over HTTPS a plain cookie only counts for old sessions, which began with one. */
export const sessionOf = (request: IncomingMessage): string | null => {
  const plain = cookiesOf(request, plainCookie)
  if (!isSecure(request)) return plain[0] ?? null
  const own = cookieOf(request, hostCookie)
  return own ?? (plain.length === 1 && isOldSession(plain[0]!) ? plain[0]! : null)
}

/** The tokens of all sessions that the browser still has, such as the old one that a new one has replaced. */
export const sessionsOf = (request: IncomingMessage): string[] =>
  [hostCookie, plainCookie].flatMap(name => cookiesOf(request, name)).slice(0, 10)

/** A cookie that scripts can't read. `maxAge` is in seconds. */
export const serverCookie = (
  request: IncomingMessage,
  name: string,
  {
    value,
    path,
    maxAge,
  }: { readonly value: string; readonly path: string; readonly maxAge: number },
): string =>
  [
    `${name}=${value}`,
    `Path=${path}`,
    `Max-Age=${maxAge}`,
    "HttpOnly",
    "SameSite=Lax",
    ...(isSecure(request) ? ["Secure"] : []),
  ].join("; ")

export const sessionCookie = (request: IncomingMessage, token: string): string => {
  const name = isSecure(request) ? hostCookie : plainCookie
  return serverCookie(request, name, { value: token, path: "/", maxAge: sessionDays * 86_400 })
}

export const clearedCookies = (request: IncomingMessage): string[] =>
  [plainCookie, ...(isSecure(request) ? [hostCookie] : [])].map(name =>
    serverCookie(request, name, { value: "", path: "/", maxAge: 0 }),
  )

/**
 * Whether a request for a change comes from another site's page. Browsers say so in `Sec-Fetch-Site` or at
 * least name the page's origin; programs send neither. The first is trusted more, since a proxy can hide
 * the host to which the origin is compared.
 */
export const isCrossSite = (request: IncomingMessage): boolean => {
  const { method, headers } = request
  if (method === "GET" || method === "HEAD") return false
  const { origin, "sec-fetch-site": site } = headers
  if (site === "same-origin") return false
  if (origin === undefined) return site !== undefined && site !== "none"
  return !URL.canParse(origin) || new URL(origin).host !== hostOf(request)
}

const thisMachine = /^(?:::1|(?:::ffff:)?127\.)/

/**
 * The address of the client. Behind a proxy on this machine that is the last one in `X-Forwarded-For`,
 * since the client may have made up those before it.
 */
export const addressOf = ({ socket, headers }: IncomingMessage): string => {
  const address = socket.remoteAddress ?? ""
  if (!thisMachine.test(address)) return address
  return (
    String(headers["x-forwarded-for"] ?? "")
      .split(",")
      .at(-1)!
      .trim() || address
  )
}

/**
 * Whether the server may be reached under this host. Another site can point its own name at this machine,
 * and its pages would then pass as the server's own. IP addresses and `localhost` can't be abused like
 * that.
 */
export const isOwnHost = (header: string | undefined, names: readonly string[]): boolean => {
  const base = `http://${header}`
  if (!header || !URL.canParse(base)) return false
  const { hostname } = new URL(base)
  return (
    isIP(hostname.replace(/^\[|\]$/g, "")) !== 0 ||
    hostname === "localhost" ||
    hostname.endsWith(".localhost") ||
    names.some(name => name.toLowerCase() === hostname)
  )
}

/** The languages that the browser prefers, the best first. */
export const languagesOf = ({ headers }: IncomingMessage): string[] =>
  (headers["accept-language"] ?? "").split(",").map(tag => tag.split(";")[0]!.trim())
