/** Reads the head of a request: its cookies, its origin, and the names of server and client. */
import type { IncomingMessage } from "node:http"
import { isIP } from "node:net"
import { sessionDays } from "../accounts/accounts.ts"

const cookieName = "morvi-session"

/** Whether the browser uses HTTPS, also if a proxy in between speaks HTTP with the server. */
export const isSecure = (request: IncomingMessage): boolean =>
  request.headers["x-forwarded-proto"] === "https"

/** The host in the browser's address bar. A proxy may send another one as `Host`. */
export const hostOf = ({ headers }: IncomingMessage): string =>
  String(headers["x-forwarded-host"] ?? headers.host ?? "")

export const cookieOf = ({ headers }: IncomingMessage, wanted: string): string | null => {
  for (const pair of (headers.cookie ?? "").split(";")) {
    const [name = "", value] = pair.trim().split("=")
    if (name === wanted && value) return value
  }
  return null
}

export const sessionOf = (request: IncomingMessage): string | null => cookieOf(request, cookieName)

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

export const sessionCookie = (request: IncomingMessage, token: string): string =>
  serverCookie(request, cookieName, { value: token, path: "/", maxAge: sessionDays * 86_400 })

export const clearedCookie = (request: IncomingMessage): string =>
  serverCookie(request, cookieName, { value: "", path: "/", maxAge: 0 })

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
