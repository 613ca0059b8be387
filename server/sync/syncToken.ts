import { createHmac, randomBytes, timingSafeEqual } from "node:crypto"
import type { Store } from "../store/openStore.ts"

/** What a device shows to the sync service instead of its session cookie. */
export interface SyncTokens {
  issue(userId: string, now?: number): string
  /** Null for a token that is forged, damaged or past its time. */
  verify(token: string, now?: number): SyncGrant | null
}

export interface SyncGrant {
  readonly userId: string
  /** Epoch ms. */
  readonly expiresAt: number
}

/** The key lives in the database, so that tokens stay good over a restart. */
const signingKey = (store: Store): Buffer => {
  store.db
    .prepare("INSERT OR IGNORE INTO meta (key, value) VALUES ('token_key', ?)")
    .run(randomBytes(32).toString("base64"))
  const key = store.db
    .prepare<[], string>("SELECT value FROM meta WHERE key = 'token_key'")
    .pluck()
    .get()!
  return Buffer.from(key, "base64")
}

export const createSyncTokens = (store: Store, lifetimeMs: number): SyncTokens => {
  const key = signingKey(store)
  const sign = (claims: string) => createHmac("sha256", key).update(claims).digest()
  return {
    issue: (userId, now = Date.now()) => {
      const grant: SyncGrant = { userId, expiresAt: now + lifetimeMs }
      const claims = Buffer.from(JSON.stringify(grant)).toString("base64url")
      return `${claims}.${sign(claims).toString("base64url")}`
    },
    verify: (token, now = Date.now()) => {
      const [claims = "", signature = ""] = token.split(".")
      const given = Buffer.from(signature, "base64url")
      const expected = sign(claims)
      if (given.length !== expected.length || !timingSafeEqual(given, expected)) return null
      const grant = JSON.parse(Buffer.from(claims, "base64url").toString()) as SyncGrant
      return grant.expiresAt > now ? grant : null
    },
  }
}

/** The token of an `Authorization: Token …` header or its twin in the socket's set-up. */
export const tokenOfHeader = (header: unknown): string =>
  typeof header === "string" ? (/^(?:Token|Bearer) (.+)$/.exec(header)?.[1] ?? "") : ""
