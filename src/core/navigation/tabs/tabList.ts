/** Lists of tabs, with the rules and the storage that the main area and the right panel share. */
import { isDeviceOurs, onNotesLeave, onOtherTabsOwner } from "#data/account/accountSwitch.ts"
import { onStoredElsewhere } from "#data/prefs/localValues.ts"
import type { PrefDefinition } from "#data/prefs/preference.ts"
import { flushSaves } from "#data/saving/saveScheduler.ts"
import { outlineStore } from "#model/store/outlineStore.ts"
import type { StateStore } from "#model/store/stateStore.ts"
import { clamp } from "#shared/lib/clamp.ts"
import { sameValue } from "#shared/lib/sameValue.ts"

/** The two halves of the window. Commands act on the half that the user works in. */
export type Side = "main" | "panel"

export interface TabRecord {
  readonly id: string
  /** Stands for what the tab shows. No two tabs have the same key. */
  readonly key: string
  /** A pinned tab isn't replaced by another place, and ordinary ways of closing don't close it. */
  readonly pinned: boolean
}

export interface TabListState<Tab extends TabRecord> {
  readonly tabs: readonly Tab[]
  /** The id of the active tab. In the panel it may also be the name of a view. */
  readonly active: string
}

/** "current" replaces the active tab, unless that is pinned. */
export type TabMode = "current" | "new"

const replaceTab = <Tab extends TabRecord>(tabs: readonly Tab[], old: Tab, tab: Tab): Tab[] =>
  tabs.map(other => (other === old ? tab : other))

/** Opens a tab. Without `focus` it opens in the background, and all other tabs stay as they are. */
export const openInTabs = <Tab extends TabRecord, State extends TabListState<Tab>>(
  state: State & TabListState<Tab>,
  tab: Tab,
  mode: TabMode = "current",
  focus = true,
): State => {
  const { tabs, active } = state
  const open = tabs.find(({ key }) => key === tab.key)
  if (open) {
    if (!focus) return state
    const updated = { ...tab, id: open.id, pinned: open.pinned }
    if (active === open.id && sameValue(open, updated)) return state
    return { ...state, tabs: replaceTab(tabs, open, updated), active: open.id }
  }
  const current = tabs.find(({ id }) => id === active)
  if (focus && mode === "current" && current && !current.pinned) {
    return { ...state, tabs: replaceTab(tabs, current, { ...tab, id: current.id }) }
  }
  return { ...state, tabs: [...tabs, tab], active: focus ? tab.id : active }
}

/** Joins tabs that show the same thing by now. The tab is pinned if one of them was. */
export const mergeSameTabs = <Tab extends TabRecord>({
  tabs,
  active,
}: TabListState<Tab>): TabListState<Tab> => {
  const byKey = new Map<string, Tab>()
  let stillActive = active
  for (const tab of tabs) {
    const first = byKey.get(tab.key) ?? tab
    byKey.set(tab.key, tab.pinned && !first.pinned ? { ...first, pinned: true } : first)
    if (tab.id === active) stillActive = first.id
  }
  return { tabs: [...byKey.values()], active: stillActive }
}

/** Changes tabs in a way after which several of them may show the same thing. */
export const mapTabs = <Tab extends TabRecord>(
  state: TabListState<Tab>,
  change: (tab: Tab) => Tab,
): TabListState<Tab> => {
  const tabs = state.tabs.map(change)
  if (tabs.every((tab, index) => tab === state.tabs[index])) return state
  return mergeSameTabs({ tabs, active: state.active })
}

/** Closes a tab. If it was active, the tab to its right becomes active, or the last one. */
export const closeTabInList = <Tab extends TabRecord>(
  state: TabListState<Tab>,
  tabId: string,
  fallback: string,
  force = false,
): TabListState<Tab> => {
  const index = state.tabs.findIndex(({ id }) => id === tabId)
  if (index < 0 || (state.tabs[index]!.pinned && !force)) return state
  const tabs = state.tabs.toSpliced(index, 1)
  const next = tabs[Math.min(index, tabs.length - 1)]?.id ?? fallback
  return { tabs, active: state.active === tabId ? next : state.active }
}

export const togglePinInList = <Tab extends TabRecord, State extends TabListState<Tab>>(
  state: State & TabListState<Tab>,
  tabId: string,
): State => {
  const tab = state.tabs.find(({ id }) => id === tabId)
  if (!tab) return state
  return { ...state, tabs: replaceTab(state.tabs, tab, { ...tab, pinned: !tab.pinned }) }
}

