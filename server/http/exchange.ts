import type { IncomingMessage, ServerResponse } from "node:http"
import type { SyncedTable } from "#exchange/syncedTables.ts"
import type { Account } from "../accounts/accounts.ts"
import type { Store } from "../store/openStore.ts"
import type { SyncService } from "../sync/syncService.ts"
import type { Reply } from "./reply.ts"

/** One request on its way through the server, with what its handler needs. */
export interface Exchange {
  readonly request: IncomingMessage
  readonly response: ServerResponse
  readonly url: URL
  /** The parts of the path that the route names. */
  readonly params: Readonly<Record<string, string>>
  readonly store: Store
  readonly sync: SyncService
  /** The page that the application starts from. */
  readonly readAppPage: () => Promise<string>
}

/** An exchange of someone who is signed in. */
export interface SignedInExchange extends Exchange {
  readonly account: Account
}

/** A reply, or nothing when the handler has answered by itself. */
type Handled = Reply | undefined | Promise<Reply | undefined>

/**
 * One line of the route table. A path may hold names (`/api/assets/:id`), each for one segment,
 * and end in `/*` for whatever follows. Only signed-in users pass, unless the route is open to all.
 */
export type Route = { readonly method: string; readonly path: string } & (
  | {
      readonly handle: (exchange: SignedInExchange) => Handled
      readonly open?: false
      /**
       * For each name in the path the table that it names a row of, or null when it names none.
       * Whoever asks for a row that isn't theirs hears that there is none.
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

/** Forgetting to say what a path names would open other people's rows. */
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
