import { randomUUID } from "node:crypto"
import type { NewAccount } from "./accounts.ts"

const keptMs = 15 * 60_000
const mostKept = 1000

/**
 * Accounts that somebody was asked about before they are made. The page that asks knows only a ticket,
 * so no password leaves the server again.
 */
export const createNewAccounts = () => {
  const kept = new Map<string, { readonly account: NewAccount; readonly until: number }>()
  return {
    keep: (account: NewAccount): string => {
      const now = Date.now()
      // The oldest come first.
      for (const [ticket, { until }] of kept) {
        if (until > now && kept.size < mostKept) break
        kept.delete(ticket)
      }
      const ticket = randomUUID()
      kept.set(ticket, { account, until: now + keptMs })
      return ticket
    },
    find: (ticket: string): NewAccount | null => {
      const found = kept.get(ticket)
      return found && found.until > Date.now() ? found.account : null
    },
  }
}
