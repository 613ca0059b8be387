import { createHmac, randomBytes, timingSafeEqual } from "node:crypto"
import { endOfSession } from "../accounts/accounts.ts"
import type { Store } from "../store/openStore.ts"

/** What a device shows to the sync service instead of its session cookie. */
export interface SyncTokens {
  /** The token is good for as long as the session is. */
  issue(userId: string, sessionId: string, now?: number): string
  /** Null for a token that is forged, damaged, past its time or from before the user signed out. */
  verify(token: string, now?: number): SyncGrant | null
}

export interface SyncGrant {
  readonly userId: string
  /** Epoch ms. */
  readonly expiresAt: number
  /** Aborts when the user signs out. */
  readonly signedOut?: AbortSignal
}

interface Claims extends Pick<SyncGrant, "userId" | "expiresAt"> {
  readonly sessionId: string
}

export const createSyncTokens = (store: Store, lifetimeMs: number): SyncTokens => {
  // After a restart devices ask for a new token, and hear whether the server was restored from a backup.
  const key = randomBytes(32)
  const sign = (claims: string) => createHmac("sha256", key).update(claims).digest()
  return {
    issue: (userId, sessionId, now = Date.now()) => {
      const content: Claims = { userId, sessionId, expiresAt: now + lifetimeMs }
      const claims = Buffer.from(JSON.stringify(content)).toString("base64url")
      return `${claims}.${sign(claims).toString("base64url")}`
    },
    verify: (token, now = Date.now()) => {
      const [claims = "", signature = ""] = token.split(".")
      const given = Buffer.from(signature, "base64url")
      const expected = sign(claims)
      if (given.length !== expected.length || !timingSafeEqual(given, expected)) return null
      const content = JSON.parse(Buffer.from(claims, "base64url").toString()) as Claims
      const { userId, sessionId = "", expiresAt } = content
      const signedOut = expiresAt > now ? endOfSession(store, sessionId) : null
      return signedOut && { userId, expiresAt, signedOut }
    },
  }
}

/** The token of an `Authorization: Token …` header or its twin in the socket's set-up. */
export const tokenOfHeader = (header: unknown): string =>
  typeof header === "string" ? (/^(?:Token|Bearer) (.+)$/.exec(header)?.[1] ?? "") : ""
