import type { IncomingMessage } from "node:http"
import { keptAccountCookie } from "#exchange/keptAccount.ts"
import { sessionDays } from "./accounts.ts"

const cookieName = "morvi-session"

/** Whether the browser came over https, directly or through a proxy that says so. */
export const isSecure = (request: IncomingMessage): boolean =>
  request.headers["x-forwarded-proto"] === "https"

/** Where the browser believes to be: behind a proxy the request itself names another host. */
export const hostOf = ({ headers }: IncomingMessage): string =>
  String(headers["x-forwarded-host"] ?? headers.host ?? "")

const cookieOf = ({ headers }: IncomingMessage, wanted: string): string | null => {
  for (const pair of (headers.cookie ?? "").split(";")) {
    const [name = "", value] = pair.trim().split("=")
    if (name === wanted && value) return value
  }
  return null
}

export const sessionOf = (request: IncomingMessage): string | null => cookieOf(request, cookieName)

/** What the device keeps of the account whose notes it holds. */
export const keptAccountOf = (request: IncomingMessage): string =>
  cookieOf(request, keptAccountCookie) ?? ""

const cookie = (request: IncomingMessage, value: string, maxAge: number): string =>
  [
    `${cookieName}=${value}`,
    "Path=/",
    `Max-Age=${maxAge}`,
    "HttpOnly",
    "SameSite=Lax",
    ...(isSecure(request) ? ["Secure"] : []),
  ].join("; ")

export const sessionCookie = (request: IncomingMessage, token: string): string =>
  cookie(request, token, sessionDays * 86_400)

export const clearedCookie = (request: IncomingMessage): string => cookie(request, "", 0)

/**
 * Whether another site's page sent a request that changes something. Browsers always name the
 * page's origin there; a request without one comes from a program.
 */
export const isForeign = (request: IncomingMessage): boolean => {
  const { method, headers } = request
  if (method === "GET" || method === "HEAD") return false
  const { origin } = headers
  if (origin === undefined) {
    const site = headers["sec-fetch-site"]
    return site !== undefined && site !== "same-origin" && site !== "none"
  }
  return !URL.canParse(origin) || new URL(origin).host !== hostOf(request)
}
