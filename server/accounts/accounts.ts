import { createHash, randomBytes, randomUUID } from "node:crypto"
import { maxNameLength, nameKey } from "#exchange/serverTerms.ts"
import { dayMs } from "#model/dates/dayMath.ts"
import type { Language } from "#model/i18n/languages.ts"
import { perStore, type Store } from "../store/openStore.ts"
import { spacesOfUser } from "../store/ownRows.ts"
import { isOldHash } from "./passwordHashes.ts"
import { checkPassword, hashPassword } from "./passwords.ts"
import { createStarterSpace } from "./starterSpace.ts"

/** An account. Its `id` is also that of its row in `users`. */
export interface Account {
  readonly id: string
  readonly name: string
}

export const maxPasswordLength = 1000
/** For new accounts. Older accounts can have shorter passwords. */
export const minPasswordLength = 8

export type SignInProblem = "missing" | "too_long" | "too_short" | "wrong_password" | "closed"

/** An account that doesn't exist yet and whose name is free. */
export interface NewAccount {
  readonly name: string
  /** The hash of the password. */
  readonly password: string
}

type SignIn =
  | { readonly account: Account }
  | { readonly problem: SignInProblem }
  | { readonly newAccount: NewAccount }

const findAccount = (store: Store, name: string) =>
  store.db
    .prepare<[string], Account & { password: string }>(
      "SELECT id, name, password FROM accounts WHERE name_key = ?",
    )
    .get(nameKey(name))

/** `isClosed`: only those who have an account get in. */
export const signIn = async (
  store: Store,
  name: string,
  password: string,
  isClosed = false,
): Promise<SignIn> => {
  const key = nameKey(name)
  if (key === "" || password === "") return { problem: "missing" }
  if (key.length > maxNameLength || password.length > maxPasswordLength) {
    return { problem: "too_long" }
  }
  const found = findAccount(store, name)
  if (found && (await checkPassword(password, found.password))) {
    if (isOldHash(found.password)) {
      const renewed = await hashPassword(password)
      store.db.prepare("UPDATE accounts SET password = ? WHERE id = ?").run(renewed, found.id)
    }
    return { account: { id: found.id, name: found.name } }
  }
  if (found) return { problem: "wrong_password" }
  if (isClosed) return { problem: "closed" }
  if ([...password].length < minPasswordLength) return { problem: "too_short" }
  return { newAccount: { name: name.trim(), password: await hashPassword(password) } }
}

/**
 * Creates the account. Returns the same one if called twice, and null if somebody else has taken the name.
 */
export const createAccount = (
  store: Store,
  { name, password }: NewAccount,
  language: Language,
): Account | null =>
  store.transaction(() => {
    const taken = findAccount(store, name)
    if (taken) return taken.password === password ? { id: taken.id, name: taken.name } : null
    const account = { id: randomUUID(), name }
    store.db
      .prepare(
        "INSERT INTO accounts (id, name, name_key, password, created_at) VALUES (?, ?, ?, ?, ?)",
      )
      .run(account.id, name, nameKey(name), password, new Date().toISOString())
    createStarterSpace(store, account, language)
    return account
  })

/**
 * Gives an account its first notes if the command for passwords has made it. Devices would take notes that another
 * process writes for a sign of a restored server.
 */
export const beginNotes = (store: Store, account: Account, language: Language): void =>
  store.transaction(() => {
    if (spacesOfUser(store, account.id).length === 0) createStarterSpace(store, account, language)
  })

/**
 * The name of the account whose notes are on a device, and a check of its password. Null if the server has
 * lost the account.
 */
export const findDeviceOwner = (store: Store, id: string) => {
  const found = store.db
    .prepare<[string], { name: string; password: string }>(
      "SELECT name, password FROM accounts WHERE id = ?",
    )
    .get(id)
  if (!found) return null
  const { name, password } = found
  const prove = async (given: string): Promise<boolean> =>
    given.length <= maxPasswordLength && (await checkPassword(given, password))
  return { name, prove }
}

/** The days after which an unused session ends. */
export const sessionDays = 90
const sessionMs = sessionDays * dayMs

const tokenBytes = 33

/**
 * Whether the session began when its token could stand in a plain cookie, and was shorter. It gets a
 * successor when the next page opens, and isn't prolonged.
 */
export const isOldSession = (token: string): boolean => token.length < (tokenBytes / 3) * 4

const tokenHash = (token: string): Buffer => createHash("sha256").update(token).digest()

/** An id for a session that doesn't reveal its token. */
export const sessionIdOf = (token: string): string => tokenHash(token).toString("base64url")

