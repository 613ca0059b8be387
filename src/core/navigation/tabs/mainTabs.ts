/**
 * The tabs of the main area. Each has an address, and the active tab changes its
 * address as the user moves on.
 */
import { onNotesLeave } from "#data/account/accountSwitch.ts"
import { devicePref, jsonCodec } from "#data/prefs/preference.ts"
import { flushSaves } from "#data/saving/saveScheduler.ts"
import { livingNote } from "#model/store/outlineState.ts"
import { outlineStore } from "#model/store/outlineStore.ts"
import { createStateStore } from "#model/store/stateStore.ts"
import { isRecord } from "#shared/lib/isRecord.ts"
import { currentHref, navigateToHref } from "../routes/router.ts"
import {
  isRestorableRoute,
  mapObjectPath,
  type RouteDescriptor,
  routeKey,
} from "../routes/routes.ts"
import {
  closeTabInList,
  mapTabs,
  mergeSameTabs,
  openInTabs,
  readyToClose,
  storeTabs,
  type TabListState,
  type TabMode,
  type TabRecord,
  togglePinInList,
} from "./tabList.ts"

export interface MainTabRecord extends TabRecord, RouteDescriptor {}

/** `active` is an empty text while there are no tabs. */
export type MainTabsState = TabListState<MainTabRecord>

export const parseMainTabs = (stored: unknown): MainTabsState => {
  const { tabs: entries, active } = isRecord(stored) ? stored : {}
  const byId = new Map<string, MainTabRecord>()
  for (const entry of Array.isArray(entries) ? entries : []) {
    if (!isRecord(entry) || typeof entry.id !== "string" || typeof entry.href !== "string") continue
    const href = entry.href === "/calendar" ? "/journal" : entry.href
    if (!isRestorableRoute(href) || byId.has(entry.id)) continue
    byId.set(entry.id, { id: entry.id, pinned: entry.pinned === true, ...routeKey(href) })
  }
  const stillActive = typeof active === "string" && byId.has(active) ? active : ""
  const merged = mergeSameTabs({ tabs: [...byId.values()], active: stillActive })
  return { ...merged, active: merged.active || (merged.tabs[0]?.id ?? "") }
}

const mainTabsPref = devicePref("plenk-os:main-tabs", jsonCodec(parseMainTabs))

export const mainTabsStore = createStateStore(mainTabsPref.read())

const { getState, setState } = mainTabsStore

/**
 * Another account must not see which page the last one had open. A page that is in no tab stays: it is
 * a link that the new user has just opened.
 */
onNotesLeave(() => {
  const place = currentHref()
  if (getState().tabs.some(({ href }) => href === place)) navigateToHref("/journal", true)
})

storeTabs<MainTabRecord, MainTabsState>(
  mainTabsStore,
  mainTabsPref,
  ({ objectId }) => !objectId || outlineStore.getState().objects.has(objectId),
)

const findTab = (tabId: string): MainTabRecord | undefined =>
  getState().tabs.find(({ id }) => id === tabId)

/** Adds a tab for the place. The caller has to go there. */
export const openMainTab = (
  route: RouteDescriptor,
  mode: TabMode = "current",
  focus = true,
): void => {
  const tab: MainTabRecord = { ...route, id: crypto.randomUUID(), pinned: false }
  setState(state => openInTabs(state, tab, mode, focus))
}

export const removeMainTab = (tabId: string, force = false): void =>
  setState(state => closeTabInList(state, tabId, "", force))

export const togglePinMainTab = (tabId: string): void =>
  setState(state => togglePinInList(state, tabId))

/**
 * Keeps the tabs in step with the address and the loaded objects. Called after every change of either.
 * While the database can't be read, missing notes prove nothing, and no tab is closed.
 */
export const followRoute = (href: string): void => {
  const outline = outlineStore.getState()
  const { saveState, objects } = outline
  if (saveState === "loading") return
  const movedHref = (old: string) =>
    mapObjectPath(old, id => livingNote(outline, { objectId: id }) ?? id)
  setState(state =>
    mapTabs(state, tab => {
      const moved = movedHref(tab.href)
      return moved === tab.href ? tab : { ...tab, ...routeKey(moved) }
    }),
  )
  const isThere = ({ objectId }: RouteDescriptor) => !objectId || objects.has(objectId)
  const inMemory = saveState === "memory"
  const route = routeKey(movedHref(href))
  if (isThere(route)) {
    const current = findTab(getState().active)
    openMainTab(route, inMemory && current && !isThere(current) ? "new" : "current")
  }
  if (inMemory) return
  for (const tab of getState().tabs) {
    // If the note in view is missing, the user is sent to another place, which takes over the tab.
    if (!isThere(tab) && tab.key !== route.key) removeMainTab(tab.id, true)
  }
}

/** Resolves to whether the tab was closed. */
export const closeMainTab = async (tabId: string): Promise<boolean> => {
  if (!(await readyToClose(() => findTab(tabId)))) return false
  const wasActive = getState().active === tabId
  removeMainTab(tabId)
  if (!wasActive) return true
  const next = findTab(getState().active)
  if (!next) openMainTab(routeKey("/journal"))
  navigateToHref(next?.href ?? "/journal")
  return true
}

export const closeOtherMainTabs = async (): Promise<void> => {
  await flushSaves()
  const { tabs, active } = getState()
  for (const { id } of tabs) if (id !== active) removeMainTab(id)
}

/** The key of the tab's scroll position. */
export const mainTabPositionKey = ({ id, key, href }: MainTabRecord): string =>
  `main:${id}:${key}:${href}`
