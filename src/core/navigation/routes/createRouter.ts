/**
 * Shows the screen that belongs to the page's address. The place is in the hash, so that the page's own
 * query (`?debug`) stays through all navigation.
 */
import type { ComponentType } from "react"
import { createStateStore, type StateStore } from "#model/store/stateStore.ts"
import { decodeId, type RouteSearch, readSearch } from "./routes.ts"

interface Address {
  readonly pathname: string
  /** With its question mark, or empty. */
  readonly query: string
  /** The hash of the place itself. It follows a second "#" in the page's address. */
  readonly hash: string
}

export interface Place extends Address {
  /** The key of the place's route in the route table. */
  readonly pattern: string
  readonly params: Readonly<Record<string, string>>
  readonly search: object
}

/** Runs at the moment when the place appears. */
type OnShow = (() => unknown) | undefined

export interface Route {
  /** Absent if the route always leads elsewhere. */
  readonly screen?: ComponentType & { readonly preload?: () => Promise<void> }
  /** Where the place leads instead, or null if it is to be shown. */
  readonly leadsTo?: (place: Place) => string | null
  /** The part of the query that the screen gets. Without this, the screen gets all of it. */
  readonly search?: (search: RouteSearch) => object
  /** Prepares the screen. The place before stays on the screen until this has ended. */
  readonly prepare?: (place: Place) => OnShow | Promise<OnShow>
}

/**
 * Routes by pattern: `$name` stands for one step of the path, and `$` alone for every path. The
 * first route that fits counts.
 */
export type RouteTable = Readonly<Record<string, Route>>

export interface RouterState {
  /** The place of the address. Its screen may still be loading. */
  readonly location: Place
  /** The place on the screen. Null until the first one has loaded. */
  readonly shown: Place | null
}

export interface Router {
  readonly routes: RouteTable
  readonly store: StateStore<RouterState>
  readonly state: RouterState
  /** Resolves when the place is shown, or when the user has gone to another one meanwhile. */
  readonly navigate: (to: { readonly href: string; readonly replace?: boolean }) => Promise<void>
  /** Shows the place of the page's address, and follows the address from then on. */
  readonly load: () => Promise<void>
}

export const readAddress = (pageHash: string): Address => {
  const [route = "", ...rest] = pageHash.replace(/^#/, "").split("#")
  const [pathname = "", ...query] = route.split("?")
  return {
    pathname: pathname || "/",
    query: query.length ? `?${query.join("?")}` : "",
    hash: rest.length ? `#${rest.join("#")}` : "",
  }
}

const pathPattern = (pattern: string): RegExp =>
  pattern === "$" ? /^/ : new RegExp(`^${pattern.replace(/\$(\w+)/g, "(?<$1>[^/]+)")}/?$`)

const setAddress = (href: string, replace: boolean): void => {
  const { pathname, search, hash } = window.location
  const isSame = hash === `#${href}`
  const method = replace || isSame ? "replaceState" : "pushState"
  window.history[method](null, "", `${pathname}${search}#${href}`)
}

export const createRouter = (routes: RouteTable): Router => {
  const patterns = Object.keys(routes).map(pattern => ({ pattern, path: pathPattern(pattern) }))

  const findPlace = (): Place => {
    const address = readAddress(window.location.hash)
    for (const { pattern, path } of patterns) {
      const match = path.exec(address.pathname)
      if (!match) continue
      const params = Object.entries(match.groups ?? {}).map(([name, id]) => [name, decodeId(id)])
      const search = readSearch(address.query)
      return {
        ...address,
        pattern,
        params: Object.fromEntries(params),
        search: routes[pattern]!.search?.(search) ?? search,
      }
    }
    throw new Error(`no route fits ${address.pathname}`)
  }

  const store = createStateStore<RouterState>({ location: findPlace(), shown: null })

  const load = async (): Promise<void> => {
    // Listening once is enough. Adding the same listener again changes nothing.
    window.addEventListener("popstate", load)
    let location = findPlace()
    for (;;) {
      const target = routes[location.pattern]!.leadsTo?.(location)
      if (!target) break
      // The address is replaced, so that going back doesn't lead here again.
      setAddress(target, true)
      location = findPlace()
    }
    const { screen, prepare } = routes[location.pattern]!
    const preload = screen?.preload?.()
    let onShow = prepare?.(location)
    if (preload || onShow instanceof Promise) {
      store.setState({ location })
      ;[onShow] = await Promise.all([onShow, preload])
      if (store.getState().location !== location) return
    }
    onShow?.()
    store.setState({ location, shown: location })
  }

  return {
    routes,
    store,
    get state() {
      return store.getState()
    },
    navigate: ({ href, replace = false }) => {
      setAddress(href, replace)
      return load()
    },
    load,
  }
}