/**
 * Starts a session, perhaps as the successor of an old one, and returns its token for the browser's cookie.
 * The server stores only a hash of it.
 */
export const startSession = (store: Store, accountId: string, replaced?: string): string => {
  const token = randomBytes(tokenBytes).toString("base64url")
  const now = Date.now()
  store.transaction(() => {
    store.db.prepare("DELETE FROM sessions WHERE expires_at < ?").run(now)
    store.db
      .prepare(
        "INSERT INTO sessions (token_hash, account_id, expires_at, origin) VALUES (?, ?, ?, ?)",
      )
      .run(tokenHash(token), accountId, now + sessionMs, replaced ? tokenHash(replaced) : null)
  })
  return token
}

export const accountOfSession = (store: Store, token: string): Account | null => {
  const now = Date.now()
  const hash = tokenHash(token)
  const found = store.db
    .prepare<[Buffer, number], Account & { expires_at: number }>(
      `SELECT accounts.id, name, expires_at FROM sessions JOIN accounts ON accounts.id = account_id
       WHERE token_hash = ? AND expires_at > ?`,
    )
    .get(hash, now)
  if (!found) return null
  // Each use prolongs the session, which is stored once a day at most.
  if (found.expires_at < now + sessionMs - dayMs && !isOldSession(token)) {
    try {
      store.db
        .prepare("UPDATE sessions SET expires_at = ? WHERE token_hash = ?")
        .run(now + sessionMs, hash)
    } catch {
      // A full disk must not keep people from reading. The next use tries again.
    }
  }
  return { id: found.id, name: found.name }
}

const endings = perStore(() => new Map<string, AbortController>())

/** Ends a session, the old one that it has replaced, and others that have replaced that one, too. */
export const endSession = (store: Store, token: string): void => {
  const ended = store.db
    .prepare<[Buffer], Buffer>(
      `WITH first AS (SELECT coalesce(origin, token_hash) FROM sessions WHERE token_hash = ?)
       DELETE FROM sessions WHERE token_hash IN first OR origin IN first RETURNING token_hash`,
    )
    .pluck()
  for (const hash of ended.all(tokenHash(token))) {
    const id = hash.toString("base64url")
    endings(store).get(id)?.abort()
    endings(store).delete(id)
  }
}

/** A signal that fires when the session ends. Null if it has ended already. */
export const sessionEndSignal = (store: Store, sessionId: string): AbortSignal | null => {
  const hash = Buffer.from(sessionId, "base64url")
  if (!store.db.prepare("SELECT 1 FROM sessions WHERE token_hash = ?").get(hash)) return null
  let ending = endings(store).get(sessionId)
  if (!ending) endings(store).set(sessionId, (ending = new AbortController()))
  return ending.signal
}

/** Fires the signals of sessions that another process has ended: the command for a new password. */
export const noticeEndedSessions = (store: Store): void => {
  for (const [id, ending] of endings(store)) {
    if (sessionEndSignal(store, id)) continue
    ending.abort()
    endings(store).delete(id)
  }
}

const keptMs = 15 * 60_000
/** Of one site, so that strangers can't use up the tickets of everybody. */
const mostKept = 20

interface PendingAccount {
  readonly site: string
  readonly account: NewAccount
  /** The hash of the confirming password, salted by the ticket. */
  readonly digest: string
  readonly until: number
}

/**
 * Accounts that are created once the user has confirmed it. The page that asks gets only a ticket, so that
 * the password isn't sent back to the browser.
 */
export const createPendingAccounts = () => {
  const kept = new Map<string, PendingAccount>()
  const digestOf = (ticket: string, password: string): string =>
    createHash("sha256")
      .update(`${ticket} ${password.normalize("NFKC")}`)
      .digest("base64")
  return {
    keep: (site: string, password: string, account: NewAccount): string => {
      const now = Date.now()
      // The map begins with the oldest.
      for (const [ticket, { until }] of kept) {
        if (until > now) break
        kept.delete(ticket)
      }
      const ofSite = [...kept].filter(([, pending]) => pending.site === site)
      if (ofSite.length >= mostKept) kept.delete(ofSite[0]![0])
      const ticket = randomUUID()
      const pending = { site, account, digest: digestOf(ticket, password), until: now + keptMs }
      // A copy, since parts of a text keep all of it in memory: here the whole request.
      kept.set(ticket, structuredClone(pending))
      return ticket
    },
    /** `password` is what the user has confirmed. Null if the ticket is unknown or too old. */
    open: (ticket: string, password: string): NewAccount | "other_password" | null => {
      const found = kept.get(ticket)
      if (!found || found.until < Date.now()) return null
      return found.digest === digestOf(ticket, password) ? found.account : "other_password"
    },
  }
}
