/**
 * Each browser keeps a token for every account that has signed in there. It only shows that a sign-in
 * comes from the owner's browser and not from somebody who guesses passwords. It doesn't replace a
 * password.
 */
import { createHmac, hkdfSync } from "node:crypto"
import type { IncomingMessage } from "node:http"
import { nameKey } from "#exchange/serverTerms.ts"
import { cookieOf, serverCookie } from "../http/requestHead.ts"
import { perStore, type Store } from "../store/openStore.ts"

const cookieName = "morvi-known"
const keptSeconds = 400 * 86_400
/** The most accounts that one browser remembers, as on a family's computer. */
const mostTokens = 10

const keyOf = perStore(({ databaseId }) =>
  Buffer.from(hkdfSync("sha256", databaseId, "", "known browsers", 32)),
)

const tokenOf = (store: Store, name: string): string =>
  createHmac("sha256", keyOf(store)).update(nameKey(name)).digest("base64url").slice(0, 22)

const tokensIn = (request: IncomingMessage): string[] =>
  cookieOf(request, cookieName)?.split(".").slice(0, mostTokens) ?? []

export const isKnownBrowser = (store: Store, request: IncomingMessage, name: string): boolean =>
  tokensIn(request).includes(tokenOf(store, name))

/** The cookie to send with the answer to a sign-in. */
export const knownBrowserCookie = (
  store: Store,
  request: IncomingMessage,
  name: string,
): string => {
  const tokens = new Set([tokenOf(store, name), ...tokensIn(request)])
  const value = [...tokens].slice(0, mostTokens).join(".")
  return serverCookie(request, cookieName, { value, path: "/api/auth", maxAge: keptSeconds })
}
