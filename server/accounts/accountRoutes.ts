/*
 * Signs people in and out, tells the page about its account and gives devices their tokens for
 * syncing. The form of the sign-in page goes through `wantedOf` to `signInWith`, which either
 * starts a session or answers with a page again. A name without an account leads to a second page
 * with a ticket, whose form comes back to the same route. Routes marked `open` also answer without
 * a session, while the others rely on having an account and a session cookie. Password checks of
 * the form and of the device question pass through one brake for each store.
 */
import type { IncomingMessage } from "node:http"
import { type DeviceOwnerState, nameKey, signInPath } from "#exchange/serverTerms.ts"
import { pickLanguage } from "#model/i18n/languages.ts"
import { isRecord } from "#shared/lib/isRecord.ts"
import { parseJsonText } from "#shared/lib/parseJsonText.ts"
import { ownerOf } from "../fairness/owners.ts"
import { answerInTurn } from "../fairness/turns.ts"
import { offerGuides } from "../guides/ownGuides.ts"
import type { Route } from "../http/exchange.ts"
import { readBody } from "../http/readBody.ts"
import { failure, json, type Reply, redirect } from "../http/reply.ts"
import {
  addressOf,
  clearedCookies,
  hostOf,
  isSecure,
  languagesOf,
  sessionCookie,
  sessionOf,
  sessionsOf,
} from "../http/requestHead.ts"
import { offerTemplates } from "../store/officialTemplates.ts"
import { perStore, type Store } from "../store/openStore.ts"
import { spacesOfUser } from "../store/ownRows.ts"
import { findLoss, knownOps, restoredFrom, startsToTell } from "../sync/serverStarts.ts"
import { languageOfAccount } from "./accountLanguage.ts"
import {
  type Account,
  accountOfSession,
  beginNotes,
  createAccount,
  createPendingAccounts,
  endSession,
  findDeviceOwner,
  isOldSession,
  sessionIdOf,
  signIn,
  startSession,
} from "./accounts.ts"
import { isKnownBrowser, knownBrowserCookie } from "./knownBrowsers.ts"
import {
  type LoginForm,
  type LoginProblem,
  loginPage,
  newAccountPage,
  signInAddress,
} from "./loginPage.ts"
import { createSignInBrake, type SignInAttempt, siteOf } from "./signInBrake.ts"

/**
 * Shared by the sign-in form and the device question, so that changing from one to the other
 * doesn't begin a new count.
 */
const brakeOf = perStore(createSignInBrake)
/**
 * Holds what was entered between two requests: `keep` gives out the ticket that `open` takes back,
 * so both need the same instance.
 */
const pendingAccountsOf = perStore(createPendingAccounts)

/**
 * Attempts are counted under the key of the name rather than under its spelling.
 */
const attemptOf = (store: Store, request: IncomingMessage, name: string): SignInAttempt => ({
  name: nameKey(name),
  address: addressOf(request),
  isKnown: isKnownBrowser(store, request, name),
})

/** The page to open after the sign-in. Addresses outside of the application are replaced by its start. */
const safeRedirect = (wanted: string | null): string => {
  const home = "/app/"
  const base = "http://local"
  if (wanted === null || !URL.canParse(wanted, base)) return home
  // Parsing also resolves dots, so the check sees the final path: "/app/../api" becomes "/api" and
  // is replaced by the start, as is "//other/app/", whose origin differs. "/app/x?y#z" is kept
  // whole. The result has no origin, so it stays on the host that the browser has asked.
  const { origin, pathname, search, hash } = new URL(wanted, base)
  return origin === base && pathname.startsWith(home) ? pathname + search + hash : home
}

/**
 * Pages can contain a name and a ticket, so no cache may keep them.
 */
const pageReply = (body: string, status: number): Reply => ({
  status,
  headers: { "Content-Type": "text/html; charset=utf-8", "Cache-Control": "no-store" },
  body,
})

/** The values that the sign-in page needs, from its address or from its form. */
const wantedOf = (request: IncomingMessage, fields: URLSearchParams) => ({
  redirect: safeRedirect(fields.get("redirect")),
  name: fields.get("name") ?? "",
  language: pickLanguage(languagesOf(request), fields.get("show") ?? fields.get("language")),
})

/** The last operation that the device has received; see `findLoss`. */
const knownIn = ({ searchParams }: URL): string => searchParams.get("lastOp") ?? ""

/**
 * The type asks for a status for each problem, so a new problem without one doesn't compile.
 */
