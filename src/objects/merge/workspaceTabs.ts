/** Makes tabs and the address follow notes that were merged, split or restored. */
import { getRouter } from "#core/navigation/routes/router.ts"
import { routeKey } from "#core/navigation/routes/routes.ts"
import { type MainTabRecord, mainTabsStore } from "#core/navigation/tabs/mainTabs.ts"
import { type PanelTabRecord, panelStore } from "#core/navigation/tabs/panel.ts"
import { mapTabs } from "#core/navigation/tabs/tabList.ts"

export interface WorkspaceCapture {
  readonly main: readonly MainTabRecord[]
  readonly panel: readonly PanelTabRecord[]
  readonly href: string
}

const currentHref = (): string => {
  const { pathname, query } = getRouter().state.location
  return pathname + query
}

export const captureWorkspace = (): WorkspaceCapture => ({
  main: mainTabsStore.getState().tabs,
  panel: panelStore.getState().tabs,
  href: currentHref(),
})

/** The same address, but of another object. */
const withObject = (href: string, objectId: string): string =>
  href.replace(/^\/o\/[^/?#]+/, `/o/${objectId}`)

const showInPlace = (href: string): void => {
  if (href !== currentHref()) void getRouter().navigate({ href, replace: true })
}

/**
 * Returns where an object is now. If the tab shows a certain block, the answer is the note with
 * that block.
 */
type FindObject = (objectId: string, blockId: string | null) => string

export const moveWorkspace = (find: FindObject): void => {
  const moveHref = (href: string): string => {
    const { objectId } = routeKey(href)
    if (!objectId) return href
    const block = /^\/o\/[^/]+\/[bz]\/([^/?#]+)/.exec(href)?.[1] ?? null
    return withObject(href, find(objectId, block))
  }
  mainTabsStore.setState(state => ({
    ...state,
    ...mapTabs<MainTabRecord>(state, tab => {
      const href = moveHref(tab.href)
      return href === tab.href ? tab : { id: tab.id, pinned: tab.pinned, ...routeKey(href) }
    }),
  }))
  panelStore.setState(state => ({
    ...state,
    ...mapTabs<PanelTabRecord>(state, tab => {
      const objectId = find(tab.objectId, tab.scope ?? tab.blockId ?? null)
      return objectId === tab.objectId ? tab : { ...tab, objectId, key: objectId }
    }),
  }))
  showInPlace(moveHref(currentHref()))
}

export const remapWorkspace = (oldId: string, newId: string): void =>
  moveWorkspace(objectId => (objectId === oldId ? newId : objectId))

/** The tab as it was in `to`, unless the user has opened something else in it since `from`. */
const restored = <Tab extends { readonly id: string; readonly key: string }>(
  tab: Tab,
  to: readonly Tab[],
  from: readonly Tab[],
): Tab => {
  const [earlier, left] = [to, from].map(tabs => tabs.find(({ id }) => id === tab.id))
  return earlier && left && earlier.key !== left.key && tab.key === left.key
    ? { ...tab, ...earlier }
    : tab
}

export const restoreWorkspace = (to: WorkspaceCapture, from: WorkspaceCapture): void => {
  mainTabsStore.setState(state => ({
    ...state,
    ...mapTabs<MainTabRecord>(state, tab => restored(tab, to.main, from.main)),
  }))
  panelStore.setState(state => ({
    ...state,
    ...mapTabs<PanelTabRecord>(state, tab => restored(tab, to.panel, from.panel)),
  }))
  if (currentHref() === from.href) showInPlace(to.href)
}
