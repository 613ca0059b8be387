import type { IncomingMessage, ServerResponse } from "node:http"
import type { SyncedTable } from "#exchange/syncedTables.ts"
import type { Account } from "../accounts/accounts.ts"
import type { Store } from "../store/openStore.ts"
import type { SyncService } from "../sync/syncService.ts"
import type { Reply } from "./reply.ts"

/** A request with everything that its handler needs. */
export interface Exchange {
  readonly request: IncomingMessage
  readonly response: ServerResponse
  readonly url: URL
  /** The values of the names in the route's path. */
  readonly params: Readonly<Record<string, string>>
  readonly store: Store
  readonly sync: SyncService
  /** Whether the server takes no new names; see `SIGN_UP` in the README. */
  readonly isClosed: boolean
  /** Reads the application's index page. */
  readonly readAppPage: () => Promise<string>
}

export interface SignedInExchange extends Exchange {
  readonly account: Account
}

/** A reply, or undefined if the handler has written the response itself. */
type Handled = Reply | undefined | Promise<Reply | undefined>

/**
 * An entry in the table of routes. The path can have names for single segments (`/api/assets/:id`) and end
 * in `/*` for any rest. Only signed-in users get through, unless `open` is true.
 */
export type Route = { readonly method: string; readonly path: string } & (
  | {
      readonly handle: (exchange: SignedInExchange) => Handled
      readonly open?: false
      /** Whether its memory is that for saving. */
      readonly saves?: true
      /**
       * The table to which each id in the path belongs, or null if it is no row's id. The router answers
       * 404 for rows of other accounts.
       */
      readonly names?: Readonly<Record<string, SyncedTable | null>>
    }
  | { readonly handle: (exchange: Exchange) => Handled; readonly open: true }
)

interface FoundRoute {
  readonly route: Route
  readonly params: Readonly<Record<string, string>>
}

const matchPath = (pattern: readonly string[], path: readonly string[]) => {
  const open = pattern.at(-1) === "*"
  if (open ? path.length < pattern.length : path.length !== pattern.length) return null
  const params: Record<string, string> = {}
  for (const [at, part] of (open ? pattern.slice(0, -1) : pattern).entries()) {
    const value = path[at]!
    if (part.startsWith(":") && value !== "") params[part.slice(1)] = value
    else if (part !== value) return null
  }
  return params
}

const decodeSegments = (path: string): string[] | null => {
  try {
    return path.split("/").map(decodeURIComponent)
  } catch {
    return null
  }
}

/** Throws if a route doesn't say what its ids are. Rows of other accounts would be open then. */
const requireNames = (route: Route, pattern: readonly string[]): void => {
  if (route.open) return
  for (const part of pattern) {
    if (part.startsWith(":") && route.names?.[part.slice(1)] === undefined) {
      throw new Error(`${route.method} ${route.path} doesn't say what ${part} names`)
    }
  }
}

export const createRouter = (routes: readonly Route[]) => {
  const table = routes.map(route => {
    const pattern = route.path.split("/")
    requireNames(route, pattern)
    return { route, pattern }
  })
  return (method: string, path: string): FoundRoute | "wrong_method" | null => {
    const segments = decodeSegments(path)
    if (!segments) return null
    let wrongMethod = false
    for (const { route, pattern } of table) {
      const params = matchPath(pattern, segments)
      if (params && route.method === method) return { route, params }
      wrongMethod ||= params !== null
    }
    return wrongMethod ? "wrong_method" : null
  }
}
