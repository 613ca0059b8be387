import { cachedAccount, fetchAccount } from "#data/account/account.ts"
import type { GateResult } from "./taskRunner.ts"

/** Null when the notes may open. Every answer, or none, leads to one of the two. */
export const checkAccess = async (): Promise<GateResult | null> => {
  try {
    const me = await fetchAccount()
    if (!me) return { gate: "login", me }
    return me.access === "ok" ? null : { gate: me.access, me }
  } catch (error) {
    console.warn("[startup] the server names no account", error)
    return cachedAccount() ? null : { gate: "offline", me: null }
  }
}
