import {
  type AnyRouter,
  createRootRoute,
  createRoute,
  createRouter,
  type RouteComponent,
  redirect,
} from "@tanstack/react-router"
import { createHashHistory } from "#core/navigation/hashHistory.ts"
import { lazyRoute } from "#core/navigation/lazyComponents.tsx"
import { objectPath } from "#core/navigation/linkForms.ts"
import {
  mapObjectPath,
  type RouteSearch,
  readLegacyNotesSearch,
  readNotesSearch,
  searchText,
} from "#core/navigation/routes.ts"
import { prepareNote } from "#data/notes/bodyLoading.ts"
import { currentSpaceId, homeObjectId } from "#data/sync/currentSpace.ts"
import { isDayString } from "#model/dates/dayMath.ts"
import { reporter } from "#shared/lib/reporter.ts"
import { DayScreen, TodayScreen } from "#tasks/journal/JournalRoutes.tsx"
import { AppShell } from "../frame/AppShell.tsx"
import { ObjectScreen } from "../frame/ObjectScreen.tsx"
import { RouteCrash } from "../gates/CrashScreen.tsx"

interface Place {
  readonly params: Readonly<Record<string, string>>
  readonly search: object
  readonly location: { readonly pathname: string }
}

interface Row {
  /** Without one the place is shown by the route above it, or leads elsewhere. */
  readonly screen?: RouteComponent
  /** Where the place leads instead; null when it is to be shown. */
  readonly leadsTo?: (place: Place) => Target | null
  readonly search?: (search: RouteSearch) => object
  /** The place before stays on screen until this has ended. */
  readonly prepare?: (place: Pick<Place, "params">) => Promise<void>
}

type Target = string | { readonly to: string; readonly search: object }

const toJournal = { leadsTo: () => "/journal" } satisfies Row

const ownSearch =
  (name: string, read: (value: unknown) => string | undefined) =>
  (search: RouteSearch): object => {
    const value = read(search[name])
    return value === undefined ? {} : { [name]: value }
  }

const textOnly = (value: unknown) => (typeof value === "string" ? value : undefined)

/** The home note's address in links; before the space is known nobody can say which note it is. */
const realId = (objectId = ""): string =>
  objectId === "main" && currentSpaceId() ? homeObjectId() : objectId

/** Every place of the application. Those whose screen isn't part of this build lead to the journal. */
const places: Readonly<Record<string, Row>> = {
  "/": toJournal,
  "/journal": { screen: TodayScreen },
  "/journal/$date": {
    leadsTo: ({ params }) => (isDayString(params.date) ? null : "/journal"),
    screen: DayScreen,
  },
  "/calendar": toJournal,
  "/graph": toJournal,
  "/health-check": toJournal,
  "/trash": toJournal,
  "/pending": toJournal,
  "/templates": toJournal,
  "/shortcuts": {
    screen: lazyRoute(() => import("../ShortcutsPage.tsx"), "ShortcutsPage"),
  },
  "/changelog": toJournal,
  "/tasks": { ...toJournal, search: ownSearch("s", textOnly) },
  "/search": { ...toJournal, search: ownSearch("q", searchText) },
  "/path": {
    search: ownSearch("p", searchText),
    screen: lazyRoute(() => import("#objects/path/PathPage.tsx"), "PathPage"),
  },
  "/o/$objectId": {
    leadsTo: ({ location: { pathname } }) => {
      const path = mapObjectPath(pathname, realId)
      return path === pathname ? null : path
    },
    prepare: ({ params: { objectId = "" } }) => prepareNote(objectId),
    screen: ObjectScreen,
  },
  "/notes": { ...toJournal, search: readNotesSearch },
  "/objects": {
    leadsTo: ({ search }) => ({ to: "/notes", search: readLegacyNotesSearch({ ...search }) }),
  },
  "/p/$objectId": { leadsTo: ({ params }) => objectPath(realId(params.objectId)) },
  "/p/$objectId/b/$blockId": {
    leadsTo: ({ params }) => objectPath(realId(params.objectId), params.blockId),
  },
  "/pages": { leadsTo: () => "/notes" },
  $: toJournal,
}

const rootRoute = createRootRoute({
  component: AppShell,
  // Without its frame there is no application: the boundary around all of it takes over.
  errorComponent: ({ error }) => {
    throw error
  },
  onCatch: () => {},
})

/** Every redirect takes the place of the address that led there: going back must not return to it. */
const routeOptions = ({ screen, leadsTo, search, prepare }: Row) => ({
  ...(screen && { component: screen }),
  ...(search && { validateSearch: search }),
  ...(prepare && { loader: prepare }),
  ...(leadsTo && {
    beforeLoad: (place: Place) => {
      const target = leadsTo(place)
      if (typeof target === "string") throw redirect({ href: target, replace: true })
      if (target) throw redirect({ ...target, replace: true })
    },
  }),
})

const routes = Object.entries(places).map(([path, row]) => {
  const route = createRoute({ getParentRoute: () => rootRoute, path, ...routeOptions(row) })
  if (path !== "/o/$objectId") return route
  // The same screen shows the block, or zooms into it.
  return route.addChildren(
    ["/b/$blockId", "/z/$zoomId"].map(path => createRoute({ getParentRoute: () => route, path })),
  )
})

export const createAppRouter = (): AnyRouter =>
  createRouter({
    routeTree: rootRoute.addChildren(routes),
    history: createHashHistory(),
    disableGlobalCatchBoundary: true,
    defaultErrorComponent: RouteCrash,
    defaultOnCatch: (error, info) =>
      reporter.reportError(error, { boundary: "route" }, info.componentStack ?? ""),
  })
