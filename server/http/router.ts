import type { Exchange, Reply, SignedInExchange } from "./exchange.ts"

/** A reply, or nothing when the handler has answered by itself. */
type Handled = Reply | undefined | Promise<Reply | undefined>

/**
 * One line of the route table. A path may hold names (`/api/assets/:id`), each for one segment,
 * and end in `/*` for whatever follows. Only signed-in users pass, unless the route is open to all.
 */
export type Route = { readonly method: string; readonly path: string } & (
  | { readonly handle: (exchange: SignedInExchange) => Handled; readonly open?: false }
  | { readonly handle: (exchange: Exchange) => Handled; readonly open: true }
)

export interface FoundRoute {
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

export const createRouter = (routes: readonly Route[]) => {
  const table = routes.map(route => ({ route, pattern: route.path.split("/") }))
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
