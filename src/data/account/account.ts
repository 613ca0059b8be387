import { dayMs } from "#model/dates/dayMath.ts"
import { currentLanguage, translate } from "#model/i18n/translate.ts"
import { createStateStore } from "#model/store/stateStore.ts"
import { isRecord } from "#shared/lib/isRecord.ts"
import { navigationTimeoutMs } from "#shared/lib/pwa/requestRules.ts"
import { apiFetch, setRequestAccount } from "../api/apiClient.ts"
import { storedText } from "../prefs/localValues.ts"
import { lastAccount } from "./lastAccount.ts"

export interface AccountUser {
  readonly id: string
  readonly displayName: string | null
  readonly email: string | null
  readonly phone: string | null
}

/** The server's answer to the question who is signed in. Members beyond these are kept as well. */
export interface AccountRecord {
  /** "ok" when the user may use the application. */
  readonly access: string
  readonly user: AccountUser
  readonly avatarUrl?: string | null
  readonly singleUser?: boolean
  readonly space?: {
    readonly id: string
    /** The note with which a new device begins. */
    readonly homeObjectId: string | null
    /** Whether no device has made a note yet. */
    readonly isNew?: boolean
  }
  /** The page on which the user manages the account itself. */
  readonly casdoorAccountUrl?: string | null
}

/** The account of this page; null until the server or the cache names one. */
export const accountStore = createStateStore<{ me: AccountRecord | null }>({ me: null })

export const currentAccount = (): AccountRecord | null => accountStore.getState().me

export const setCurrentAccount = (me: AccountRecord | null): void => {
  accountStore.setState({ me })
  setRequestAccount(me?.user?.id ?? null)
}

/** Set while the notes of a signed-out user stay on the device. */
const keptCopy = storedText("plenk-os:kept-copy")

export const markKeptCopy = (): void => {
  keptCopy.write("1")
}

export const hasKeptCopy = (): boolean => keptCopy.read() === "1"

const hasUserId = (value: unknown): boolean =>
  isRecord(value) && isRecord(value.user) && typeof value.user.id === "string" && !!value.user.id

const requestTimeoutMs = 15_000

/** A user whose notes may be opened without asking the server doesn't wait long for its answer. */
const knownAccountTimeoutMs = { normal: 4000, onSlowLine: 500 }

/** Whether the user has already waited for the page, until it came from the device. */
const isLineSlow = (): boolean => {
  const [page] = performance.getEntriesByType("navigation") as PerformanceNavigationTiming[]
  return page !== undefined && page.responseStart - page.requestStart >= navigationTimeoutMs
}

const accountTimeout = (): number => {
  const isKnown = cachedAccountCheck(lastAccount.read(), Date.now()).kind === "trusted"
  if (!isKnown) return requestTimeoutMs
  return isLineSlow() ? knownAccountTimeoutMs.onSlowLine : knownAccountTimeoutMs.normal
}

export const requestAccount = (timeoutMs = requestTimeoutMs): Promise<Response> =>
  apiFetch("/api/auth/me", { credentials: "same-origin" }, { timeoutMs })

/** Null when nobody is signed in; fails when the server gives no clear answer. */
export const fetchAccount = async (): Promise<AccountRecord | null> => {
  const response = await requestAccount(accountTimeout())
  if (response.status === 401) {
    setCurrentAccount(null)
    lastAccount.remove()
    return null
  }
  if (!response.ok) throw new Error(`auth/me ${response.status}`)
  const body: unknown = await response.json()
  // Networks with a sign-in page of their own answer every request with 200 and that page.
  if (!isRecord(body) || typeof body.access !== "string") throw new Error("auth/me: no account")
  if (body.access === "ok" && !hasUserId(body)) throw new Error("auth/me: no user")
  const me = body as unknown as AccountRecord
  setCurrentAccount(me)
  if (me.access !== "ok") lastAccount.remove()
  else if (lastAccount.write({ ...me, confirmedAt: Date.now() })) keptCopy.remove()
  return me
}

const trustedForMs = 30 * dayMs

type CachedAccountCheck =
  | { readonly kind: "none" }
  | { readonly kind: "trusted"; readonly confirmedAt: number; readonly backfilled: boolean }
  | { readonly kind: "expired"; readonly confirmedAt: number }

/** Whether a cached record still opens the application while the server cannot be asked. */
const cachedAccountCheck = (record: unknown, now: number): CachedAccountCheck => {
  if (!isRecord(record) || record.access !== "ok" || !hasUserId(record)) return { kind: "none" }
  const { confirmedAt } = record
  if (typeof confirmedAt !== "number" || !Number.isFinite(confirmedAt)) {
    return { kind: "trusted", confirmedAt: now, backfilled: true }
  }
  // The time of the check lies far ahead if the device's clock was turned back since.
  return confirmedAt > now + dayMs || confirmedAt < now - trustedForMs
    ? { kind: "expired", confirmedAt }
    : { kind: "trusted", confirmedAt, backfilled: false }
}

/** The cached account if it is still trusted; it then becomes the account of this page. */
export const cachedAccount = (now = Date.now()): AccountRecord | null => {
  const stored = lastAccount.read()
  const check = cachedAccountCheck(stored, now)
  if (check.kind !== "trusted" || !isRecord(stored)) return null
  if (check.backfilled && !lastAccount.write({ ...stored, confirmedAt: now })) return null
  const { confirmedAt: _, ...record } = stored
  const me = record as unknown as AccountRecord
  setCurrentAccount(me)
  return me
}

/** Another user may have signed in since the account was cached. */
export const forgetCachedAccount = (): void => {
  lastAccount.remove()
}

export const isCachedAccountExpired = (now = Date.now()): boolean =>
  cachedAccountCheck(lastAccount.read(), now).kind === "expired"

/** The address of the sign-in page, which then leads back to the present address. */
export const loginAddress = (): string =>
  `/api/auth/login?${new URLSearchParams({ redirect: `/app/${location.hash}`, language: currentLanguage() })}`

/**
 * Signs out. `lastOp` is the last operation of the server that this device knows; from it the
 * server can tell whether it has lost some.
 */
export const signOutRequest = async (lastOp = ""): Promise<unknown> => {
  const response = await apiFetch(
    `/api/auth/logout?lastOp=${lastOp}`,
    { method: "POST", credentials: "same-origin", redirect: "error" },
    { timeoutMs: requestTimeoutMs },
  )
  if (!response.ok) throw new Error(`auth/logout ${response.status}`)
  lastAccount.remove()
  setCurrentAccount(null)
  const body: unknown = await response.json().catch(() => null)
  return isRecord(body) ? body.restoredFrom : null
}

/** A name for an account that tells it from other accounts of the same person. */
export const accountLabel = (user: Partial<AccountUser>): string | null => {
  const name = user.displayName?.trim() || null
  const contact = user.email?.trim() || user.phone?.trim() || null
  return name && contact
    ? translate("sessionGuard.accountWithContact", { name, contact })
    : (name ?? contact)
}
