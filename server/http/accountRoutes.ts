/*
 * Serves the login page and handles signing in and out, the account's own data and the token for
 * the sync service. The redirect target is checked when the page is requested and again when the
 * form arrives, since both times it comes from the client. A failed sign-in renders the page again
 * with its problem, while a successful one replaces the session and redirects.
 */
import type { IncomingMessage } from "node:http"
import { type Language, pickLanguage } from "#model/i18n/languages.ts"
import { endSession, nameKey, signIn, startSession } from "../store/accounts.ts"
import { perStore } from "../store/perStore.ts"
import { json, type Reply, redirect } from "./exchange.ts"
import { type LoginForm, type LoginProblem, loginPage } from "./loginPage.ts"
import { readBody } from "./readBody.ts"
import type { Route } from "./router.ts"
import { clearedCookie, hostOf, isSecure, sessionCookie, sessionOf } from "./sessionCookie.ts"
import { createSignInBrake } from "./signInBrake.ts"

const brakeOf = perStore(createSignInBrake)

/**
 * `de-CH,de;q=0.9,en;q=0.8` becomes `de-CH`, `de`, `en`: the weights are cut off, so only the
 * order in the header is passed on.
 */
const languageOf = (request: IncomingMessage): Language =>
  pickLanguage(
    (request.headers["accept-language"] ?? "").split(",").map(tag => tag.split(";")[0]!.trim()),
  )

/** Where to go after the sign-in: only into the application. */
const safeRedirect = (wanted: string | null): string => {
  const home = "/app/"
  const base = "http://local"
  if (wanted === null || !URL.canParse(wanted, base)) return home
  // Resolving comes before the test, so `/app/../api` is judged as `/api` and `//elsewhere/app/`
  // by its foreign origin. Both lead to `/app/`.
  const { origin, pathname, search, hash } = new URL(wanted, base)
  return origin === base && pathname.startsWith(home) ? pathname + search + hash : home
}

/**
 * The policy lets the page run no scripts, apply only inline styles, send its form only to its own
 * origin and be framed nowhere.
 */
const loginReply = (form: LoginForm, status: number): Reply => ({
  status,
  headers: {
    "Content-Type": "text/html; charset=utf-8",
    "Cache-Control": "no-store",
    "Content-Security-Policy":
      "default-src 'none'; style-src 'unsafe-inline'; form-action 'self'; frame-ancestors 'none'; base-uri 'none'",
  },
  body: loginPage(form),
})

const statusOf: Readonly<Record<LoginProblem, number>> = {
  missing: 400,
  too_long: 400,
  wrong_password: 401,
  busy: 429,
}

export const accountRoutes: readonly Route[] = [
  {
    method: "GET",
    path: "/api/auth/login",
    open: true,
    handle: ({ request, url }) => {
      const target = safeRedirect(url.searchParams.get("redirect"))
      return loginReply({ language: languageOf(request), redirect: target }, 200)
    },
  },
  {
    method: "POST",
    path: "/api/auth/login",
    open: true,
    handle: async ({ request, store }) => {
      const fields = new URLSearchParams((await readBody(request, 16_384)).toString())
      const name = fields.get("name") ?? ""
      const target = safeRedirect(fields.get("redirect"))
      const language = languageOf(request)
      // Only a wrong password matches the last callback; the other problems that `signIn` reports
      // don't.
      const result = await brakeOf(store).attempt(
        nameKey(name),
        request.socket.remoteAddress ?? "",
        () => signIn(store, name, fields.get("password") ?? "", language),
        answer => "problem" in answer && answer.problem === "wrong_password",
      )
      if (!result || "problem" in result) {
        // Without a result from the brake there is no problem to read, so the answer is `busy`
        // with 429.
        const problem: LoginProblem = result?.problem ?? "busy"
        // The typed name goes back into the form, the password doesn't.
        const form = { language, redirect: target, name, problem }
        return loginReply(form, statusOf[problem])
      }
      const old = sessionOf(request)
      // The new cookie is about to replace this token in the browser, so its session is ended
      // first.
      if (old) endSession(store, old)
      const session = startSession(store, result.account.id)
      return redirect(target, { "Set-Cookie": sessionCookie(request, session) })
    },
  },
  {
    method: "POST",
    path: "/api/auth/logout",
    open: true,
    handle: ({ request, store }) => {
      const session = sessionOf(request)
      // Signing out without a session succeeds too, and the cookie is cleared either way.
      if (session) endSession(store, session)
      const reply = json({})
      return { ...reply, headers: { ...reply.headers, "Set-Cookie": clearedCookie(request) } }
    },
  },
  {
    method: "GET",
    path: "/api/auth/me",
    handle: ({ account }) =>
      json({
        access: "ok",
        user: { id: account.id, displayName: account.name, email: null, phone: null },
        avatarUrl: null,
        singleUser: false,
      }),
  },
  {
    method: "GET",
    path: "/api/auth/powersync/token",
    handle: ({ request, account, sync }) =>
      json({
        token: sync.tokens.issue(account.id),
        endpoint: `${isSecure(request) ? "https" : "http"}://${hostOf(request)}/sync-service`,
      }),
  },
]