const statusOf: Readonly<Record<LoginProblem, number>> = {
  missing: 400,
  too_long: 400,
  too_short: 400,
  wrong_password: 401,
  closed: 403,
  busy: 429,
  not_created: 409,
  other_password: 400,
  fault: 503,
}

const refusal = (form: LoginForm, problem: LoginProblem): Reply =>
  pageReply(loginPage({ ...form, problem }), statusOf[problem])

/** Answers the form of the sign-in page, or that of the question whether to create an account. */
const signInWith = async (
  store: Store,
  request: IncomingMessage,
  fields: URLSearchParams,
  form: LoginForm & { readonly name: string },
): Promise<Reply> => {
  const { language, name } = form
  // The common end of both ways in. Null means that no account came about, which gives a 409.
  const enter = (account: Account | null): Reply => {
    if (!account) return refusal(form, "not_created")
    beginNotes(store, account, language)
    // The browser's cookies are about to be replaced, so the sessions that it brought would
    // otherwise live on with nobody to end them.
    for (const old of sessionsOf(request)) endSession(store, old)
    const session = startSession(store, account.id)
    const cookies = [
      sessionCookie(request, session),
      knownBrowserCookie(store, request, account.name),
    ]
    return redirect(form.redirect, { "Set-Cookie": cookies })
  }
  const password = fields.get("password") ?? ""
  const ticket = fields.get("ticket")
  // Only the language was pressed.
  if (fields.has("show")) {
    // This comes before the password is looked at, so a change of language neither counts as an
    // attempt nor uses up the ticket, which goes back into the page.
    return pageReply(ticket === null ? loginPage(form) : newAccountPage({ ...form, ticket }), 200)
  }
  if (ticket !== null) {
    // There are three outcomes. Another password than before shows the page again with the same
    // ticket. Null goes through `enter` and becomes "not_created". Otherwise the account is
    // created only now.
    const opened = pendingAccountsOf(store).open(ticket, password)
    if (opened !== "other_password") {
      return enter(opened && createAccount(store, opened, language))
    }
    return pageReply(newAccountPage({ ...form, ticket, problem: opened }), statusOf[opened])
  }
  const result = await brakeOf(store).attempt(
    attemptOf(store, request, name),
    () => signIn(store, name, password, form.isClosed),
    answer => {
      // Tells the brake how the attempt went. Only a wrong password counts as wrong; a new name or
      // a password that is too short is neither right nor wrong.
      if ("account" in answer) return "right"
      return "problem" in answer && answer.problem === "wrong_password" ? "wrong" : null
    },
  )
  if (result && "account" in result) return enter(result.account)
  if (result && "newAccount" in result) {
    const { newAccount } = result
    // Nothing is created yet. The entry is kept under the network of the request until the second
    // form brings the ticket.
    const site = siteOf(addressOf(request))
    const newTicket = pendingAccountsOf(store).keep(site, password, newAccount)
    return pageReply(newAccountPage({ ...form, ticket: newTicket }), 200)
  }
  // The brake gives null when it hasn't let the attempt through, and that becomes "busy" with
  // status 429.
  return refusal(form, result?.problem ?? "busy")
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
    handle: async ({ request, url, isClosed, readAppPage }) => {
      const appPage = await readAppPage()
      const form = { ...wantedOf(request, url.searchParams), isClosed, appPage }
      return pageReply(loginPage(form), 200)
    },
  },
  {
    method: "POST",
    path: "/api/auth/login",
    open: true,
    handle: async ({ request, store, isClosed, readAppPage }) => {
      const fields = new URLSearchParams((await readBody(request, 16_384)).toString())
      // Built before the `try`, since the answer to a fault shows the same form again.
      const form = { ...wantedOf(request, fields), isClosed, appPage: await readAppPage() }
      try {
        // Without `await`, a rejected promise would leave the function past the `catch`, and the
        // browser would get no page.
        return await signInWith(store, request, fields, form)
      } catch (error) {
        // As on a full disk. Browsers show the answer as a page.
        console.error("sign-in", error)
        return refusal(form, "fault")
      }
    },
  },
  {
    method: "POST",
    path: "/api/auth/logout",
    open: true,
    handle: ({ request, url, store }) => {
      const session = sessionOf(request)
      // Looked up before the sessions are ended below, since afterwards no account would be found.
      const account = session && accountOfSession(store, session)
      const known = knownIn(url)
      // The server may have lost the session, too. The device then has to name a run of the server: with
      // the number of an operation alone, strangers could find out when people write.
      const mayAsk = account || known.includes(".")
      // With a session, "123" may be asked about. Without one, "123" gives 0 and only a form such
      // as "123.abc-1" is looked up.
      const reply = json({ restoredFrom: mayAsk ? findLoss(store, known) : 0 })
      // A browser can bring an old session together with its successor, so all that it has sent
      // are ended.
      for (const each of sessionsOf(request)) endSession(store, each)
      return { ...reply, headers: { ...reply.headers, "Set-Cookie": clearedCookies(request) } }
    },
  },
  {
    method: "GET",
    path: "/api/auth/me",
    handle: async ({ request, store, account }) => {
      // Declared outside of the `try`, so that the answer can be given whether or not the steps in
      // it succeed.
      const cookies: string[] = []
      try {
        // Called once for each page. The page opens without guides and templates if the disk is full.
        const language = languageOfAccount(store, account.id, languagesOf(request))
        // Written at once, and in turns: others wait for the disk, and a program can ask in another language each time.
        await answerInTurn(ownerOf(store, account.id), "guides and templates", async () =>
          store.transaction(() => {
            // Guides and templates share one transaction, so a failure leaves neither of them half
            // written.
            offerGuides(store, account.id, language)
            offerTemplates(store, account.id, language)
          }),
        )
        // This route isn't open, so the request has brought a session.
        const session = sessionOf(request)!
        if (isOldSession(session)) {
          // The successor is tied to the old session, which isn't ended here: another tab may have
          // sent it at the same moment, and signing out later ends them together. If this fails,
          // the old session simply stays in use.
          cookies.push(sessionCookie(request, startSession(store, account.id, session)))
        }
      } catch (error) {
        console.error("guides and templates", account.id, error)
      }
      const [spaceId = ""] = spacesOfUser(store, account.id)
      const homeObjectId = store.readRow("spaces", spaceId)?.home_object_id ?? null
      // The space is new while it holds nothing but its home object. `IS NOT` also works when
      // there is no home object: with `<>`, a comparison with NULL would match no row, and a space
      // full of notes would pass for new.
      const isNew = !store.db
        .prepare("SELECT 1 FROM objects WHERE space_id = ? AND id IS NOT ? LIMIT 1")
        .get(spaceId, homeObjectId)
      const reply = json({
        access: "ok",
        user: { id: account.id, displayName: account.name, email: null, phone: null },
        avatarUrl: null,
        singleUser: false,
        space: { id: spaceId, homeObjectId, isNew },
      })
      // The browser's last sign-in was long ago, or before browsers were remembered.
      if (!isKnownBrowser(store, request, account.name)) {
        cookies.push(knownBrowserCookie(store, request, account.name))
      }
      return { ...reply, headers: { ...reply.headers, "Set-Cookie": cookies } }
    },
  },
  {
    // Asked when somebody signs in on a device that has another account's notes.
    method: "POST",
    path: "/api/auth/device-owner",
    handle: async ({ request, store }) => {
      const body = parseJsonText((await readBody(request, 16_384)).toString())
      // Text that can't be parsed ends here too, as it gives no record.
      if (!isRecord(body) || typeof body.id !== "string") throw failure(400, "invalid_body")
      const { id, password } = body
      const owner = findDeviceOwner(store, id)
      const answer = (state: DeviceOwnerState) => json({ state })
      if (!owner) return answer("lost")
      // Without a password, the answer only says that the account exists.
      if (typeof password !== "string") return answer("known")
      // The name comes from the account that was found, not from the request, so attempts here
      // count against the same name as those at the sign-in form.
      const isProven = await brakeOf(store).attempt(
        attemptOf(store, request, owner.name),
        () => owner.prove(password),
        isRight => (isRight ? "right" : "wrong"),
      )
      // Null has to be told apart first, because it is falsy like a wrong password. It means that
      // the brake let nothing through, so nothing is known about the password.
      return answer(isProven === null ? "busy" : isProven ? "proven" : "known")
    },
  },
  {
    method: "GET",
    path: "/api/auth/powersync/token",
    handle: ({ request, url, store, account, sync }) => {
      const known = knownIn(url)
      // The token is issued for this session and not just for the account.
      const sessionId = sessionIdOf(sessionOf(request)!)
      // The token, the loss and the starts are all derived from the same claim of the device. The
      // claim is text from the address and can be anything, so it goes through functions that
      // judge it and isn't used as a number here. The endpoint repeats the host and the protocol
      // with which the browser came.
      return json({
        token: sync.tokens.issue(account.id, sessionId, knownOps(store, known)),
        endpoint: `${isSecure(request) ? "https" : "http"}://${hostOf(request)}/sync-service`,
        restoredFrom: restoredFrom(store, known),
        serverStart: startsToTell(store, known),
      })
    },
  },
]
