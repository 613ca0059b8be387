/** Functions that go to places, and what components read of the place that is shown. */
import { normalizePart } from "#model/blocks/block.ts"
import { isPanelPane, notePane } from "#model/store/outlineState.ts"
import { outlineStore, setPane } from "#model/store/outlineStore.ts"
import { useStateStore } from "#model/store/useOutlineStore.ts"
import { objectPath, zoomPath } from "../links/linkForms.ts"
import { requestMainVisit } from "../notes/recentVisits.ts"
import type { Router, RouterState } from "./createRouter.ts"
import { isObjectPath, objectIdOfPath } from "./routes.ts"

let router: Router | null = null

export const setRouter = (next: Router): void => {
  router = next
}

export const getRouter = (): Router => {
  if (!router) {
    throw new Error("Navigation has no router yet: start-up must call setRouter first")
  }
  return router
}

const hrefOf = ({ location }: RouterState): string => location.pathname + location.query

/** The path with its query. Null without a page, as in programs that only open the data. */
export const currentHref = (): string | null => router && hrefOf(router.state)

const go = (href: string, replace = false): void => void getRouter().navigate({ href, replace })

export const navigateToHref = (href: string, replace = false): void => {
  const objectId = objectIdOfPath(href)
  if (objectId) requestMainVisit(objectId)
  go(href, replace)
}

export const navigateToObject = (objectId: string, blockId?: string | null): void =>
  navigateToHref(objectPath(objectId, blockId))

/** Zooming stays in the same note, and is no new visit. */
const navigateToZoom = (objectId: string, zoomId?: string | null): void =>
  go(zoomId ? zoomPath(objectId, zoomId) : objectPath(objectId))

/**
 * Zooms a pane into a block, or out with null. In the main area that is a step of the browser's
 * history. Panes of the right panel have no address.
 */
export const zoomPane = (pane: string, blockId: string | null): void => {
  const shown = outlineStore.getState().panes.get(pane)
  if (!shown) return
  const { objectId } = shown
  const part = normalizePart(shown.part)
  const partShown = blockId && part !== "notes" ? { part } : {}
  if (isPanelPane(pane)) setPane(notePane(pane), { objectId, scope: blockId, ...partShown })
  else navigateToZoom(objectId, blockId)
}

/**
 * Whether the user has gone to a note that is still loading. The old screen stays until then, so that
 * no empty one flashes, but takes no presses: they are meant for the new note.
 */
export const isNoteOnItsWay = ({ location, shown }: RouterState): boolean =>
  location.pathname !== shown?.pathname && isObjectPath(location.pathname)

// For components

export const useRoute = <Slice>(selector: (state: RouterState) => Slice): Slice =>
  useStateStore(getRouter().store, selector)

/** The parameters in the path of the screen's place, as its route names them. */
export const useRouteParams = <Params extends object>(): Params =>
  useRoute(({ shown }) => shown?.params) as Params

export const useRouteSearch = <Search extends object>(): Search =>
  useRoute(({ shown }) => shown?.search) as Search

/** The path with its query, without the hash. */
export const useLocationHref = (): string => useRoute(hrefOf)

export const useLocationPath = (): string => useRoute(({ location }) => location.pathname)
