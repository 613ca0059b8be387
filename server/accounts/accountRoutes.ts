import type { IncomingMessage } from "node:http"
import { nameKey, signInPath } from "#exchange/serverTerms.ts"
import { pickLanguage } from "#model/i18n/languages.ts"
import { offerGuides } from "../guides/ownGuides.ts"
import type { Route } from "../http/exchange.ts"
import { readBody } from "../http/readBody.ts"
import { json, type Reply, redirect } from "../http/reply.ts"
import {
  addressOf,
  clearedCookie,
  hostOf,
  isSecure,
  keptAccountOf,
  languagesOf,
  sessionCookie,
  sessionOf,
} from "../http/requestHead.ts"
import { offerTemplates } from "../store/officialTemplates.ts"
import { perStore } from "../store/openStore.ts"
import { spacesOfUser } from "../store/ownRows.ts"
import { restoredFrom, startsToTell } from "../sync/serverStarts.ts"
import { languageOfAccount } from "./accountLanguage.ts"
import {
  type Account,
  createAccount,
  createAskedAccounts,
  endSession,
  formerAccounts,
  nameHere,
  restoreAccount,
  sessionIdOf,
  signIn,
  startSession,
} from "./accounts.ts"
import { findDeviceAccount, keepAccount } from "./keptAccounts.ts"
import {
  type LoginProblem,
  loginPage,
  newAccountPage,
  renamedAccountPage,
  signInAddress,
} from "./loginPage.ts"
import { createSignInBrake } from "./signInBrake.ts"

const brakeOf = perStore(createSignInBrake)
const askedAccountsOf = perStore(createAskedAccounts)

/** Where to go after the sign-in: only into the application. */
const safeRedirect = (wanted: string | null): string => {
  const home = "/app/"
  const base = "http://local"
  if (wanted === null || !URL.canParse(wanted, base)) return home
  const { origin, pathname, search, hash } = new URL(wanted, base)
  return origin === base && pathname.startsWith(home) ? pathname + search + hash : home
}

const pageReply = (body: string, status: number): Reply => ({
  status,
  headers: { "Content-Type": "text/html; charset=utf-8", "Cache-Control": "no-store" },
  body,
})

/** What the sign-in page is asked for, by its address or by its form. */
const wantedOf = (request: IncomingMessage, fields: URLSearchParams) => ({
  redirect: safeRedirect(fields.get("redirect")),
  name: fields.get("name") ?? "",
  language: pickLanguage(languagesOf(request), fields.get("language")),
})

/** What the device has from the server; see `restoredFrom`. */
const knownIn = ({ searchParams }: URL): string => searchParams.get("lastOp") ?? ""

const statusOf: Readonly<Record<LoginProblem, number>> = {
  missing: 400,
  too_long: 400,
  too_short: 400,
  wrong_password: 401,
  busy: 429,
  not_created: 409,
}

export const accountRoutes: readonly Route[] = [
  {
    method: "GET",
    path: "/api/auth/login",
    open: true,
    handle: ({ request, url }) => redirect(signInAddress(wantedOf(request, url.searchParams))),
  },
  {
    method: "GET",
    path: signInPath,
    open: true,
    handle: async ({ request, url, readAppPage }) => {
      const appPage = await readAppPage()
      return pageReply(loginPage({ ...wantedOf(request, url.searchParams), appPage }), 200)
    },
  },
  {
    method: "POST",
    path: "/api/auth/login",
    open: true,
    handle: async ({ request, store, readAppPage }) => {
      const fields = new URLSearchParams((await readBody(request, 16_384)).toString())
      const form = { ...wantedOf(request, fields), appPage: await readAppPage() }
      const { language, name } = form
      const refuse = (problem: LoginProblem): Reply =>
        pageReply(loginPage({ ...form, problem }), statusOf[problem])
      const enter = (account: Account | null, formerId?: string): Reply => {
        if (!account) return refuse("not_created")
        const old = sessionOf(request)
        if (old) endSession(store, old)
        const session = startSession(store, account.id)
        if (formerId) formerAccounts(store).set(sessionIdOf(session), formerId)
        return redirect(form.redirect, { "Set-Cookie": sessionCookie(request, session) })
      }
      const ticket = fields.get("ticket")
      if (ticket !== null) return enter(askedAccountsOf(store).open(ticket))
      const device = findDeviceAccount(store, keptAccountOf(request))
      const result = await brakeOf(store).attempt(
        nameKey(name),
        addressOf(request),
        () => signIn(store, name, fields.get("password") ?? "", device),
        answer => "problem" in answer && answer.problem === "wrong_password",
      )
      if (result && "account" in result) return enter(result.account, result.formerId)
      if (result && "deviceAccount" in result) {
        const { deviceAccount } = result
        const open = () => restoreAccount(store, deviceAccount, language)
        const newName = nameHere(store, deviceAccount)
        if (nameKey(newName) === nameKey(name)) return enter(open())
        const asked = askedAccountsOf(store).keep(open)
        return pageReply(renamedAccountPage({ ...form, ticket: asked, newName }), 200)
      }
      if (result && "newAccount" in result) {
        const { newAccount } = result
        const asked = askedAccountsOf(store).keep(() => createAccount(store, newAccount, language))
        return pageReply(newAccountPage({ ...form, ticket: asked }), 200)
      }
      return refuse(result?.problem ?? "busy")
    },
  },
  {
    method: "POST",
    path: "/api/auth/logout",
    open: true,
    handle: ({ request, url, store }) => {
      const session = sessionOf(request)
      if (session) endSession(store, session)
      const reply = json({ restoredFrom: restoredFrom(store, knownIn(url)) })
      return { ...reply, headers: { ...reply.headers, "Set-Cookie": clearedCookie(request) } }
    },
  },
  {
    method: "GET",
    path: "/api/auth/me",
    handle: ({ request, store, account }) => {
      try {
        // Asked once for each page, which opens without them when the disk is full.
        const language = languageOfAccount(store, account.id, languagesOf(request))
        offerGuides(store, account.id, language)
        offerTemplates(store, account.id, language)
      } catch (error) {
        console.error("guides and templates", account.id, error)
      }
      const [spaceId = ""] = spacesOfUser(store, account.id)
      const homeObjectId = store.readRow("spaces", spaceId)?.home_object_id ?? null
      return json({
        access: "ok",
        user: { id: account.id, displayName: account.name, email: null, phone: null },
        avatarUrl: null,
        singleUser: false,
        space: { id: spaceId, homeObjectId },
        kept: keepAccount(store, account.id),
        formerId: formerAccounts(store).get(sessionIdOf(sessionOf(request)!)) ?? null,
      })
    },
  },
  {
    method: "GET",
    path: "/api/auth/powersync/token",
    handle: ({ request, url, store, account, sync }) =>
      json({
        token: sync.tokens.issue(account.id, sessionIdOf(sessionOf(request)!)),
        endpoint: `${isSecure(request) ? "https" : "http"}://${hostOf(request)}/sync-service`,
        restoredFrom: restoredFrom(store, knownIn(url)),
        serverStart: startsToTell(store),
      }),
  },
]
