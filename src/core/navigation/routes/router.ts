/** Going to places, and what components read of the place in view. */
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

/** The path with its query; null while there is no page, as where only the data are open. */
export const currentHref = (): string | null => router && hrefOf(router.state)

const go = (href: string, replace = false): void => void getRouter().navigate({ href, replace })

export const navigateToHref = (href: string, replace = false): void => {
  const objectId = objectIdOfPath(href)
  if (objectId) requestMainVisit(objectId)
  go(href, replace)
}

export const navigateToObject = (objectId: string, blockId?: string | null): void =>
  navigateToHref(objectPath(objectId, blockId))

/** A zoom shows another part of the same note and is no new visit. */
const navigateToZoom = (objectId: string, zoomId?: string | null): void =>
  go(zoomId ? zoomPath(objectId, zoomId) : objectPath(objectId))

/**
 * Zooms into a block, or out with null. In the main area this is a step of the browser's history; a
 * pane of the right panel has no address, and zooming into a part shows it in place of the notes.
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
 * While the next note is on its way the screen before it stays, since an empty one would flash. It is
 * frozen: what is pressed there is meant for the note.
 */
export const isLeftForNote = ({ location, shown }: RouterState): boolean =>
  location !== shown && isObjectPath(location.pathname)

// For components

export const useRoute = <Slice>(selector: (state: RouterState) => Slice): Slice =>
  useStateStore(getRouter().store, selector)

/** The path parameters of the screen's own place; its row of the route table says which. */
export const useRouteParams = <Params extends object>(): Params =>
  useRoute(({ shown }) => shown?.params) as Params

export const useRouteSearch = <Search extends object>(): Search =>
  useRoute(({ shown }) => shown?.search) as Search

/** The path with its query, without the hash. */
export const useLocationHref = (): string => useRoute(hrefOf)

export const useLocationPath = (): string => useRoute(({ location }) => location.pathname)