export const moveTabInList = <Tab extends TabRecord, State extends TabListState<Tab>>(
  state: State & TabListState<Tab>,
  tabId: string,
  target: number,
): State => {
  const from = state.tabs.findIndex(({ id }) => id === tabId)
  if (from < 0) return state
  const rest = state.tabs.toSpliced(from, 1)
  const to = clamp(target, 0, rest.length)
  return to === from ? state : { ...state, tabs: rest.toSpliced(to, 0, state.tabs[from]!) }
}

/**
 * The index for a tab that is dropped from the other side: beside the tab under
 * the pointer, else at the end.
 */
export const dropIndex = (
  tabIds: readonly string[],
  overId: string | null | undefined,
  pointerX: number,
  over: { readonly left: number; readonly width: number } | null | undefined,
): number => {
  const index = overId ? tabIds.indexOf(overId) : -1
  if (index < 0 || !over) return tabIds.length
  return pointerX > over.left + over.width / 2 ? index + 1 : index
}

// Storage

/**
 * Gives new ids to tabs whose ids are taken. Windows that began with the same list may use one id
 * for different tabs by now.
 */
const withFreshIds = <Tab extends TabRecord>(
  added: readonly Tab[],
  tabs: readonly Tab[],
): Tab[] => {
  const ids = new Set(tabs.map(({ id }) => id))
  return added.map(tab => (ids.has(tab.id) ? { ...tab, id: crypto.randomUUID() } : tab))
}

/** All windows share their pinned tabs. Other tabs belong to one window. */
const withPins = <Tab extends TabRecord>(
  tabs: readonly Tab[],
  pins: readonly Tab[],
): readonly Tab[] => {
  const missing = new Map(pins.map(tab => [tab.key, tab]))
  const own = tabs.map(tab => {
    const pinned = missing.delete(tab.key)
    return tab.pinned === pinned ? tab : { ...tab, pinned }
  })
  return [...withFreshIds([...missing.values()], own), ...own]
}

/**
 * Stores the tabs. Each window stores its whole list, so it has to take over the pins of others, or it
 * would remove them. A pinned note that hasn't been synced yet is kept in `awaited`.
 */
export const storeTabs = <Tab extends TabRecord, State extends TabListState<Tab>>(
  store: StateStore<State & TabListState<Tab>>,
  pref: PrefDefinition<State & TabListState<Tab>>,
  isKnown: (tab: Tab) => boolean,
): void => {
  let isFollowing = false
  let awaited: readonly Tab[] = []
  store.subscribe(state => {
    // Two windows that answer each other's changes would never stop.
    if (isFollowing || !isDeviceOurs()) return
    pref.write({ ...state, tabs: [...state.tabs, ...withFreshIds(awaited, state.tabs)] })
  })
  const empty = () => {
    awaited = []
    store.setState(state => ({ ...state, tabs: [], active: "" }))
  }
  onNotesLeave(() => {
    empty()
    pref.write(store.getState())
  })
  onOtherTabsOwner(() => isDeviceOurs() || empty())
  onStoredElsewhere(pref.key, () => {
    const pins = pref.read().tabs.filter(({ pinned }) => pinned)
    const listed = new Set(store.getState().tabs.map(({ key }) => key))
    awaited = pins.filter(tab => !listed.has(tab.key) && !isKnown(tab))
    isFollowing = true
    try {
      const shown = pins.filter(tab => !awaited.includes(tab))
      store.setState(state => ({ ...state, tabs: withPins(state.tabs, shown) }))
    } finally {
      isFollowing = false
    }
  })
  outlineStore.subscribe(({ objects }, previous) => {
    if (objects === previous.objects || !awaited.some(isKnown)) return
    const arrived = awaited.filter(isKnown)
    awaited = awaited.filter(tab => !arrived.includes(tab))
    store.setState(state => {
      const pins = state.tabs.filter(({ pinned }) => pinned)
      return { ...state, tabs: withPins(state.tabs, [...pins, ...arrived]) }
    })
  })
}

// Closing

/**
 * Saves everything before a tab closes. Meanwhile the tab may have been closed or pinned, or shows
 * another place: then it must not close.
 */
export const readyToClose = async (find: () => TabRecord | undefined): Promise<boolean> => {
  const asked = find()
  if (!asked || asked.pinned) return false
  await flushSaves()
  const tab = find()
  const isSame = tab?.key === asked.key && !tab.pinned
  return isSame && outlineStore.getState().saveState !== "error"
}
