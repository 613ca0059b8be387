/** What the head of a request tells: who sends it, from where, and whom it means. */
import type { IncomingMessage } from "node:http"
import { isIP } from "node:net"
import { sessionDays } from "../accounts/accounts.ts"

const cookieName = "morvi-session"

/** Whether the browser came over https, directly or through a proxy that says so. */
export const isSecure = (request: IncomingMessage): boolean =>
  request.headers["x-forwarded-proto"] === "https"

/** Where the browser believes to be: behind a proxy the request itself names another host. */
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

/** One that no script can read. `maxAge` is in seconds. */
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
 * Whether another site's page sent a request that changes something. Browsers always name the
 * page's origin there; a request without one comes from a program. The browser's own word for it counts
 * first: a proxy may not say which host was asked.
 */
export const isForeign = (request: IncomingMessage): boolean => {
  const { method, headers } = request
  if (method === "GET" || method === "HEAD") return false
  const { origin, "sec-fetch-site": site } = headers
  if (site === "same-origin") return false
  if (origin === undefined) return site !== undefined && site !== "none"
  return !URL.canParse(origin) || new URL(origin).host !== hostOf(request)
}

const thisMachine = /^(?:::1|(?:::ffff:)?127\.)/

/**
 * Where a request comes from. All that a proxy on this machine passes on come from here; it puts the
 * sender's address behind those that the sender may have made up.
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
 * Whether the server goes by this name. Any site can point a name of its own to this machine, and its
 * pages would then count as the server's own; an address or `localhost` can't be pointed elsewhere.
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

/** The languages that the browser asks for, the dearest first. */
export const languagesOf = ({ headers }: IncomingMessage): string[] =>
  (headers["accept-language"] ?? "").split(",").map(tag => tag.split(";")[0]!.trim())
